// The song's rows as they are drawn: their columns, the fields that are typed in, and how a field that somebody types in
// survives the table around it.

import type { PatternHead, SongRow } from '../../vocabulary';
import { createEl } from '../ui/html';
import { readNumber } from '../ui/number_field';

/** What a field of a row is called in edits, with the limits that its keys offer. The store holds it to its own. */
export interface NumberColumn {
  readonly field: 'repeats' | 'beats' | 'offset' | 'bpm';
  readonly min: number;
  readonly max?: number;
  /** Counts whole things. */
  readonly whole?: boolean;
  readonly shown: (row: SongRow) => number | null | undefined;
  /** What an empty field stands for. */
  readonly blank?: (pattern: Pick<PatternHead, 'bpm' | 'patternBeats'>) => number;
}

type ColumnKey = 'cue' | 'pattern' | NumberColumn['field'] | 'transpose' | 'tracks' | 'remove' | 'insert';

export interface Column {
  readonly key: ColumnKey;
  readonly label: string;
  readonly cell: string;
  readonly number?: NumberColumn;
}

export const SONG_COLUMNS: readonly Column[] = [
  { key: 'cue', label: '', cell: 'song-cell-cue' },
  { key: 'pattern', label: 'Pattern', cell: 'song-cell-pat' },
  {
    key: 'repeats',
    label: 'Repeat',
    cell: 'song-cell-num song-cell-rpt',
    number: { field: 'repeats', min: 1, max: 999, whole: true, shown: ({ repeats }) => repeats },
  },
  {
    key: 'beats',
    label: 'Beats',
    cell: 'song-cell-num song-cell-beats',
    number: { field: 'beats', min: 0, shown: ({ beats }) => beats, blank: ({ patternBeats }) => patternBeats },
  },
  {
    key: 'offset',
    label: 'Offset',
    cell: 'song-cell-num song-cell-offset',
    number: { field: 'offset', min: 0, shown: ({ offset }) => offset ?? 0 },
  },
  {
    key: 'bpm',
    label: 'BPM',
    cell: 'song-cell-num song-cell-bpm',
    number: { field: 'bpm', min: 20, max: 300, shown: ({ bpm }) => bpm, blank: ({ bpm }) => bpm },
  },
  { key: 'transpose', label: 'Transpose', cell: 'song-cell-num song-cell-trans' },
  { key: 'tracks', label: 'Tracks', cell: 'song-cell-trk' },
  { key: 'remove', label: '', cell: 'song-cell-act song-cell-del' },
  { key: 'insert', label: '', cell: 'song-cell-act song-cell-ins' },
];

/** What a field asks for; null, its blank, for what is no number. */
export function typedNumber(text: string, { whole }: Pick<NumberColumn, 'whole'>): number | null {
  const number = readNumber(text);
  if (!Number.isFinite(number)) return null;
  return whole ? Math.trunc(number) : number;
}

/** Which of a row's tracks play, as its button says it. */
export function songTracksLabel({ count, off }: { readonly count: number; readonly off: number }): string {
  if (off === 0) return 'All on';
  return off >= count ? 'All off' : `${count - off} of ${count}`;
}

/** The cells of one row, by column. */
export function songCells(row: HTMLElement): Readonly<Record<ColumnKey, HTMLElement>> {
  const cells = SONG_COLUMNS.map(({ key, label, cell }) => [
    key,
    createEl('div', { class: `song-cell ${cell}`, 'data-name': label }, row),
  ]);
  return Object.fromEntries(cells);
}

export function songNumberField(
  cell: HTMLElement,
  label: string,
  { field, min, max, whole, shown, blank }: NumberColumn,
  row: SongRow,
  pattern: Pick<PatternHead, 'bpm' | 'patternBeats'>,
): void {
  const keys = whole ? 'numeric' : 'decimal';
  const input = createEl(
    'input',
    { type: 'text', class: 'song-input', inputmode: keys, enterkeyhint: 'done', min, step: whole ? 1 : 'any' },
    cell,
  );
  if (max) input.max = String(max);
  input.ariaLabel = label;
  input.dataset.field = field;
  input.defaultValue = String(shown(row) ?? '');
  if (blank) input.placeholder = String(blank(pattern));
}

/**
 * Replaces what `view` shows by what surrounds `like`, but for `kept`, which stays in its place: a field that leaves
 * the page, even for a moment, loses its focus, its caret and a half-typed number.
 */
export function replaceAround(view: Element, kept: Element, like: Element): void {
  let old = kept;
  let next = like;
  while (old !== view && old.parentElement && next.parentElement) {
    const siblings = [...next.parentElement.childNodes];
    const place = siblings.indexOf(next);
    for (const other of [...old.parentElement.childNodes]) if (other !== old) other.remove();
    old.before(...siblings.slice(0, place));
    old.after(...siblings.slice(place + 1));
    old = old.parentElement;
    next = next.parentElement;
  }
}
