// Every item of a project is named by a text id: its kind and a number that is minted once and never comes back.
// Number frames carry the bare number; this file is the only place where one form becomes the other.

/** A kit, a track, a pattern, a song row, a note, an automation lane, a MIDI track's controller knob. */
export const ID_KINDS = ['kit', 'pad', 'pat', 'row', 'note', 'lane', 'ctrl'] as const;
/** The kinds whose ids a number frame carries. */
export const WIRE_ID_KINDS = ['kit', 'pad', 'pat', 'row'] as const;

export type IdKind = (typeof ID_KINDS)[number];
export type WireIdKind = (typeof WIRE_ID_KINDS)[number];

/** The kind is part of the type, so a track's id never passes for a kit's. A text from outside earns it with `isId`. */
export type IdOf<K extends IdKind> = K extends IdKind ? `${K}${number}` : never;
export type KitId = IdOf<'kit'>;
export type TrackId = IdOf<'pad'>;
export type PatternId = IdOf<'pat'>;
export type RowId = IdOf<'row'>;
export type NoteId = IdOf<'note'>;
export type LaneId = IdOf<'lane'>;
export type CtrlId = IdOf<'ctrl'>;
export type ItemId = IdOf<IdKind>;

export const ID_NUMBER_MAX = 4294967295;

const ID_TEXT = /^([a-z]+)([1-9][0-9]{0,9})$/;

export function idKindOf(id: unknown): IdKind | null {
  if (typeof id !== 'string') return null;
  const parts = ID_TEXT.exec(id);
  if (!parts || Number(parts[2]) > ID_NUMBER_MAX) return null;
  return ID_KINDS.find((kind) => kind === parts[1]) ?? null;
}

export function isId<K extends IdKind>(kind: K, id: unknown): id is IdOf<K> {
  return idKindOf(id) === kind;
}

/** The id behind a number of a frame; null for 0 ("none"), and for every kind that no frame carries. */
export function idFromWire<K extends IdKind>(kind: K, n: unknown): IdOf<K> | null {
  if (typeof n !== 'number' || !WIRE_ID_KINDS.some((wire) => wire === kind)) return null;
  const whole = Math.round(n);
  return whole >= 1 && Number.isFinite(whole) ? (`${kind}${whole}` as IdOf<K>) : null;
}

/** The number that a frame carries for an id, 0 for none. */
export function idToWire(id: ItemId | null): number {
  return id === null ? 0 : Number(id.replace(/^[a-z]+/, ''));
}
