// The scales a pattern can be locked to, and the one way a note is moved into them: what is drawn is what sounds.

/** In the order they are offered. Bit n of a mask: the tone n semitones above the root belongs to the scale. */
export const SCALES = [
  { key: 'chromatic', mask: 0xfff },
  { key: 'major', mask: 0xab5 },
  { key: 'minor', mask: 0x5ad },
  { key: 'harmonicMinor', mask: 0x9ad },
  { key: 'melodicMinor', mask: 0xaad },
  { key: 'dorian', mask: 0x6ad },
  { key: 'phrygian', mask: 0x5ab },
  { key: 'lydian', mask: 0xad5 },
  { key: 'mixolydian', mask: 0x6b5 },
  { key: 'locrian', mask: 0x56b },
  { key: 'majorPentatonic', mask: 0x295 },
  { key: 'minorPentatonic', mask: 0x4a9 },
  { key: 'blues', mask: 0x4e9 },
  { key: 'hungarianMinor', mask: 0x9cd },
  { key: 'phrygianDominant', mask: 0x5b3 },
] as const;

export type ScaleKey = (typeof SCALES)[number]['key'];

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
