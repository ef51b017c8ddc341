// What the step grid has drawn, as texts to compare: a pull then repaints the rows that moved and leaves the rest.

import type { PatternHead, TrackId } from '../../vocabulary';
import type { MetaView, StepsView } from './views';

export interface StepSignature {
  /** By track, the text of what the store keeps of its row. */
  readonly tracks: ReadonlyMap<TrackId, string>;
  /** The text of all that belongs to no single track. */
  readonly rest: string;
}

/** Members the grid draws nothing from. A member missing here rebuilds it: safe, and only slower. */
export const GRID_BLIND_META: readonly string[] = [
  'name',
  'description',
  'octave',
  'baseTuning',
  'timeSigNum',
  'timeSigDen',
  'currentSongPattern',
  'slots',
] satisfies (keyof MetaView)[];
export const GRID_BLIND_SLOT: readonly string[] = [
  'name',
  'bpm',
  'chainMode',
  'chainRepeat',
  'chainNext',
] satisfies (keyof PatternHead)[];

export function without(record: object, members: readonly string[]): object {
  return Object.fromEntries(Object.entries(record).filter(([member]) => !members.includes(member)));
}

/** A preview shares every row it does not touch with the snapshot, so most texts are at hand. */
const texts = new WeakMap<object, string>();

function textOf(row: object): string {
  let text = texts.get(row);
  if (text === undefined) texts.set(row, (text = JSON.stringify(row)));
  return text;
}

/** Takes plain data: through the write guard every node would be wrapped. */
export function stepSignature(data: StepsView | null | undefined): StepSignature {
  const rows = Object.entries(data?.tracks ?? {}) as [TrackId, object][];
  return {
    tracks: new Map(rows.map(([track, row]) => [track, textOf(row)])),
    rest: data ? JSON.stringify(without(data, ['tracks'])) : '',
  };
}

/** The tracks whose rows differ from the painted ones; null when only a full paint is safe. */
export function staleTracks(now: StepSignature, painted: StepSignature): TrackId[] | null {
  if (now.rest !== painted.rest || now.tracks.size !== painted.tracks.size) return null;
  const stale: TrackId[] = [];
  for (const [track, text] of now.tracks) {
    const before = painted.tracks.get(track);
    if (before === undefined) return null;
    if (before !== text) stale.push(track);
  }
  return stale;
}
