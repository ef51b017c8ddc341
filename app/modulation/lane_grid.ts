// What lies under a lane's curve: its steps, beats and bars, each where the lane passes it.

export interface GridLine {
  /** 0..1 along the lane. */
  readonly t: number;
  readonly major: boolean;
}

/** Sums of fractions miss a whole beat or bar by less than this. */
const SLACK = 1e-6;
/** Above it only bars are drawn. */
const BEATS_SHOWN = 64;
const STEPS_SHOWN = 64;
/** No screen shows more lines than this apart. */
const BARS_SHOWN = 500;

const isWhole = (x: number) => Math.abs(x - Math.round(x)) < SLACK;

/** One line every `apart`, a beat or more, up to the end and without it. */
function every(apart: number, beats: number, isMajor: (at: number) => boolean): GridLine[] {
  const lines: GridLine[] = [];
  for (let i = 1; i * apart < beats; i++) lines.push({ t: (i * apart) / beats, major: isMajor(i * apart) });
  return lines;
}

/** `bar` is its length in beats. */
export function laneGrid(beats: number, steps: number, bar: number): GridLine[] {
  if (beats > BEATS_SHOWN) {
    let apart = bar;
    while (beats / apart > BARS_SHOWN) apart *= 2;
    return every(apart, beats, () => true);
  }
  if (beats > 4 || steps < 2 || steps > STEPS_SHOWN) return every(1, beats, (beat) => isWhole(beat / bar));
  const inner = Array.from({ length: steps - 1 }, (_, i) => i + 1).filter((i) => !isWhole((i * beats) / steps));
  return [...inner.map((i) => ({ t: i / steps, major: false })), ...every(1, beats, () => true)];
}
