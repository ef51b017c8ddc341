// The engine owns values and targets, the view owns words. These checks run while the tables load and stop the start:
// a value without a word could never be reached, and a word may not outlive its value.

const listed = (names: Iterable<string>) => [...names].sort().join(',');

/** The names must be the same on both sides, each as often as on the other. */
export function checkCovers(what: string, words: Iterable<string>, vocab: Iterable<string>): void {
  const mine = listed(words);
  const theirs = listed(vocab);
  if (mine !== theirs) throw new Error(`${what}: [${mine}] vs [${theirs}]`);
}

/** Names what is missing on either side. `lead` opens the message. */
export function checkWords(
  lead: string,
  words: object,
  vocab: readonly string[],
  missingLead: string,
  orphanLead: string,
): void {
  const missing = vocab.filter((name) => !Object.hasOwn(words, name));
  const orphans = Object.keys(words).filter((name) => !vocab.includes(name));
  if (missing.length === 0 && orphans.length === 0) return;
  const parts = [`${lead}. `];
  if (missing.length > 0) parts.push(`${missingLead}${missing.join(', ')}. `);
  if (orphans.length > 0) parts.push(`${orphanLead}${orphans.join(', ')}.`);
  throw new Error(parts.join(''));
}

/** Value and word in the order the view shows them, over values that the engine owns. */
export function engineVocabOptions<V extends string>(
  order: readonly V[],
  vocab: Iterable<string>,
  labels: Readonly<Partial<Record<string, string>>>,
  name: string,
): readonly (readonly [value: V, label: string])[] {
  checkCovers(`${name} does not cover the engine vocabulary`, order, vocab);
  return order.map((value) => [value, (Object.hasOwn(labels, value) && labels[value]) || value] as const);
}
