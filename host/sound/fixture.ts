/** For tests: a kit of sparse tracks on a core, played by hand and rendered into numbers. */
import {
  type EnvDef,
  idToWire,
  type KitId,
  type Lane,
  type LfoDef,
  OSC_FRAME_DEFAULT,
  PARAM_IDS,
  type Pad,
  type ParamMap,
  type ParamName,
  type Project,
  type TrackId,
  type VoiceOverride,
} from '../../vocabulary/index';
import { SoundCore } from './core';
import { EVENT } from './events';
import { Fourier } from './fft';
import { cos } from './maths';
import { compileKit } from './program';
import { makeSound, makeWavetable } from './samples';

/**
 * Everything about a pad may be left out; its id comes from its place in the list.
 */
export type LoosePad = Partial<Omit<Pad, 'id'>>;

/** One kit without inserts, one sound named "tone" that the project lists. */
export function projectOf(pads: readonly LoosePad[]): Project {
  // Counts from 1, as the tracks do: the first pad is `pad1`.
  const order = pads.map((_, place): TrackId => `pad${place + 1}`);
  const branch = {
    order,
    pads: Object.fromEntries(order.map((id, place) => [id, { params: {}, ...pads[place], id }])),
    fxParams: { insertType: 'none' },
    inChannel: 0,
    inDeviceId: '',
    ccMap: {},
  };
  const kit: KitId = 'kit1';
  return {
    kits: { [kit]: branch },
    samples: [{ hash: 'tone', name: 'Tone' }],
    info: { baseTuning: 440 },
  } as unknown as Project;
}

/**
 * A slow sine by default; whatever `more` holds wins over the plain values.
 */
export function lfo(id: number, target: string, more: Partial<LfoDef> = {}): LfoDef {
  const plain = {
    syncToClock: false,
    speed: 0.1,
    syncDiv: '1/4',
    type: 'retrigger',
    wave: 'sine',
    offset: 0,
    depth: 0.3,
  };
  return { id, target, ...plain, ...more };
}

export function env(id: number, target: string, more: Partial<EnvDef> = {}): EnvDef {
  const plain = { depth: 0.5, attack: 0.01, decay: 0.2, sustain: 0.5, release: 0.2, curve: 0, velocity: 0 };
  return { id, target, ...plain, ...more };
}

export class Table {
  readonly core: SoundCore;

  constructor(
    pads: readonly LoosePad[],
    readonly rate = 48000,
    quality = 2,
  ) {
    this.core = new SoundCore(rate, 7, quality);
    // A cosine of 0.05 radians per frame, about 351 Hz at 44100, that falls in a straight line
    // from 0.8 to nothing.
    const tone = Float32Array.from({ length: 20000 }, (_, n) => 0.8 * cos(n * 0.05) * (1 - n / 20000));
    const sound = makeSound([tone], 44100);
    // Stored under the hash that projectOf lists, as a sound here and as a wavetable below, so
    // pads can use either.
    this.core.sounds.put('tone', sound);
    this.core.sounds.putTable('tone', OSC_FRAME_DEFAULT, makeWavetable(sound, OSC_FRAME_DEFAULT));
    this.stage(pads);
  }

  stage(pads: readonly LoosePad[]): this {
    // Where the compiler answers nothing, the core keeps what it had.
    const program = compileKit(projectOf(pads), 'kit1');
    if (program) this.core.stageKit(program);
    return this;
  }

  /** A note on a track counted from 1; without a length it is held. */
  note(
    track: number,
    at: number,
    note: number,
    length = 0,
    flags = 0,
    override: VoiceOverride | null = null,
    velocity = 0.8,
  ): this {
    // One number for each start frame and note, as long as notes stay below 128: note 57 at frame
    // 100 gives 12857. The note-off repeats it. The same note at the same frame on two tracks
    // shares the number.
    const handle = at * 128 + note;
    this.core.post(at, EVENT.noteOn, track, handle, note, velocity, flags, -1, override);
    if (length > 0) this.core.post(at + length, EVENT.noteOff, track, handle);
    return this;
  }

  /**
   * Track 1 only. Without `at` it happens at the frame the core has reached when this is called.
   */
  turn(name: ParamName, value: number, at = this.core.frame, ramp = -1): this {
    this.core.post(at, EVENT.param, 1, PARAM_IDS[name], value, ramp);
    return this;
  }

  value(name: ParamName): number {
    return this.core.value(1, PARAM_IDS[name]);
  }

  /** Lanes of track 1, playing from beat 0 at 120. */
  lanes(lanes: readonly Lane[], playing = true): this {
    this.core.post(this.core.frame, EVENT.position, idToWire('kit1'), 0, 120, playing ? 1 : 0, 0, 0, { pad1: lanes });
    return this;
  }

  /** The left side of the next frames. */
  render(frames: number, cut = 512): Float32Array {
    // New arrays for each call, so earlier results stay as they were. The right side is rendered
    // but not handed back.
    const left = new Float32Array(frames);
    const right = new Float32Array(frames);
    // Renders in pieces of `cut`, the last one shorter: 1000 frames make 512 and 488. A test can
    // change `cut` to see whether block size matters.
    for (let at = 0; at < frames; at += cut) {
      this.core.render(left.subarray(at, at + cut), right.subarray(at, at + cut), Math.min(cut, frames - at));
    }
    return left;
  }
}

/** What 0.4 s of one note on a track with these parameters sound like. */
export function heard(params: ParamMap, more: LoosePad = {}): Float32Array {
  // The note starts at frame 100 and is let go at 12100, which leaves 7100 frames for its release.
  return new Table([{ ...more, params }]).note(1, 100, 57, 12000).render(19200);
}

export function lane(target: string, points: Lane['points'], lengthBeats = 4): Lane {
  return { id: 'lane1', target, stepCount: 16, lengthBeats, snapToSteps: false, points };
}

export function loudest(signal: ArrayLike<number>, from = 0, to = signal.length): number {
  // An empty range gives 0, and one NaN makes the whole answer NaN.
  let peak = 0;
  for (let n = from; n < to; n++) peak = Math.max(peak, Math.abs(signal[n]));
  return peak;
}

/** The largest step between two neighbouring frames. */
export function steepest(signal: ArrayLike<number>, from = 1, to = signal.length): number {
  // `from` has to be at least 1, since each frame is compared with the one before; at 0 the answer
  // would be NaN.
  let step = 0;
  for (let n = from; n < to; n++) step = Math.max(step, Math.abs(signal[n] - signal[n - 1]));
  return step;
}

/** Magnitudes in decibels of 16384 frames, under a window whose edges leak below -90. */
export function spectrum(signal: Float32Array, from: number): Float64Array {
  const size = 16384;
  const real = new Float64Array(size);
  const imag = new Float64Array(size);
  for (let n = 0; n < size; n++) {
    const turn = (2 * Math.PI * n) / size;
    // Close to 0 at the edges and 1 in the middle, so a tone that does not fit the length in whole
    // turns smears little.
    const soft = 0.35875 - 0.48829 * cos(turn) + 0.14128 * cos(2 * turn) - 0.01168 * cos(3 * turn);
    // The signal must reach 16384 frames past `from`; a missing frame reads as NaN and spoils the
    // whole spectrum.
    real[n] = signal[from + n] * soft;
  }
  new Fourier(size).transform(real, imag, -1);
  // Bin k stands for k * rate / 16384 Hz, steps of about 2.93 at 48000. The tiny addend keeps the
  // logarithm finite, with a floor of -240 dB.
  return Float64Array.from({ length: size / 2 }, (_, k) => 20 * Math.log10(Math.hypot(real[k], imag[k]) + 1e-12));
}
