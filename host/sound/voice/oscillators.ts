/**
 * A voice's four oscillators and their unison copies. The highest renders first, so that whatever it does to a lower one
 * is ready in time; each then enters the voice through its own door.
 */
import { ACYCLIC_OSC_TYPES, OSC_LOOP_IDS, OSC_TYPE_IDS } from '../../../vocabulary/index';
import { exp2, hash32 } from '../maths';
import type { Sound, Wavetable } from '../samples';
import { OSC, OSC_STRIDE, SLOT } from '../slots';
import {
  doorsLeft,
  doorsRight,
  formerWave,
  formerWaveRight,
  outputFactors,
  phaseMoves,
  RUN,
  restarts,
  run,
  speedFactors,
  wave,
  waveRight,
} from './buffers';
import {
  actOn,
  MOD_PLACES,
  MOVED,
  modKinds,
  modTargets,
  RESTARTED,
  reached,
  SCALED,
  SOFT_SYNC,
  SOFTLY,
  SPED,
  SYNC,
} from './cross';
import { addWave, CyclicState, chooseWave, markRestarts, renderBentWave, renderWave, singleWave } from './cyclic';
import { balance, centre, fold, letGo } from './fold';
import { NoiseState, renderNoise } from './noise';
import { OSCILLATORS, Pitch } from './pitch';
import { renderSample, SamplerState } from './sampler';
import { newRegion, type PlayedRegion, playRegion } from './seam';
import { renderSyncedWave } from './synced';
import { startOf, Unison } from './unison';
import { renderWavetable } from './wavetable';

const acyclic = new Uint8Array(16);
for (const type of ACYCLIC_OSC_TYPES) acyclic[OSC_TYPE_IDS[type]] = 1;

/** An oscillator that is given another type under a held note gives way to its new self within this time. */
const FADE_SECONDS = 0.005;

/** What a picture of the oscillators listens to, frames `from` to `to` of the block. */
export interface OscillatorTap {
  /** One oscillator before its level; of stacked copies the middle one. */
  hear(osc: number, signal: Float32Array, from: number, to: number, level: number, scan: number): void;
  /** The envelope over all of them. */
  shape(loudness: Float32Array, from: number, to: number): void;
}

const syncDepths = new Float64Array(2 * OSCILLATORS);
const syncSweeps = new Float64Array(OSCILLATORS);

/** Whether a sound has a sample; of those that loop only with `loops`. */
export function hasSample(values: Float64Array, loops: boolean): boolean {
  for (let at = 0; at < OSCILLATORS * OSC_STRIDE; at += OSC_STRIDE) {
    if (values[at + OSC.Type] === OSC_TYPE_IDS.pcm && (loops || values[at + OSC.Loop] === OSC_LOOP_IDS.off))
      return true;
  }
  return false;
}

export class Oscillators {
  readonly pitch: Pitch;
  readonly unison: Unison;
  /** 1 for each door that something entered by in the last stretch. */
  readonly entered = new Uint8Array(4);
  /** Whether the voice has two sides: copies that are spread, or a stereo sample. */
  stereo = false;
  tap: OscillatorTap | null = null;

  private readonly cyclic: CyclicState;
  private readonly noise: NoiseState;
  private readonly sampler: SamplerState;
  private readonly folded: Float64Array;
  private readonly foldedRight: Float64Array;
  private readonly offsets: Float64Array;
  /** Of folded waves. */
  private readonly foldedOffsets: Float64Array;
  /** Of waves that others have multiplied. */
  private readonly scaledOffsets: Float64Array;
  private readonly scaledOffsetsRight: Float64Array;
  private readonly sounds: (Sound | null)[] = [null, null, null, null];
  private readonly tables: (Wavetable | null)[] = [null, null, null, null];
  private readonly regions: readonly PlayedRegion[];

  /** Values at the end of the last stretch. */
  private readonly speeds = new Float64Array(OSCILLATORS);
  private readonly levels = new Float64Array(OSCILLATORS);
  private readonly shapes = new Float64Array(OSCILLATORS);
  private readonly folds = new Float64Array(OSCILLATORS);
  private readonly scans = new Float64Array(OSCILLATORS);
  private readonly depths = new Float64Array(OSCILLATORS);
  private readonly types = new Float64Array(OSCILLATORS);
  /** What each does to a lower one and where it enters: a change lets the old way go and takes the new one from 0 on. */
  private readonly mods = new Float64Array(OSCILLATORS);
  private readonly doors = new Float64Array(OSCILLATORS);
  /** What each oscillator was before it changed its type, how fast it ran, and the frames it still has. */
  private readonly formerTypes = new Float64Array(OSCILLATORS);
  private readonly formerSpeeds = new Float64Array(OSCILLATORS);
  private readonly fades = new Float64Array(OSCILLATORS);
  /** Tables of the oscillators that are plain waves in this stretch, whatever their copy; null for all others. */
  private readonly plain: (readonly Float32Array[] | null)[] = [null, null, null, null];
  /** Whether `goOn` renders, and the tuning and bend at which it does. */
  private steady = false;
  private tuning = 0;
  private bend = 0;
  private readonly fadeFrames: number;
  /** Oscillators of all copies. The waves they had before keep their state behind those of now. */
  private readonly count: number;

  constructor(
    private readonly rate: number,
    room: number,
  ) {
    const count = OSCILLATORS * room;
    this.count = count;
    this.fadeFrames = Math.floor(FADE_SECONDS * rate);
    this.pitch = new Pitch(rate);
    this.unison = new Unison(room);
    this.cyclic = new CyclicState(2 * count);
    this.noise = new NoiseState(count);
    this.sampler = new SamplerState(count);
    this.folded = new Float64Array(2 * count);
    this.foldedRight = new Float64Array(2 * count);
    this.offsets = new Float64Array(2 * count);
    this.foldedOffsets = new Float64Array(2 * count);
    this.scaledOffsets = new Float64Array(count);
    this.scaledOffsetsRight = new Float64Array(count);
    this.regions = [newRegion(), newRegion(), newRegion(), newRegion()];
  }

  start(
    values: Float64Array,
    sounds: readonly (Sound | null)[],
    tables: readonly (Wavetable | null)[],
    drum: boolean,
    velocity: number,
    seed: number,
  ): void {
    const { cyclic, noise, sampler, regions, unison, pitch } = this;
    this.steady = false;
    const copies = drum ? 1 : this.copiesOf(values);
    this.stereo = copies > 1 && values[SLOT.unisonSpread] > 0;
    for (let k = 0; k < OSCILLATORS; k++) {
      const at = k * OSC_STRIDE;
      const sound = sounds[k];
      this.sounds[k] = sound;
      this.tables[k] = tables[k];
      if (sound !== null && values[at + OSC.Type] === OSC_TYPE_IDS.pcm) {
        if (sound.right !== null) this.stereo = true;
        playRegion(
          regions[k],
          sound,
          values[at + OSC.Start],
          values[at + OSC.End],
          values[at + OSC.Loop],
          values[at + OSC.LoopStart],
          values[at + OSC.LoopLen],
          values[at + OSC.LoopFade],
        );
      }
      for (let c = 0; c < copies; c++) {
        const i = c * OSCILLATORS + k;
        const draw = hash32(seed, k, c, 0);
        cyclic.start(i, startOf(copies, k, c));
        noise.start(i, draw);
        sampler.start(i, regions[k], values[at + OSC.Reverse] >= 0.5);
        this.folded[i] = 0;
        this.foldedRight[i] = 0;
        this.offsets[i] = 0;
        this.foldedOffsets[i] = 0;
        this.scaledOffsets[i] = 0;
        this.scaledOffsetsRight[i] = 0;
      }
    }
    unison.start(copies, values);
    pitch.start(values, drum, velocity);
    pitch.run(values, sounds, 0);
    this.fades.fill(0);
    for (let k = 0; k < OSCILLATORS; k++) this.mods[k] = values[k * OSC_STRIDE + OSC.Mod];
    this.keep(values);
  }

  /**
   * Whether a note that follows has to start them anew: there are other copies or sounds to play, or a sample, which only
   * `legato` lets run on.
   */
  needStart(
    values: Float64Array,
    sounds: readonly (Sound | null)[],
    tables: readonly (Wavetable | null)[],
    legato: boolean,
  ): boolean {
    const copies = this.copiesOf(values);
    if (copies !== this.unison.copies || (!this.stereo && copies > 1 && values[SLOT.unisonSpread] > 0)) return true;
    for (let k = 0; k < OSCILLATORS; k++) {
      const type = values[k * OSC_STRIDE + OSC.Type];
      if (type === OSC_TYPE_IDS.wavetable && tables[k] !== this.tables[k]) return true;
      if (type === OSC_TYPE_IDS.pcm && (sounds[k] !== this.sounds[k] || (sounds[k] !== null && !legato))) return true;
    }
    return false;
  }

  private copiesOf(values: Float64Array): number {
    return Math.min(this.unison.room, Math.floor(values[SLOT.unisonCount] + 0.5));
  }

  private keep(values: Float64Array): void {
    for (let k = 0; k < OSCILLATORS; k++) {
      const at = k * OSC_STRIDE;
      const silent = values[at + OSC.Type] === OSC_TYPE_IDS.disabled;
      if (silent && this.types[k] === OSC_TYPE_IDS.disabled) continue;
      this.speeds[k] = this.pitch.speeds[k];
      this.levels[k] = values[at + OSC.Gain];
      this.shapes[k] = values[shapeSlot(at, values[at + OSC.Type])];
      this.folds[k] = values[at + OSC.Fold];
      this.scans[k] = values[at + OSC.Scan];
      this.depths[k] = this.isLeaving(values, k) ? 0 : values[at + OSC.ModDepth];
      this.mods[k] = values[at + OSC.Mod];
      this.doors[k] = values[at + OSC.Send];
      this.types[k] = values[at + OSC.Type];
    }
  }

  /** Whether all of them are plain waves that go on exactly as they did in the last stretch. */
  standStill(values: Float64Array): boolean {
    const { pitch, speeds, levels } = this;
    if (!this.unison.rests(values)) return false;
    pitch.run(values, this.sounds, 0);
    for (let k = 0; k < OSCILLATORS; k++) {
      const at = k * OSC_STRIDE;
      if (values[at + OSC.Type] !== this.types[k] || this.fades[k] > 0) return false;
      if (speeds[k] !== pitch.speeds[k] || levels[k] !== values[at + OSC.Gain]) return false;
      if (this.shapes[k] !== values[shapeSlot(at, this.types[k])]) return false;
    }
    this.findPlain(values);
    for (let k = 0; k < OSCILLATORS; k++) {
      if (this.plain[k] === null && this.types[k] !== OSC_TYPE_IDS.disabled) return false;
    }
    return true;
  }

  /**
   * Renders a voice of plain waves whose values have not changed: it needs no look at any of them. Answers false for any
   * other.
   */
  goOn(values: Float64Array, from: number, to: number): boolean {
    const { pitch, plain, speeds, levels, shapes, entered } = this;
    if (!this.steady || pitch.tuning !== this.tuning || pitch.bend !== this.bend) {
      this.steady = this.findSteady(values);
      if (!this.steady) return false;
      this.tuning = pitch.tuning;
      this.bend = pitch.bend;
    }
    for (let door = 0; door < entered.length; door++) entered[door] = 0;
    for (let k = OSCILLATORS - 1; k >= 0; k--) {
      if (plain[k] === null) continue;
      run[RUN.speed] = run[RUN.speedTo] = speeds[k];
      run[RUN.shape] = run[RUN.shapeTo] = shapes[k];
      run[RUN.level] = run[RUN.levelTo] = levels[k];
      chooseWave(this.types[k]);
      const left = doorsLeft[this.doors[k]];
      const first = entered[this.doors[k]] === 0;
      entered[this.doors[k]] = 1;
      renderWave(this.cyclic, k, first ? left : wave, from, to);
      if (!first) for (let n = from; n < to; n++) left[n] += wave[n];
    }
    return true;
  }

  private findSteady(values: Float64Array): boolean {
    if (this.unison.copies > 1 || this.stereo || this.tap !== null || this.pitch.falling) return false;
    for (let k = 0; k < OSCILLATORS; k++) {
      if (this.plain[k] === null && this.types[k] !== OSC_TYPE_IDS.disabled) return false;
    }
    return this.standStill(values);
  }

  /** Adds frames `from` to `to` to the doors, which the voice has emptied. `values` hold at the end of the stretch. */
  render(values: Float64Array, from: number, to: number): void {
    const { unison, pitch, entered } = this;
    this.steady = false;
    for (let door = 0; door < entered.length; door++) entered[door] = 0;
    unison.place(values);
    pitch.run(values, this.sounds, to - from);
    for (let k = 0; k < OSCILLATORS; k++) {
      if (values[k * OSC_STRIDE + OSC.Type] !== this.types[k]) this.changeType(values, k);
    }
    this.findPlain(values);
    for (let c = 0; c < unison.copies; c++) {
      for (let k = 0; k < OSCILLATORS; k++) reached[k] = 0;
      for (let k = OSCILLATORS - 1; k >= 0; k--) {
        if (this.types[k] === OSC_TYPE_IDS.disabled && this.fades[k] === 0) continue;
        const tables = this.stereo ? this.plain[k] : null;
        if (tables === null || !this.addPlain(values, k, c, tables, from, to)) this.renderOne(values, k, c, from, to);
      }
    }
    for (let k = 0; k < OSCILLATORS; k++) this.fades[k] = Math.max(0, this.fades[k] - to + from);
    this.keep(values);
  }

  /** Looks once for all copies which oscillators are single waves that nothing bends and that act on no other. */
  private findPlain(values: Float64Array): void {
    const { plain, types, mods } = this;
    let targets = 0;
    for (let k = OSCILLATORS - 1; k >= 0; k--) {
      plain[k] = null;
      if (types[k] === OSC_TYPE_IDS.disabled) continue;
      const place = k * MOD_PLACES + (k === 0 ? 0 : mods[k]);
      if (modKinds[place] >= 0) targets |= 1 << modTargets[place];
      else if ((targets & (1 << k)) === 0) plain[k] = this.plainWave(values, k);
    }
  }

  private plainWave(values: Float64Array, k: number): readonly Float32Array[] | null {
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    if (acyclic[type] === 1 || type === OSC_TYPE_IDS.wavetable || this.tap !== null || this.fades[k] > 0) return null;
    if (values[at + OSC.Send] !== this.doors[k] || values[at + OSC.Fold] > 0 || this.folds[k] > 0) return null;
    if (values[at + OSC.Feedback] > 0 || values[at + OSC.Pd] > 0 || this.offsets[k] !== 0) return null;
    if (values[at + OSC.Gain] === 0 && this.levels[k] === 0) return null;
    run[RUN.shape] = this.shapes[k];
    run[RUN.shapeTo] = values[shapeSlot(at, type)];
    chooseWave(type);
    return singleWave();
  }

  /** Answers false when the wave cannot be let in as it is rendered. */
  private addPlain(
    values: Float64Array,
    k: number,
    copy: number,
    tables: readonly Float32Array[],
    from: number,
    to: number,
  ): boolean {
    const { ratios, lefts, rights, formerLefts, formerRights } = this.unison;
    const ratio = ratios[copy];
    const before = this.levels[k];
    const level = values[k * OSC_STRIDE + OSC.Gain];
    const door = this.doors[k];
    run[RUN.speed] = this.speeds[k] * ratio;
    run[RUN.speedTo] = this.pitch.speeds[k] * ratio;
    run[RUN.level] = before * formerLefts[copy];
    run[RUN.levelTo] = level * lefts[copy];
    run[RUN.right] = before * formerRights[copy];
    run[RUN.rightTo] = level * rights[copy];
    const left = doorsLeft[door];
    const right = doorsRight[door];
    if (this.entered[door] === 0) {
      left.fill(0, from, to);
      right.fill(0, from, to);
    }
    if (!addWave(this.cyclic, copy * OSCILLATORS + k, tables, left, right, from, to)) return false;
    this.entered[door] = 1;
    return true;
  }

  private changeType(values: Float64Array, k: number): void {
    const { cyclic, folded, foldedRight, offsets, foldedOffsets, count } = this;
    this.formerTypes[k] = this.types[k];
    this.formerSpeeds[k] = this.speeds[k];
    this.fades[k] = this.fadeFrames;
    for (let i = k; i < count; i += OSCILLATORS) {
      cyclic.copy(i, count + i);
      folded[count + i] = folded[i];
      foldedRight[count + i] = foldedRight[i];
      offsets[count + i] = offsets[i];
      foldedOffsets[count + i] = foldedOffsets[i];
    }
    const silent = this.types[k] === OSC_TYPE_IDS.disabled;
    const at = k * OSC_STRIDE;
    this.types[k] = values[at + OSC.Type];
    this.speeds[k] = this.pitch.speeds[k];
    this.shapes[k] = values[shapeSlot(at, this.types[k])];
    if (!silent) return;
    this.levels[k] = values[at + OSC.Gain];
    this.folds[k] = values[at + OSC.Fold];
    this.scans[k] = values[at + OSC.Scan];
    this.depths[k] = values[at + OSC.ModDepth];
    this.mods[k] = values[at + OSC.Mod];
    this.doors[k] = values[at + OSC.Send];
  }

  /** Whether another modulation is to take the place of the one that runs: that goes to depth 0 first. */
  private isLeaving(values: Float64Array, k: number): boolean {
    return values[k * OSC_STRIDE + OSC.Mod] !== this.mods[k];
  }

  private renderOne(values: Float64Array, k: number, copy: number, from: number, to: number): void {
    const at = k * OSC_STRIDE;
    const i = copy * OSCILLATORS + k;
    const type = values[at + OSC.Type];
    const ratio = this.unison.ratios[copy];
    run[RUN.speed] = this.speeds[k] * ratio;
    run[RUN.speedTo] = this.pitch.speeds[k] * ratio;
    run[RUN.feedback] = values[at + OSC.Feedback];
    run[RUN.bend] = values[at + OSC.Pd];
    const place = k * MOD_PLACES + (k === 0 ? 0 : this.mods[k]);
    let does = modKinds[place];
    if (acyclic[type] === 1 && (does === SYNC || does === SOFT_SYNC)) does = -1;
    const comes = reached[k];
    if (comes === 0 && does < 0 && this.enterPlain(values, k, copy, from, to)) return;
    const target = modTargets[place];
    if (does === SYNC || does === SOFT_SYNC) {
      markRestarts(this.cyclic, i, restarts[target], from, to, (comes & SPED) !== 0 ? speedFactors[k] : null);
      reached[target] |= does === SYNC ? RESTARTED : RESTARTED | SOFTLY;
      syncDepths[2 * target] = Math.min(1, this.depths[k]);
      syncDepths[2 * target + 1] = this.isLeaving(values, k) ? 0 : Math.min(1, values[at + OSC.ModDepth]);
      syncSweeps[target] = values[at + OSC.SyncSweep];
      does = -1;
    }

    const stereo =
      this.fades[k] > 0
        ? this.renderFading(values, k, i, comes, from, to)
        : this.renderShaped(values, k, i, i, type, comes, from, to);
    if ((comes & SCALED) !== 0) this.scale(k, i, stereo, from, to);
    if (does >= 0) {
      run[RUN.depth] = this.depths[k];
      run[RUN.depthTo] = this.isLeaving(values, k) ? 0 : values[at + OSC.ModDepth];
      actOn(target, does, from, to);
    }
    this.enter(values, k, copy, stereo, from, to);
  }

  /** Two waves of one pitch make an offset when they are multiplied. */
  private scale(k: number, i: number, stereo: boolean, from: number, to: number): void {
    const factors = outputFactors[k];
    const { rate, scaledOffsets, scaledOffsetsRight } = this;
    if (stereo) {
      for (let n = from; n < to; n++) waveRight[n] *= factors[n];
      centre(waveRight, from, to, scaledOffsetsRight, i, rate);
    }
    for (let n = from; n < to; n++) wave[n] *= factors[n];
    centre(wave, from, to, scaledOffsets, i, rate);
    if (!stereo) scaledOffsetsRight[i] = scaledOffsets[i];
  }

  /** The wave it had gives way to the one it has been given. */
  private renderFading(values: Float64Array, k: number, i: number, comes: number, from: number, to: number): boolean {
    const speed = run[RUN.speed];
    const speedTo = run[RUN.speedTo];
    run[RUN.speed] = this.formerSpeeds[k] * this.unison.ratios[(i - k) / OSCILLATORS];
    run[RUN.speedTo] = run[RUN.speed];
    const wasStereo = this.renderShaped(values, k, i, i + this.count, this.formerTypes[k], comes, from, to);
    formerWave.set(wave);
    formerWaveRight.set(wasStereo ? waveRight : wave);
    run[RUN.speed] = speed;
    run[RUN.speedTo] = speedTo;
    const stereo = this.renderShaped(values, k, i, i, values[k * OSC_STRIDE + OSC.Type], comes, from, to);
    if (!stereo) waveRight.set(wave);
    const step = 1 / this.fadeFrames;
    let left = this.fades[k] * step;
    for (let n = from; n < to; n++) {
      left = Math.max(0, left - step);
      wave[n] += left * (formerWave[n] - wave[n]);
      waveRight[n] += left * (formerWaveRight[n] - waveRight[n]);
    }
    return stereo || wasStereo;
  }

  /** An oscillator's wave, centred and folded. `i` and `j` are the places of its state as a source and as a cycle. */
  private renderShaped(
    values: Float64Array,
    k: number,
    i: number,
    j: number,
    type: number,
    comes: number,
    from: number,
    to: number,
  ): boolean {
    const stereo = this.renderSource(values, k, i, j, type, comes, from, to);
    const bent = (comes & (SPED | RESTARTED)) !== 0 || run[RUN.feedback] > 0 || run[RUN.bend] > 0;
    if (acyclic[type] === 0 && (bent || this.offsets[j] !== 0)) {
      centre(wave, from, to, this.offsets, j, this.rate, bent);
    }
    if (type === OSC_TYPE_IDS.noise) return stereo;
    run[RUN.fold] = this.folds[k];
    run[RUN.foldTo] = values[k * OSC_STRIDE + OSC.Fold];
    if (run[RUN.fold] === 0 && run[RUN.foldTo] === 0) return stereo;
    const { foldedOffsets } = this;
    run[RUN.offset] = run[RUN.offsetTo] = 0;
    const isSquare = type === OSC_TYPE_IDS.square;
    if (isSquare) balance();
    fold(wave, from, to, this.folded, j);
    if (stereo) fold(waveRight, from, to, this.foldedRight, j);
    if (run[RUN.foldTo] > 0 && acyclic[type] === 0 && (isSquare || bent)) {
      centre(wave, from, to, foldedOffsets, j, this.rate);
    } else if (foldedOffsets[j] !== 0) letGo(wave, from, to, foldedOffsets, j);
    return stereo;
  }

  /**
   * Most oscillators are a plain wave that is the first to come through its door: those are rendered right there. Answers
   * false for any other.
   */
  private enterPlain(values: Float64Array, k: number, copy: number, from: number, to: number): boolean {
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    const door = values[at + OSC.Send];
    if (this.entered[door] === 1 || this.stereo || this.plain[k] === null) return false;
    run[RUN.shape] = this.shapes[k];
    run[RUN.shapeTo] = values[shapeSlot(at, type)];
    chooseWave(type);
    const { unison, cyclic } = this;
    const alone = unison.copies === 1;
    run[RUN.level] = this.levels[k] * (alone ? 1 : unison.formerLefts[copy]);
    run[RUN.levelTo] = values[at + OSC.Gain] * (alone ? 1 : unison.lefts[copy]);
    renderWave(cyclic, copy * OSCILLATORS + k, doorsLeft[door], from, to);
    this.entered[door] = 1;
    return true;
  }

  /** Fills `wave`, and `waveRight` when it answers true. */
  private renderSource(
    values: Float64Array,
    k: number,
    i: number,
    j: number,
    type: number,
    comes: number,
    from: number,
    to: number,
  ): boolean {
    const at = k * OSC_STRIDE;
    const { cyclic } = this;
    if (type === OSC_TYPE_IDS.noise) {
      renderNoise(this.noise, i, wave, from, to, values, at, this.rate);
      return false;
    }
    const moves = (comes & MOVED) !== 0 ? phaseMoves[k] : null;
    const factors = (comes & SPED) !== 0 ? speedFactors[k] : null;
    if (type === OSC_TYPE_IDS.pcm) {
      const sound = this.sounds[k];
      if (sound === null) {
        wave.fill(0, from, to);
        return false;
      }
      const right = sound.right === null ? null : waveRight;
      renderSample(this.sampler, i, sound, this.regions[k], wave, right, from, to, moves, factors);
      return right !== null;
    }
    if (type === OSC_TYPE_IDS.wavetable) {
      run[RUN.scan] = this.scans[k];
      run[RUN.scanTo] = values[at + OSC.Scan];
      const table = this.tables[k];
      if (table === null) wave.fill(0, from, to);
      else renderWavetable(cyclic, j, table, wave, from, to, moves, factors);
      return false;
    }
    if (type === OSC_TYPE_IDS.disabled) {
      wave.fill(0, from, to);
      return false;
    }
    run[RUN.level] = 1;
    run[RUN.levelTo] = 1;
    run[RUN.shapeTo] = values[shapeSlot(at, type)];
    run[RUN.shape] = type === this.types[k] ? this.shapes[k] : run[RUN.shapeTo];
    chooseWave(type);
    const plain = moves === null && factors === null && run[RUN.feedback] === 0 && run[RUN.bend] === 0;
    if (plain) renderWave(cyclic, j, wave, from, to);
    else renderBentWave(cyclic, j, wave, from, to, moves, factors);
    if ((comes & RESTARTED) === 0) return false;
    if (syncSweeps[k] !== 0) {
      const sweep = exp2(syncSweeps[k] / 12);
      run[RUN.speed] *= sweep;
      run[RUN.speedTo] *= sweep;
    }
    run[RUN.depth] = syncDepths[2 * k];
    run[RUN.depthTo] = syncDepths[2 * k + 1];
    renderSyncedWave(cyclic, j, type, wave, from, to, restarts[k], (comes & SOFTLY) !== 0, moves, factors);
    return false;
  }

  private enter(values: Float64Array, k: number, copy: number, stereo: boolean, from: number, to: number): void {
    const at = k * OSC_STRIDE;
    const level = values[at + OSC.Gain];
    if (this.tap !== null && copy === this.unison.copies >> 1) {
      this.tap.hear(k, wave, from, to, level, values[at + OSC.Scan]);
    }
    run[RUN.level] = this.levels[k];
    run[RUN.levelTo] = level;
    const door = values[at + OSC.Send];
    if (door !== this.doors[k]) {
      run[RUN.levelTo] = 0;
      this.pour(this.doors[k], copy, stereo, from, to);
      run[RUN.level] = 0;
      run[RUN.levelTo] = level;
    }
    this.pour(door, copy, stereo, from, to);
  }

  /** Adds the wave to what has come through a door, its level moving between those in `run`. */
  private pour(door: number, copy: number, stereo: boolean, from: number, to: number): void {
    const levelFrom = run[RUN.level];
    const levelTo = run[RUN.levelTo];
    if (levelFrom === 0 && levelTo === 0) return;
    const left = doorsLeft[door];
    const right = doorsRight[door];
    const { lefts, rights, formerLefts, formerRights, copies } = this.unison;
    const over = 1 / (to - from);
    const first = this.entered[door] === 0;
    this.entered[door] = 1;
    let level = levelFrom * (copies === 1 ? 1 : formerLefts[copy]);
    const step = (levelTo * (copies === 1 ? 1 : lefts[copy]) - level) * over;
    if (!this.stereo) {
      if (first) {
        for (let n = from; n < to; n++) {
          level += step;
          left[n] = level * wave[n];
        }
        return;
      }
      for (let n = from; n < to; n++) {
        level += step;
        left[n] += level * wave[n];
      }
      return;
    }
    if (first) {
      left.fill(0, from, to);
      right.fill(0, from, to);
    }
    const source = stereo ? waveRight : wave;
    let levelRight = levelFrom * formerRights[copy];
    const stepRight = (levelTo * rights[copy] - levelRight) * over;
    for (let n = from; n < to; n++) {
      level += step;
      levelRight += stepRight;
      left[n] += level * wave[n];
      right[n] += levelRight * source[n];
    }
  }
}

/** Where the value lies that shapes a wave beside its type: a square's pulse width, a morph's place between the waves. */
function shapeSlot(at: number, type: number): number {
  return at + (type === OSC_TYPE_IDS.square ? OSC.PulseWidth : OSC.Shape);
}
