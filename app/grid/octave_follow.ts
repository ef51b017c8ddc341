import { firstNote } from './key_layout';

export const OCTAVE_MIN = 0;
export const OCTAVE_MAX = 8;

/**
 * The octave that shows a step's notes: around the middle of the ribbon where they fit, else from the lowest up. `first`
 * is the distance of the ribbon's first key from its C. Of two octaves equally good the higher one wins.
 */
export function octaveFor(notes: readonly number[], octaves: number, first: number): number {
  const lowest = Math.min(...notes);
  const highest = Math.max(...notes);
  const top = octaves * 12;
  const fromLowest = Math.floor((lowest - first) / 12) - 1;
  const low = Math.min(Math.max(fromLowest, OCTAVE_MIN), OCTAVE_MAX);
  if (highest - lowest > top) return low;

  const centre = (lowest + highest) / 2;
  let wanted = low;
  let nearest = Number.POSITIVE_INFINITY;
  for (let octave = low; octave >= OCTAVE_MIN; octave--) {
    const opensOn = firstNote(octave) + first;
    if (highest > opensOn + top) break;
    const distance = Math.abs(centre - (opensOn + top / 2));
    if (distance >= nearest) continue;
    nearest = distance;
    wanted = octave;
  }
  return wanted;
}
