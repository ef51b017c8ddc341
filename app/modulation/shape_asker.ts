// The shape of an envelope made of knobs is the engine's to draw. One question at a time: however late the answers come,
// a drag ends on its last value.

import type { EnvDef } from '../../vocabulary';
import type { CurveNode } from '../ui';

export type Shape = Pick<EnvDef, 'attack' | 'decay' | 'sustain' | 'release' | 'curve'>;
export type ShapeNumbers = readonly [attack: number, decay: number, sustain: number, release: number, curve: number];

/** Answers what has the shape drawn that the envelope has at that moment. `memo` holds former answers by their key. */
export function shapeAsker(
  live: () => Shape | null,
  memo: ReadonlyMap<string, readonly CurveNode[]>,
  ask: (key: string, numbers: ShapeNumbers) => Promise<readonly CurveNode[] | null>,
  draw: (points: readonly CurveNode[]) => void,
): () => void {
  let shown = '';
  let asked: string | null = null;
  let stale = false;
  const show = (key: string, points: readonly CurveNode[]) => {
    shown = key;
    draw(points);
  };
  const question = async (key: string, numbers: ShapeNumbers) => {
    asked = key;
    try {
      const points = await ask(key, numbers);
      if (points) show(key, points);
    } finally {
      asked = null;
      if (stale) {
        stale = false;
        want();
      }
    }
  };
  const want = () => {
    const def = live();
    if (!def) return;
    const numbers = [def.attack, def.decay, def.sustain, def.release, def.curve] as const;
    const key = numbers.join(':');
    const known = memo.get(key);
    if (known && key !== shown) show(key, known);
    // An answer under way will draw what the envelope was, over what is right already.
    if (asked !== null) stale ||= asked !== key;
    else if (!known && key !== shown) void question(key, numbers);
  };
  return want;
}
