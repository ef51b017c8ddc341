/** How loud a track's sound is, and the Level that would put it where all others are. */
import { PAD_TYPE_IDS } from '../../vocabulary/index';
import { dbToGain, gainToDb } from './maths';
import { held, SLOT } from './slots';
import { renderSolo, type SoloNote, soloProgram } from './solo';

const REFERENCE_DB = -18;
const HEADROOM_DB = -3;
const FLOOR_DB = -120;
const GATE_SECONDS = 1;
const MOST_SECONDS = 4;
const LOUDEST_SECONDS = 0.3;

export type VoiceLevel =
  | { readonly ok: true; readonly rmsDb: number; readonly peakDb: number; readonly suggestedGain: number }
  | { readonly ok: false; readonly message: string };

/** Measured at Level 1, so that a second Normalize finds nothing left to do. */
export function measureVoiceLevel(asked: Omit<SoloNote, 'note' | 'velocity'>): VoiceLevel {
  const program = soloProgram(asked.project, asked.track, { gain: 1 });
  if (!program) return { ok: false, message: 'This track is gone.' };
  if (program.values[SLOT.padType] === PAD_TYPE_IDS.midi) {
    return { ok: false, message: 'A MIDI track has no level to measure.' };
  }
  const { rate } = asked;
  const note = { ...asked, note: 60, velocity: 0.8 };
  const gate = Math.floor(GATE_SECONDS * rate);
  const { left, right, frames } = renderSolo(program, note, gate, Math.floor(MOST_SECONDS * rate), null);

  // At 48000 frames a second the window is 14400 frames, or the whole sound if that is shorter.
  const window = Math.min(frames, Math.floor(LOUDEST_SECONDS * rate));
  let power = 0;
  let loudest = 0;
  let peak = 0;
  for (let n = 0; n < frames; n++) {
    power += left[n] * left[n] + right[n] * right[n];
    // A running sum: the frame that leaves the window is taken off again, so the loudest stretch
    // is found in one pass.
    if (n >= window) power -= left[n - window] * left[n - window] + right[n - window] * right[n - window];
    loudest = Math.max(loudest, power);
    peak = Math.max(peak, Math.abs(left[n]), Math.abs(right[n]));
  }
  if (peak < 1e-5) return { ok: false, message: 'This voice makes no sound to measure.' };
  // The sum covers both channels, so the mean is over twice the window.
  const rmsDb = gainToDb(Math.sqrt(loudest / (2 * window)));
  const peakDb = gainToDb(peak);
  // The track's real Level is added to the readings afterwards, in decibels. A Level of 0 counts
  // as 1e-9, which keeps the logarithm finite.
  const level = soloProgram(asked.project, asked.track, {})?.values[SLOT.gain] ?? 1;
  const levelDb = gainToDb(Math.max(level, 1e-9));
  // The smaller gain wins: at -24 dB rms and -6 dB peak, loudness would allow 6 dB more but the
  // peak only 3, so about 1.41 is suggested.
  return {
    ok: true,
    rmsDb: Math.max(FLOOR_DB, rmsDb + levelDb),
    peakDb: Math.max(FLOOR_DB, peakDb + levelDb),
    suggestedGain: held(Math.min(dbToGain(REFERENCE_DB - rmsDb), dbToGain(HEADROOM_DB - peakDb)), 0, 4),
  };
}
