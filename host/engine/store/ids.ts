/**
 * The numbers from which items get their ids. They live beside the tree and only rise, so that an id is never given
 * twice: not after a delete, an undo or a new project.
 */
import { ID_KINDS, ID_NUMBER_MAX, type IdKind, type IdOf } from '../../../vocabulary';
import { refuse } from './tree';

/** The next number of each kind; `mod` numbers modulators, whose ids are bare numbers. */
export type Counters = { readonly [K in IdKind | 'mod']: number };

/** Higher numbers in a document are no ids of ours: a counter beside the last one could mint nothing more. */
export const ID_NUMBER_CEILING = ID_NUMBER_MAX - 2 ** 28;

export class Ids {
  private next = { ...Object.fromEntries(ID_KINDS.map((kind) => [kind, 1])), mod: 1 } as Record<keyof Counters, number>;

  mint<K extends IdKind>(kind: K): IdOf<K> {
    if (this.next[kind] > ID_NUMBER_MAX) refuse();
    return `${kind}${this.next[kind]++}` as IdOf<K>;
  }

  mintMod(): number {
    return this.next.mod++;
  }

  /** Never mint this number or one below it again. */
  used(kind: keyof Counters, number: number): void {
    if (number >= this.next[kind]) this.next[kind] = number + 1;
  }

  get counters(): Counters {
    return { ...this.next };
  }

  raise(counters: Partial<Counters>): void {
    for (const kind in counters) {
      const next = counters[kind as keyof Counters] ?? 0;
      this.used(kind as keyof Counters, next - 1);
    }
  }

  /** Takes back what a refused edit has minted. */
  backTo(counters: Counters): void {
    this.next = { ...counters };
  }
}
