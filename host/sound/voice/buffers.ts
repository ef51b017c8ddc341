/** Buffers for one block that all voices share in turn: only one voice is ever at work. */
export const BLOCK = 64;

const buffer = () => new Float32Array(BLOCK);

/**
 * What the oscillator at work plays with, by `RUN`; pairs hold at the start and at the end of the stretch. It lies here
 * because a number that is handed from function to function may be boxed, and would leave garbage behind.
 */
// biome-ignore format: places, packed
export const RUN = {
  /** Cycles per frame, or source frames per frame for a sample. */
  speed: 0, speedTo: 1,
  /** Loudness of a plain wave. */
  level: 2, levelTo: 3,
  /** Pulse width of a square, or the place between the waves of a morph. */
  shape: 4, shapeTo: 5,
  /** Place in a wavetable. */
  scan: 6, scanTo: 7,
  /** `Feedback` and `Pd`. */
  feedback: 8, bend: 9,
  /** How much of the run is heard that another oscillator restarts. */
  depth: 10, depthTo: 11,
  fold: 12, foldTo: 13,
  /** Loudness on the right, where `level` is that on the left. */
  right: 14, rightTo: 15,
  /** What is taken away from a folded wave. */
  offset: 16, offsetTo: 17,
} as const;
export const run = new Float64Array(18);

/** An oscillator's wave before its level. */
export const wave = buffer();
/** The same at another pitch copy, or the run that another oscillator restarts. */
export const otherWave = buffer();
/** What an oscillator played before it was given another type, while one gives way to the other. */
export const formerWave = buffer();
export const formerWaveRight = buffer();
/** Right side of a stereo sample. */
export const waveRight = buffer();
/**
 * What the higher oscillators do to each lower one. Restarts: frames since the other one's cycle began, where it did so
 * within the last frame, else -1. Then the phase in radians, and factors on speed and output.
 */
export const restarts: readonly Float32Array[] = [buffer(), buffer(), buffer()];

export const phaseMoves: readonly Float32Array[] = [buffer(), buffer(), buffer()];
export const speedFactors: readonly Float32Array[] = [buffer(), buffer(), buffer()];
export const outputFactors: readonly Float32Array[] = [buffer(), buffer(), buffer()];

/** What enters the voice at each of its four doors (`OSC_SEND_IDS`). */
export const doorsLeft: readonly Float32Array[] = [buffer(), buffer(), buffer(), buffer()];
export const doorsRight: readonly Float32Array[] = [buffer(), buffer(), buffer(), buffer()];

/** A voice's envelope over the block. */
export const loudness = buffer();
