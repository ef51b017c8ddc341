// Where the song is, as the bar writes it: beats from the top of the arrangement, and the time that they take.

/** The readout is written anew when the position crosses a sixteenth, or the clock a tenth of a second. */
export const SONG_POS_STEPS_PER_BEAT = 4;
export const SONG_POS_TIME_QUANTUM_MS = 100;

const twoDigits = (number: number): string => String(number).padStart(2, '0');

export function formatSongPos(beats: number, ms: number): string {
  const time = Math.max(0, ms);
  const minutes = twoDigits(Math.floor(time / 60_000));
  const seconds = twoDigits(Math.floor(time / 1000) % 60);
  return `${beats.toFixed(2)}/${minutes}:${seconds}.${Math.floor(time / 100) % 10}`;
}
