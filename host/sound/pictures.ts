/**
 * Pictures of a sound: one note as a wave and a waterfall, the same note oscillator by oscillator, and an envelope. Each
 * is a flat list of numbers whose layout the page reads.
 */
import { OSC_FRAME_DEFAULT, OSC_TYPE_IDS, PAD_TYPE_IDS } from '../../vocabulary/index';
import { Fourier } from './fft';
import { cos, exp2, gainToDb, log2, sin } from './maths';
import { Envelope } from './modulation/envelope';
import type { TrackProgram } from './program';
import type { Wavetable } from './samples';
import { OSC, OSC_STRIDE, SLOT } from './slots';
import { renderSolo, type SoloNote, type SoloSound, soloProgram, usualGate } from './solo';
import { OSCILLATORS, Pitch } from './voice/pitch';

const MOST_SECONDS = 16;
const SILENCE_SECONDS = 0.5;
/** Below this share of the peak a note counts as over. */
const OVER = 0.001;

const COLUMNS = 512;
const SLICES = 32;
const BINS = 128;
const WINDOW = 4096;
const LOWEST_HZ = 30;
const HIGHEST_HZ = 16000;
const RANGE_DB = 72;

interface Rendered {
  readonly program: TrackProgram | null;
  readonly sound: SoloSound;
  /** Frames up to the note's end, in whole hundredths of a second. */
  readonly frames: number;
  readonly peak: number;
}

function render(asked: SoloNote, tap: Recording | null): Rendered {
  const { rate } = asked;
  const program = soloProgram(asked.project, asked.track, {});
  const silent = !program || program.values[SLOT.padType] === PAD_TYPE_IDS.midi;
  const silence = Math.floor(SILENCE_SECONDS * rate);
  if (silent) {
    const nothing = new Float32Array(silence);
    return {
      program: null,
      sound: { left: nothing, right: nothing, frames: silence, gate: 0 },
      frames: silence,
      peak: 0,
    };
  }
  const sound = renderSolo(program, asked, usualGate(program, rate), MOST_SECONDS * rate, tap);
  const { left, right } = sound;
  let peak = 0;
  for (let n = 0; n < sound.frames; n++) peak = Math.max(peak, Math.abs(left[n]), Math.abs(right[n]));
  if (peak === 0) return { program, sound, frames: silence, peak };
  let last = sound.frames - 1;
  while (last > 0 && Math.max(Math.abs(left[last]), Math.abs(right[last])) < OVER * peak) last--;
  const hundredth = rate / 100;
  return { program, sound, frames: Math.ceil(Math.ceil((last + 1) / hundredth) * hundredth), peak };
}

/** The smallest and largest value in each of `count` columns over the first `frames` of a signal. */
function extremes(out: Float32Array, at: number, count: number, signal: ArrayLike<number>, frames: number): void {
  for (let column = 0; column < count; column++) {
    const from = Math.floor((column * frames) / count);
    const to = Math.max(from + 1, Math.floor(((column + 1) * frames) / count));
    let low = Number.POSITIVE_INFINITY;
    let high = Number.NEGATIVE_INFINITY;
    for (let n = from; n < to; n++) {
      const value = n < signal.length ? signal[n] : 0;
      low = Math.min(low, value);
      high = Math.max(high, value);
    }
    out[at + 2 * column] = low;
    out[at + 2 * column + 1] = high;
  }
}

/** One note as 512 columns and a waterfall of 32 slices. */
export function previewRender(asked: SoloNote): Float32Array {
  const { sound, frames, peak } = render(asked, null);
  const out = new Float32Array(7 + 2 * COLUMNS + SLICES * BINS);
  out.set([frames, sound.gate, asked.rate, peak, COLUMNS, SLICES, BINS]);
  if (peak === 0) return out;
  const mean = new Float32Array(frames);
  for (let n = 0; n < frames; n++) mean[n] = 0.5 * ((sound.left[n] ?? 0) + (sound.right[n] ?? 0));
  extremes(out, 7, COLUMNS, mean, frames);
  waterfall(out.subarray(7 + 2 * COLUMNS), mean, asked.rate);
  return out;
}

function waterfall(out: Float32Array, signal: Float32Array, rate: number): void {
  const fourier = new Fourier(WINDOW);
  const real = new Float64Array(WINDOW);
  const imag = new Float64Array(WINDOW);
  const octaves = log2(HIGHEST_HZ / LOWEST_HZ);
  const magnitude = (place: number) => {
    const k = Math.min(WINDOW / 2 - 2, Math.floor(place));
    const one = Math.sqrt(real[k] * real[k] + imag[k] * imag[k]);
    const two = Math.sqrt(real[k + 1] * real[k + 1] + imag[k + 1] * imag[k + 1]);
    return one + (two - one) * Math.min(1, place - k);
  };
  let loudest = 0;
  for (let slice = 0; slice < SLICES; slice++) {
    // The first quarter of a window lies ahead of its moment, where its edge is still soft.
    const start = Math.floor((slice * signal.length) / SLICES) - WINDOW / 4;
    for (let n = 0; n < WINDOW; n++) {
      real[n] = (signal[start + n] ?? 0) * (0.5 - 0.5 * cos((2 * Math.PI * n) / WINDOW));
      imag[n] = 0;
    }
    fourier.transform(real, imag, -1);
    for (let bin = 0; bin < BINS; bin++) {
      const from = (LOWEST_HZ * exp2((octaves * bin) / BINS) * WINDOW) / rate;
      const to = (LOWEST_HZ * exp2((octaves * (bin + 1)) / BINS) * WINDOW) / rate;
      let most = from < WINDOW / 2 ? magnitude((from + to) / 2) : 0;
      for (let k = Math.ceil(from); k < to && k < WINDOW / 2; k++) most = Math.max(most, magnitude(k));
      out[slice * BINS + bin] = most;
      loudest = Math.max(loudest, most);
    }
  }
  for (let n = 0; n < SLICES * BINS; n++) {
    const below = out[n] > 0 && loudest > 0 ? gainToDb(out[n] / loudest) / RANGE_DB : -1;
    out[n] = Math.max(0, 1 + below);
  }
}

const WINDOWS = 16;
const POINTS = 256;
const CYCLES = 2;
const WAVE_COLUMNS = 512;
const LINE_POINTS = 128;
const MOST_LINES = 64;
const NOISE_SECONDS = 0.01;
/** Frames on either side from which a value between two of them is told. */
const REACH = 32;
/** Places at which two windows are compared. */
const LOOKS = 32;
const KIND = { windows: 0, sample: 1, table: 2 } as const;

/** Keeps what every oscillator plays, with its level, its place in a table and the envelope beside it. */
class Recording {
  readonly signals: readonly Float32Array[];
  readonly levels: readonly Float32Array[];
  readonly scans: readonly Float32Array[];
  readonly loudness: Float32Array;
  frames = 0;

  constructor(
    readonly rate: number,
    most: number,
  ) {
    const four = () => Array.from({ length: OSCILLATORS }, () => new Float32Array(most));
    this.signals = four();
    this.levels = four();
    this.scans = four();
    this.loudness = new Float32Array(most);
  }

  hear(osc: number, signal: Float32Array, from: number, to: number, level: number, scan: number): void {
    const at = this.frames - from;
    for (let n = from; n < to && at + n < this.loudness.length; n++) {
      this.signals[osc][at + n] = signal[n];
      this.levels[osc][at + n] = level;
      this.scans[osc][at + n] = scan;
    }
  }

  /** Comes last in each stretch. */
  shape(loudness: Float32Array, from: number, to: number): void {
    const at = this.frames - from;
    for (let n = from; n < to && at + n < this.loudness.length; n++) this.loudness[at + n] = loudness[n];
    this.frames += to - from;
  }

  heard(osc: number, n: number): number {
    return this.signals[osc][n] * this.levels[osc][n] * this.loudness[n];
  }

  /** Frames up to where the voice's envelope has closed. */
  get sounding(): number {
    const { loudness } = this;
    let most = 0;
    for (let n = 0; n < this.frames; n++) most = Math.max(most, loudness[n] || 0);
    let end = Math.min(this.frames, loudness.length);
    while (end > 1 && loudness[end - 1] <= OVER * most) end--;
    return end;
  }
}

interface OscPicture {
  kind: number;
  peak: number;
  /** Frames of one window, and the oscillator's frequency. */
  length: number;
  hertz: number;
  readonly norms: Float32Array;
  readonly windows: Float32Array;
  wave: Float32Array | null;
  lines: number;
  table: Float32Array | null;
  cycles: number;
  scan: number;
  scanLow: number;
  scanHigh: number;
  height: number;
}

/** The same note, each oscillator by itself after its Level and the envelope, ahead of the filters. */
export function previewOscs(asked: SoloNote): Float32Array {
  const recording = new Recording(asked.rate, voiceFrames(asked));
  const { program, sound, frames } = render(asked, recording);
  const length = Math.min(frames, recording.loudness.length, Math.max(1, recording.frames));
  const pictures = Array.from({ length: OSCILLATORS }, (_, osc) =>
    drawOscillator(asked, program, recording, osc, program ? length : 0),
  );
  return oscsFrame(asked.rate, program ? length : frames, sound.gate, pictures);
}

/** How long the voice itself can sound: what rings on behind it is no oscillator's. */
function voiceFrames({ project, track, rate }: SoloNote): number {
  const program = soloProgram(project, track, {});
  if (!program) return 1;
  const release = Math.ceil((program.values[SLOT.voiceRelease] + 0.1) * rate);
  return Math.min(MOST_SECONDS * rate, usualGate(program, rate) + release);
}

function drawOscillator(
  asked: SoloNote,
  program: TrackProgram | null,
  recording: Recording,
  osc: number,
  frames: number,
): OscPicture {
  const { rate } = asked;
  const picture: OscPicture = {
    kind: KIND.windows,
    peak: 0,
    length: NOISE_SECONDS * rate,
    hertz: 0,
    norms: new Float32Array(WINDOWS).fill(1),
    windows: new Float32Array(WINDOWS * POINTS),
    wave: null,
    lines: 0,
    table: null,
    cycles: 0,
    scan: 0,
    scanLow: 0,
    scanHigh: 0,
    height: 0,
  };
  const type = program?.values[osc * OSC_STRIDE + OSC.Type];
  if (!program || type === OSC_TYPE_IDS.disabled) return picture;
  let loudest = 0;
  for (let n = 0; n < frames; n++) {
    const size = Math.abs(recording.heard(osc, n));
    if (size <= picture.peak) continue;
    picture.peak = size;
    loudest = n;
  }
  if (type === OSC_TYPE_IDS.pcm) {
    picture.kind = KIND.sample;
    const wave = Float32Array.from({ length: frames }, (_, n) => recording.heard(osc, n));
    picture.wave = new Float32Array(2 * WAVE_COLUMNS);
    picture.length = frames;
    extremes(picture.wave, 0, WAVE_COLUMNS, wave, frames);
    return picture;
  }
  if (type !== OSC_TYPE_IDS.noise) {
    const pitch = new Pitch(rate);
    pitch.note = asked.note < 0 ? 60 : asked.note;
    pitch.tuning = asked.project.info.baseTuning;
    picture.hertz = pitch.hertz(osc, program.values);
    picture.length = (CYCLES * rate) / picture.hertz;
  }
  const isTable = type === OSC_TYPE_IDS.wavetable;
  cutWindows(picture, recording, osc, frames, isTable ? loudest : -1, isMoved(program, osc));
  if (isTable) drawTable(picture, asked, program, recording, osc, frames, loudest);
  return picture;
}

/** Whether an oscillator plays other cycles in the course of a note. A Level that moves leaves them as they are. */
function isMoved({ values, used, mods }: TrackProgram, osc: number): boolean {
  const at = osc * OSC_STRIDE;
  const drives = (slot: number) => slot >= at && slot < at + OSC_STRIDE && slot !== at + OSC.Gain;
  if (values[at + OSC.Type] === OSC_TYPE_IDS.noise || mods.routeSlots.some(drives)) return true;
  if (used[at + OSC.FreqEnv] === 1 && values[at + OSC.FreqEnvEnable] === 1 && values[at + OSC.FreqEnv] > 0) return true;
  for (let other = osc + 1; other < OSCILLATORS; other++)
    if (used[other * OSC_STRIDE + OSC.ModDepth] === 1) return true;
  return false;
}

/**
 * Cuts windows in time order while the voice sounds; with `first` of at least 0 the first one comes from there instead.
 * They show the shape alone, whatever Level and the voice's envelope make of it.
 */
function cutWindows(
  picture: OscPicture,
  recording: Recording,
  osc: number,
  frames: number,
  first: number,
  moved: boolean,
): void {
  const { length, norms, windows } = picture;
  const wave = recording.signals[osc];
  const room = Math.max(REACH, Math.min(frames, recording.sounding) - 2 * length);
  let start = -1;
  for (let w = 0; w < WINDOWS; w++) {
    if (w > 0 && !moved) {
      windows.copyWithin(w * POINTS, 0, POINTS);
      norms[w] = norms[0];
      continue;
    }
    // What stands still is cut late: a bent cycle takes a moment to balance round 0.
    const share = moved ? w / (WINDOWS - 1) : 1;
    const wanted = w === 0 && first >= 0 ? Math.min(first, room) : REACH + (room - REACH) * share;
    start = alike(wave, wanted, length, start);
    norms[w] = 0;
    for (let p = 0; p < POINTS; p++) {
      const value = between(wave, start + (p * length) / POINTS);
      windows[w * POINTS + p] = value;
      norms[w] = Math.max(norms[w], Math.abs(value));
    }
  }
  const peak = Math.max(...norms);
  // A window in a gap draws small instead of blowing its noise up.
  for (let w = 0; w < WINDOWS; w++) norms[w] = Math.max(norms[w], peak / 10) || 1;
}

/** A value between two frames. A straight line there would give every edge another shape in each window. */
function between(wave: Float32Array, place: number): number {
  const near = Math.floor(place);
  const part = place - near;
  if (part < 1e-6) return wave[near] ?? 0;
  const edge = sin(Math.PI * part) / Math.PI;
  let sum = 0;
  for (let k = 1 - REACH; k <= REACH; k++) {
    const away = part - k;
    const soft = 0.42 + 0.5 * cos((Math.PI * away) / REACH) + 0.08 * cos((2 * Math.PI * away) / REACH);
    sum += (((k & 1) === 0 ? edge : -edge) / away) * soft * (wave[near + k] ?? 0);
  }
  return sum;
}

/**
 * Where the wave rises through 0 within the next cycle; of several places the one from which it looks most like from
 * `other`, the start of the window before. The wanted place when there is none.
 */
function alike(wave: Float32Array, wanted: number, length: number, other: number): number {
  const from = Math.floor(wanted);
  let found = wanted;
  let closest = Number.POSITIVE_INFINITY;
  for (let n = from; n < from + length / CYCLES + 1; n++) {
    if (wave[n] > 0 || !(wave[n + 1] > 0)) continue;
    let low = n;
    let high = n + 1;
    for (let halving = 0; halving < 20; halving++) {
      const middle = (low + high) / 2;
      if (between(wave, middle) > 0) high = middle;
      else low = middle;
    }
    if (other < 0) return low;
    let apart = 0;
    for (let p = 0; p < LOOKS; p++) {
      const along = (p * length) / LOOKS;
      const difference = between(wave, low + along) - between(wave, other + along);
      apart += difference * difference;
    }
    if (apart >= closest) continue;
    closest = apart;
    found = low;
  }
  return found;
}

function drawTable(
  picture: OscPicture,
  asked: SoloNote,
  program: TrackProgram,
  recording: Recording,
  osc: number,
  frames: number,
  loudest: number,
): void {
  picture.kind = KIND.table;
  const table: Wavetable | null = asked.sounds.table(program.sounds[osc], program.cycles[osc] || OSC_FRAME_DEFAULT);
  if (!table) return;
  const scans = recording.scans[osc];
  picture.cycles = table.cycles;
  picture.scan = scans[loudest];
  picture.scanLow = picture.scan;
  picture.scanHigh = picture.scan;
  for (let n = 0; n < frames; n++) {
    picture.scanLow = Math.min(picture.scanLow, scans[n]);
    picture.scanHigh = Math.max(picture.scanHigh, scans[n]);
  }
  const end = Math.min(frames, Math.ceil(loudest + picture.length));
  for (let n = Math.max(0, end - Math.ceil(picture.length)); n < end; n++) {
    picture.height = Math.max(picture.height, Math.abs(recording.signals[osc][n]));
  }
  const lines = Math.min(MOST_LINES, table.cycles);
  picture.lines = lines;
  picture.table = new Float32Array(lines * LINE_POINTS);
  const points = table.points[0];
  for (let line = 0; line < lines; line++) {
    const cycle = lines > 1 ? Math.floor((line * (table.cycles - 1)) / (lines - 1) + 0.5) : 0;
    for (let p = 0; p < LINE_POINTS; p++) {
      const at = cycle * (points + 3) + 1 + Math.floor((p * points) / LINE_POINTS);
      picture.table[line * LINE_POINTS + p] = table.copies[0][at];
    }
  }
}

function oscsFrame(rate: number, frames: number, gate: number, pictures: readonly OscPicture[]): Float32Array {
  const each = (value: (picture: OscPicture) => number) => pictures.map(value);
  const head = [WINDOWS, POINTS, CYCLES, rate, frames, pictures.length];
  head.push(...each(({ peak }) => peak), ...each(({ length }) => length), ...each(({ hertz }) => hertz));
  const tail = [
    ...each(({ kind }) => kind),
    WAVE_COLUMNS,
    ...each(({ wave }) => (wave ? frames : 0)),
    gate,
    LINE_POINTS,
    ...each(({ lines }) => lines),
    ...each(({ cycles }) => cycles),
    ...each(({ scan }) => scan),
    ...each(({ scanLow }) => scanLow),
    ...each(({ scanHigh }) => scanHigh),
    ...each(({ height }) => height),
  ];
  const parts: ArrayLike<number>[] = [
    head,
    ...pictures.map(({ norms }) => norms),
    ...pictures.map((one) => one.windows),
  ];
  parts.push(tail);
  for (const { wave } of pictures) if (wave) parts.push(wave);
  for (const { table } of pictures) if (table) parts.push(table);
  const out = new Float32Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    out.set(part, at);
    at += part.length;
  }
  return out;
}

/** Points of each stage, and the share of the picture that the held level takes. */
const STAGE_POINTS = 24;
const HELD_SHARE = 0.2;
/** Frames that a stage is stepped through, whatever its time: its shape does not depend on it. */
const STAGE_FRAMES = 2400;

/** An envelope through one note: a count, then so many pairs (place, level), both 0..1. */
export function adsrShape(
  attack: number,
  decay: number,
  sustain: number,
  release: number,
  curve: number,
): Float32Array {
  const envelope = new Envelope();
  const held = Math.min(1, Math.max(0, sustain));
  envelope.knobs.set([STAGE_FRAMES, 0, STAGE_FRAMES, held, STAGE_FRAMES, Math.min(1, Math.max(0, curve)), 0]);
  const times = [attack, decay, release].map((time) => Math.max(time, 0.001));
  const scale = (1 - HELD_SHARE) / (times[0] + times[1] + times[2]);
  const pairs = [0, 0];
  let place = 0;
  const walk = (seconds: number) => {
    for (let n = 1; n <= STAGE_POINTS; n++) {
      envelope.advance(STAGE_FRAMES / STAGE_POINTS);
      pairs.push(place + (seconds * scale * n) / STAGE_POINTS, envelope.level);
    }
    place += seconds * scale;
  };
  envelope.start();
  walk(times[0]);
  walk(times[1]);
  place += HELD_SHARE;
  pairs.push(place, held);
  envelope.letGo();
  walk(times[2]);
  pairs[pairs.length - 2] = 1;
  return Float32Array.from([pairs.length / 2, ...pairs]);
}
