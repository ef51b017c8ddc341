// What an undo changed on the screen: the one visible thing to point at.

import type { KitId, ParamMap, PatternId, TrackId } from '../../vocabulary';

/** What the screen shows, taken before and after the step. */
export interface Slice {
  readonly pattern: PatternId | null;
  readonly track: TrackId | null;
  /** The selected track's sound; null without one. */
  readonly params: ParamMap | null;
  /** The viewed kit's effects, once its view has landed. */
  readonly kitFx?: { readonly kit: KitId; readonly params: ParamMap };
  /** By track, the text of its dense cells. */
  readonly steps: ReadonlyMap<TrackId, string>;
}

export type UndoHit =
  | { readonly kind: 'param'; readonly name: string }
  | { readonly kind: 'kitFx'; readonly name: string }
  | { readonly kind: 'step'; readonly track: TrackId; readonly step: number };

function changedParam(before: ParamMap, after: ParamMap): string | undefined {
  return [...new Set([...Object.keys(before), ...Object.keys(after)])].find((name) => before[name] !== after[name]);
}

function changedStep(before = '[]', after = '[]'): number {
  const one: unknown[] = JSON.parse(before);
  const other: unknown[] = JSON.parse(after);
  const longer = one.length > other.length ? one : other;
  return longer.findIndex((_, i) => JSON.stringify(one[i]) !== JSON.stringify(other[i]));
}

export function sliceDiff(before: Slice | null, after: Slice | null): UndoHit | null {
  // With another track selected the same control means something else.
  if (!before || !after || before.track !== after.track) return null;
  // A knob first: the commonest undo, and the hardest to spot among fifty controls.
  const name = before.params && after.params ? changedParam(before.params, after.params) : undefined;
  if (name !== undefined) return { kind: 'param', name };
  const effect =
    before.kitFx && before.kitFx.kit === after.kitFx?.kit
      ? changedParam(before.kitFx.params, after.kitFx.params)
      : undefined;
  if (effect !== undefined) return { kind: 'kitFx', name: effect };
  // Another pattern's cells differ without having changed.
  if (before.pattern !== after.pattern) return null;
  for (const track of new Set([...after.steps.keys(), ...before.steps.keys()])) {
    if (before.steps.get(track) === after.steps.get(track)) continue;
    const step = changedStep(before.steps.get(track), after.steps.get(track));
    return step < 0 ? null : { kind: 'step', track, step };
  }
  return null;
}
