// Lengths said in beats and in bars of the project's meter.

/** Decimal text to the thousandth, without trailing zeros. */
export function fmtBeats(beats: number): string {
  return String(Math.round(beats * 1000) / 1000);
}

const counted = (text: string, unit: string, count: number): string => `${text} ${unit}${count === 1 ? '' : 's'}`;

/** Sums of thirds and sixths miss a whole bar by less than this. */
const SLACK = 1e-6;

/** A length in quarter notes as whole bars and what remains; empty for no length. */
export function barsReadout(beats: unknown, bar: number): string {
  const length = Number(beats);
  if (!(length > 0) || !(bar > 0)) return '';
  let whole = Math.floor(length / bar);
  let rest = length - whole * bar;
  if (rest < SLACK) rest = 0;
  else if (bar - rest < SLACK) {
    whole += 1;
    rest = 0;
  }
  const bars = counted(String(whole), 'bar', whole);
  if (rest === 0) return `= ${bars}`;
  if (whole === 0) return `= less than a bar (a bar is ${counted(fmtBeats(bar), 'beat', bar)})`;
  return `= ${bars} + ${counted(fmtBeats(rest), 'beat', rest)}`;
}
