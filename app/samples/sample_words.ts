// What the view says about a project's sounds, and which sound and frame size an oscillator shows.

import {
  OSC_FRAME_DEFAULT,
  OSC_FRAME_SIZES,
  type ParamMap,
  SAMPLE_TABLE_MAX_BYTES,
  type SampleStatus,
} from '../../vocabulary';

/** What the browser lists as a sound. The engine tells the format by the bytes. */
export const SAMPLE_EXTS = ['.wav', '.aif', '.aiff', '.aifc'] as const;

/** What a control shows for a key: the stored value, or the engine's default. */
export type ReadValue = (key: string) => unknown;

/** Enough of a status row to name a sound's length. */
type Facts = Pick<SampleStatus, 'rate' | 'channels' | 'frames'>;

/** A drum hit is a fraction of a second, which minutes and seconds would not show. */
export function sampleLength(seconds: number): string {
  if (seconds < 1) return `${seconds.toFixed(2)} s`;
  if (seconds < 10) return `${seconds.toFixed(1)} s`;
  const whole = Math.round(seconds);
  if (whole < 60) return `${whole} s`;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/** "0.42 s · mono · 44.1 kHz"; nothing while the engine has not told. */
export function sampleCaption(status: Facts | null | undefined): string {
  if (!status?.rate || status.rate < 0 || status.frames === null) return '';
  const { rate, channels, frames } = status;
  const width = channels === 1 ? 'mono' : channels === 2 ? 'stereo' : `${channels} channels`;
  return [sampleLength(frames / rate), width, `${Math.round(rate / 10) / 100} kHz`].join(' · ');
}

export function tableTooLongText(name: string, { rate, channels, frames }: Facts): string {
  const [perSecond, length] = [Number(rate), Number(frames)];
  const seconds = (count: number) => `${count.toFixed(1)} s`;
  const most = SAMPLE_TABLE_MAX_BYTES / (4 * Number(channels) * perSecond);
  return (
    `"${name}" is too long to play as a wavetable: it is ${seconds(length / perSecond)} long, and a wavetable of its ` +
    `kind can be ${seconds(most)} at most. The Wavetable oscillator that reads it stays silent. Pick a shorter sound, ` +
    'or set the oscillator to Sample to play it as a sample.'
  );
}

/** The frames of one cycle that a Wavetable oscillator reads its sound at. `p` is the stored map. */
export function oscFrameOf(p: ParamMap, pfx: string): number {
  const stored = p[`${pfx}Frame`];
  const isSize = typeof stored === 'number' && Number.isFinite(stored) && stored >= 1;
  return isSize ? Math.min(Math.round(stored), 0xffffffff) : OSC_FRAME_DEFAULT;
}

/** The usual sizes, and the present one in its place among them. */
export function oscFrameOptions(current: number): (readonly [value: string, label: string])[] {
  const sizes = [...new Set([...OSC_FRAME_SIZES, current])].sort((a, b) => a - b);
  return sizes.map((size) => [String(size), String(size)]);
}

/** Two files of one audio are one sound, and each oscillator shows the file that it was given. */
export function oscSampleName(val: ReadValue, pfx: string, entry: { readonly name: string }): string {
  const own = val(`${pfx}SampleName`);
  return typeof own === 'string' && own !== '' ? own : entry.name;
}
