/**
 * Plays a sound from memory: a stretch of it, forwards or backwards, once or in a loop whose seam is blended on both
 * sides. Played faster, it is read from copies that were halved in rate, so that nothing folds back.
 */
import { OSC_LOOP_IDS } from '../../../vocabulary/index';
import { log2 } from '../maths';
import { cubic, SOUND_PAD, type Sound } from '../samples';
import type { Region } from './region';

/** A region that ends inside the sound is let down over so many frames, or every cut would click. */
const EDGE = 32;
/** Frames by which a full-scale modulator or feedback moves the place that is read, per radian. */
const FRAMES_PER_RADIAN = 32;

export class SamplerState {
  /** In source frames. */
  readonly places: Float64Array;
  /** 1 forwards, -1 backwards, 0 at the end. */
  readonly ways: Int8Array;
  /** 1 once the loop has come round: its first entry is not blended. */
  readonly looped: Uint8Array;
  readonly last: Float64Array;
  readonly lastButOne: Float64Array;

  constructor(count: number) {
    this.places = new Float64Array(count);
    this.ways = new Int8Array(count);
    this.looped = new Uint8Array(count);
    this.last = new Float64Array(count);
    this.lastButOne = new Float64Array(count);
  }

  start(i: number, region: Region, reverse: boolean): void {
    this.places[i] = reverse ? region.hi - 1 : region.lo;
    if (reverse && region.hi - 1 < region.lo) this.places[i] = region.lo;
    this.ways[i] = reverse ? -1 : 1;
    this.looped[i] = 0;
    this.last[i] = 0;
    this.lastButOne[i] = 0;
  }
}

let fine: Float32Array = new Float32Array(0);
let coarse: Float32Array = fine;
let fineScale = 1;
let coarseScale = 0.5;
let coarseShare = 0;

function read(copy: Float32Array, place: number): number {
  const at = place + SOUND_PAD;
  const k = Math.floor(at);
  if (k < 1 || k + 2 >= copy.length) return 0;
  const u = at - k;
  return u === 0 ? copy[k] : cubic(copy[k - 1], copy[k], copy[k + 1], copy[k + 2], u);
}

function heard(place: number): number {
  const value = read(fine, place * fineScale);
  return coarseShare === 0 ? value : value + coarseShare * (read(coarse, place * coarseScale) - value);
}

/** The sound at a place, blended with the other side of the loop's seam when it lies near. */
function blended(place: number, region: Region, looped: boolean, reverse: boolean): number {
  const { loop, loopStart, loopEnd, fade } = region;
  const value = heard(place);
  if (loop === OSC_LOOP_IDS.off || fade <= 0) return value;
  if (loop === OSC_LOOP_IDS.pingpong) {
    // Both turns blend with the sound mirrored beyond them, half and half at the turn itself.
    const before = loopEnd - place;
    if (before >= 0 && before < fade) {
      return value + (heard(loopEnd + before) - value) * 0.5 * (1 - before / fade);
    }
    const behind = place - loopStart;
    if (looped && behind >= 0 && behind < fade) {
      return value + (heard(loopStart - behind) - value) * 0.5 * (1 - behind / fade);
    }
    return value;
  }
  const length = loopEnd - loopStart;
  const toEnd = loopEnd - place;
  const fromStart = place - loopStart;
  if (!reverse) {
    if (toEnd >= 0 && toEnd < fade) return value + (heard(place - length) - value) * 0.5 * (1 - toEnd / fade);
    if (looped && fromStart >= 0 && fromStart < fade) {
      return value + (heard(place + length) - value) * 0.5 * (1 - fromStart / fade);
    }
    return value;
  }
  if (fromStart >= 0 && fromStart < fade) {
    return value + (heard(place + length) - value) * 0.5 * (1 - fromStart / fade);
  }
  if (looped && toEnd >= 0 && toEnd < fade) return value + (heard(place - length) - value) * 0.5 * (1 - toEnd / fade);
  return value;
}

function chooseCopies(copies: readonly Float32Array[], speed: number): void {
  const octaves = speed > 1 ? Math.min(copies.length - 1, log2(speed)) : 0;
  const whole = Math.min(copies.length - 1, Math.floor(octaves));
  fine = copies[whole];
  coarse = copies[Math.min(copies.length - 1, whole + 1)];
  coarseShare = octaves - whole;
  fineScale = 1;
  for (let k = 0; k < whole; k++) fineScale *= 0.5;
  coarseScale = fineScale * 0.5;
}

/** Speeds are source frames per frame, at both ends of the stretch; `right` is null for a mono sound. */
export function renderSample(
  state: SamplerState,
  i: number,
  sound: Sound,
  region: Region,
  left: Float32Array,
  right: Float32Array | null,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
  feedback: number,
): void {
  const place = state.places[i];
  const way = state.ways[i];
  const looped = state.looped[i];
  const last = state.last[i];
  const lastButOne = state.lastButOne[i];
  chooseCopies(sound.left, Math.max(speedFrom, speedTo));
  renderSide(state, i, sound.frames, region, left, from, to, speedFrom, speedTo, moves, factors, feedback);
  if (right === null || sound.right === null) return;
  state.places[i] = place;
  state.ways[i] = way;
  state.looped[i] = looped;
  state.last[i] = last;
  state.lastButOne[i] = lastButOne;
  chooseCopies(sound.right, Math.max(speedFrom, speedTo));
  renderSide(state, i, sound.frames, region, right, from, to, speedFrom, speedTo, moves, factors, feedback);
}

function renderSide(
  state: SamplerState,
  i: number,
  frames: number,
  region: Region,
  out: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
  feedback: number,
): void {
  const { loop, loopStart, loopEnd, lo, hi } = region;
  const length = loopEnd - loopStart;
  const slope = (speedTo - speedFrom) / (to - from);
  const back = feedback * FRAMES_PER_RADIAN;
  const reverse = state.ways[i] < 0;
  const cut = loop === OSC_LOOP_IDS.off && (reverse ? lo > 0 : hi < frames);
  let place = state.places[i];
  let way = state.ways[i];
  let looped = state.looped[i] === 1;
  let last = state.last[i];
  let lastButOne = state.lastButOne[i];
  let speed = speedFrom;
  for (let n = from; n < to; n++) {
    if (way === 0) {
      out[n] = 0;
      continue;
    }
    let read = place;
    if (back !== 0) read += back * (last + lastButOne);
    if (moves !== null) read += moves[n] * FRAMES_PER_RADIAN;
    let value = blended(read, region, looped, reverse);
    if (cut) value *= Math.min(1, (reverse ? place - lo : hi - place) / EDGE);
    out[n] = value;
    lastButOne = last;
    last = value;
    place += way * (factors === null ? speed : speed * factors[n]);
    speed += slope;
    if (loop === OSC_LOOP_IDS.off) {
      if (place >= hi || place < lo) way = 0;
    } else if (loop === OSC_LOOP_IDS.loop) {
      if (!reverse && place >= loopEnd) {
        place -= length * Math.floor((place - loopStart) / length);
        looped = true;
      } else if (reverse && place < loopStart) {
        place += length * Math.floor((loopEnd - place) / length);
        looped = true;
      }
    } else if (place > loopEnd && way > 0) {
      place = Math.max(loopStart, 2 * loopEnd - place);
      way = -1;
      looped = true;
    } else if (place < loopStart && way < 0) {
      place = Math.min(loopEnd, 2 * loopStart - place);
      way = 1;
      looped = true;
    }
  }
  state.places[i] = place;
  state.ways[i] = way;
  state.looped[i] = looped ? 1 : 0;
  state.last[i] = last;
  state.lastButOne[i] = lastButOne;
}
