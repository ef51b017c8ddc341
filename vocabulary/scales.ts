// The scales a pattern can be locked to, and the one way a note is moved into them: what is drawn is what sounds.

import { SCALES, type ScaleKey } from './bounds';

export const SCALE_MASKS = Object.freeze(
  Object.fromEntries(SCALES.map(({ key, mask }) => [key, mask])) as Record<ScaleKey, number>,
);

/** Every tone belongs: no scale lock. */
export const SCALE_CHROMATIC_MASK: number = SCALE_MASKS.chromatic;

/** Whether the scale `mask` on `root` holds the note, counting the tones upward from the root. */
export function inScale(note: number, root: number, mask: number): boolean {
  const degree = (((note - Math.trunc(root)) % 12) + 12) % 12;
  return ((mask >> degree) & 1) === 1;
}

/** The note that plays for `note` under a scale: the nearest one in it, the lower on a tie, never leaving 0..127. */
export function snapToScale(note: number, root: number, mask: number | null | undefined): number {
  if (!mask || mask === SCALE_CHROMATIC_MASK || inScale(note, root, mask)) return note;
  const playable = (n: number) => n >= 0 && n <= 127;
  const fits = (n: number) => inScale(n, root, mask) && (playable(n) || !playable(note));
  for (let distance = 1; distance <= 6; distance++) {
    if (fits(note - distance)) return note - distance;
    if (fits(note + distance)) return note + distance;
  }
  return note;
}
