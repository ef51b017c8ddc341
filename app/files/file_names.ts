// What a file's name and place say by themselves: no storage, no page.

import type { StoreEntry } from '../../vocabulary';

export type Extensions = string | readonly string[] | null | undefined;

export interface NameParts {
  /** Without the number that keeping both puts behind a name. */
  readonly base: string;
  readonly suffix: number | null;
  /** From the first dot on: the app's own kinds have compound ones. */
  readonly ext: string;
}

const beforeDot = (name: string): string => name.split('.', 1)[0];

export function parseName(name: string): NameParts {
  const stem = beforeDot(name);
  const ext = name.slice(stem.length);
  const numbered = /\((\d+)\)$/.exec(stem);
  if (!numbered) return { base: stem, suffix: null, ext };
  return { base: stem.slice(0, numbered.index).trimEnd(), suffix: Number(numbered[1]), ext };
}

/** The name itself, or the first numbered one that is not taken. */
export function freeName(taken: Iterable<string>, name: string): string {
  const names = new Set(taken);
  if (!names.has(name)) return name;
  const { base, ext } = parseName(name);
  for (let number = 2; ; number++) {
    const candidate = `${base} (${number})${ext}`;
    if (!names.has(candidate)) return candidate;
  }
}

/** As people read a list: case and accents make no difference, and numbers count as numbers. */
const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });

export function compareNames(a: string, b: string): number {
  return byName.compare(a, b);
}

/** In place, folders first. Names that read alike still have one order. */
export function sortEntries(entries: StoreEntry[] | null | undefined): StoreEntry[] {
  return (entries ?? []).sort(
    (a, b) =>
      Number(b.isDir) - Number(a.isDir) ||
      compareNames(a.name, b.name) ||
      Number(a.name > b.name) - Number(a.name < b.name),
  );
}

export function bytesEqual(a: Uint8Array | null | undefined, b: Uint8Array | null | undefined): boolean {
  return Boolean(a && b && a.length === b.length && a.every((byte, i) => byte === b[i]));
}

export function joinPath(folder: string, name: string): string {
  return folder && name ? `${folder}/${name}` : folder || name;
}

/** A typed name as one leaf of a folder. Separators would make folders, and a name of dots is a folder already. */
export function cleanName(typed: string): string {
  const name = typed.trim().replace(/[/\\]/g, '');
  return ['', '.', '..'].includes(name.trim()) ? '' : name;
}

/** What the app calls a file by itself: signs that every storage takes. */
export function safeFileName(text: string | null | undefined): string {
  return text ? text.replace(/[^A-Za-z0-9 _-]/g, '_') : 'untitled';
}

export function extensionList(ext: Extensions): readonly string[] {
  return typeof ext === 'string' ? [ext] : (ext ?? []);
}

/** Which of the extensions the name ends in, whatever its case. */
export function extOf(name: string, ext: Extensions): string | null {
  const lower = name.toLowerCase();
  return extensionList(ext).find((one) => one && lower.endsWith(one.toLowerCase())) ?? null;
}

/** A file's name as its row shows it. Folders keep theirs whole. */
export function displayName(name: string, ext: Extensions): string {
  const known = extOf(name, ext);
  // One that is an ending alone has no other name.
  return known ? name.slice(0, -known.length) || name : beforeDot(name);
}
