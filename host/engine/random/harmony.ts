/** The notes that fit a pattern: those of its scale, or, where it locks none, of the key that its music is in. */
import {
  inScale,
  type PatternHead,
  type Project,
  SCALE_CHROMATIC_MASK,
  SCALE_MASKS,
  type ScaleKey,
} from '../../../vocabulary';
import { homeOf } from '../store/tree';

export interface Key {
  readonly root: number;
  readonly mask: number;
}

/** What an unlocked pattern may be in, the simplest first: a tie goes to it. */
const LIKELY = [SCALE_MASKS.minorPentatonic, SCALE_MASKS.majorPentatonic, SCALE_MASKS.minor, SCALE_MASKS.major];

/** How often the pattern's pitched tracks play each of the twelve tones. */
function tonesOf(project: Project, pattern: PatternHead, but: string): readonly number[] {
  const tones = new Array<number>(12).fill(0);
  for (const [track, steps] of Object.entries(project.cells[pattern.id] ?? {})) {
    const home = homeOf(project, track as never);
    const machine = home && project.kits[home].pads[track as never]?.params.padType;
    if (track === but || (machine !== 'mono' && machine !== 'poly' && machine !== 'midi')) continue;
    for (const step of steps) for (const { noteNum } of step?.active ? step.notes : []) tones[noteNum % 12]++;
  }
  return tones;
}

export function keyOf(project: Project, pattern: PatternHead, but: string): Key {
  const mask = SCALE_MASKS[pattern.scale as ScaleKey] ?? SCALE_CHROMATIC_MASK;
  if (mask !== SCALE_CHROMATIC_MASK) return { root: pattern.root, mask };
  const tones = tonesOf(project, pattern, but);
  let best: Key = { root: pattern.root, mask: LIKELY[0] };
  let most = 0;
  for (let turn = 0; turn < 12; turn++) {
    const root = (pattern.root + turn) % 12;
    for (const likely of LIKELY) {
      const held = tones.reduce((sum, count, tone) => sum + (inScale(tone, root, likely) ? count : -count), 0);
      // A tune rests on its root more than on any other tone.
      const fit = held + tones[root] / 2;
      if (fit > most) {
        most = fit;
        best = { root, mask: likely };
      }
    }
  }
  return best;
}

/** The scale's notes from `low` to `high`, or all of them where the scale has none there. */
export function notesIn({ root, mask }: Key, low: number, high: number): readonly number[] {
  const all = Array.from({ length: high - low + 1 }, (_, i) => low + i);
  const fitting = all.filter((note) => inScale(note, root, mask));
  return fitting.length ? fitting : all;
}
