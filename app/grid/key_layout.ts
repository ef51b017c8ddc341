// Which keys the ribbon has. A key is known by its distance from the C that the run opens on, so that a change of octave
// moves the notes and leaves the keys.

import { inScale } from '../../vocabulary';

export interface KeyScale {
  /** A pitch that sounds the scale's root; only its place within the octave counts. */
  readonly root: number;
  /** Bit k: the pitch k semitones above the root belongs. */
  readonly mask: number;
  /** Draws only the keys that belong; otherwise the others are dimmed. */
  readonly hide: boolean;
}

export interface KeyLayout {
  readonly whites: readonly { readonly semi: number }[];
  /** `gap`: the white key it follows. */
  readonly blacks: readonly { readonly semi: number; readonly gap: number }[];
  /** Every key is a white one, from root to root. */
  readonly scaleMode: boolean;
  /** Equal for layouts of the same keys. */
  readonly sig: string;
}

const WHITE = [0, 2, 4, 5, 7, 9, 11];
const BLACK = [
  [1, 0],
  [3, 1],
  [6, 3],
  [8, 4],
  [10, 5],
];

/** The C that an octave opens on: octave 4 is middle C. */
export function firstNote(octave: number): number {
  return (octave + 1) * 12;
}

/** The run closes on the key an octave above its last octave's first. */
export function keyLayout(octaves: number, octave: number, scale: KeyScale | null): KeyLayout {
  const top = octaves * 12;
  if (scale?.hide) {
    const base = firstNote(octave);
    const root = (((scale.root - base) % 12) + 12) % 12;
    const run = Array.from({ length: top + 1 }, (_, i) => ({ semi: root + i }));
    return {
      whites: run.filter(({ semi }) => inScale(base + semi, scale.root, scale.mask)),
      blacks: [],
      scaleMode: true,
      sig: `scale:${octaves}:${scale.root}:${scale.mask}:${base}`,
    };
  }
  const each = Array.from({ length: octaves }, (_, i) => i);
  return {
    whites: [...each.flatMap((k) => WHITE.map((tone) => ({ semi: k * 12 + tone }))), { semi: top }],
    blacks: each.flatMap((k) => BLACK.map(([tone, gap]) => ({ semi: k * 12 + tone, gap: k * 7 + gap }))),
    scaleMode: false,
    sig: `chromatic:${octaves}`,
  };
}
