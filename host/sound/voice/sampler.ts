/**
 * Plays a sound from memory: a stretch of it, forwards or backwards, once or in a loop whose seam is blended on both
 * sides. Played faster, it is read from copies that were halved in rate, so that nothing folds back.
 */
import { OSC_LOOP_IDS } from '../../../vocabulary/index';
import { log2 } from '../maths';
import { SOUND_PAD, type Sound } from '../samples';
import { between, TAPS } from './between';
import { BLOCK, RUN, run } from './buffers';
import type { PlayedRegion } from './seam';

/** A sound that is played once is let down over its last frames, or every cut would click. */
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

  start(i: number, region: PlayedRegion, reverse: boolean): void {
    this.places[i] = reverse ? region.hi - 1 : region.lo;
    if (reverse && region.hi - 1 < region.lo) this.places[i] = region.lo;
    this.ways[i] = reverse ? -1 : 1;
    this.looped[i] = 0;
    this.last[i] = 0;
    this.lastButOne[i] = 0;
  }
}

/** Where each frame is read, in source frames; near a loop's seam also its place on the other side, and the share of that. */
const places = new Float64Array(BLOCK);
const partners = new Float64Array(BLOCK);
const shares = new Float64Array(BLOCK);
/** What is left of a sound that is being let down at its cut. */
const edges = new Float64Array(BLOCK);
const otherSide = new Float32Array(BLOCK);
const coarse = new Float32Array(BLOCK);
/** Far from any sound. */
const NOWHERE = -1e6;

/** The copy below the speed that is played, and the share of the next one above it. */
let octave = 0;
const coarseShare = new Float64Array(1);

function chooseCopies(count: number): void {
  const speed = Math.max(run[RUN.speed], run[RUN.speedTo]);
  const octaves = speed > 1 ? Math.min(count - 1, log2(speed)) : 0;
  octave = Math.floor(octaves);
  coarseShare[0] = octaves - octave;
}

/** Reads the copy that lies so many octaves down. */
function readCopy(
  out: Float32Array,
  copies: readonly Float32Array[],
  octaves: number,
  at: Float64Array,
  from: number,
  to: number,
): void {
  const copy = copies[octaves];
  const scale = 1 / (1 << octaves);
  const last = copy.length - TAPS / 2;
  for (let n = from; n < to; n++) {
    const place = at[n] * scale + SOUND_PAD;
    const k = place | 0;
    if (k < TAPS / 2 - 1 || k >= last) out[n] = 0;
    else out[n] = place === k ? copy[k] : between(copy, k, place - k);
  }
}

function readAt(out: Float32Array, copies: readonly Float32Array[], at: Float64Array, from: number, to: number): void {
  readCopy(out, copies, octave, at, from, to);
  const share = coarseShare[0];
  if (share === 0) return;
  readCopy(coarse, copies, octave + 1, at, from, to);
  for (let n = from; n < to; n++) out[n] += share * (coarse[n] - out[n]);
}

function readSide(out: Float32Array, copies: readonly Float32Array[], seam: boolean, from: number, to: number): void {
  readAt(out, copies, places, from, to);
  if (seam) {
    readAt(otherSide, copies, partners, from, to);
    for (let n = from; n < to; n++) out[n] += shares[n] * (otherSide[n] - out[n]);
  }
  for (let n = from; n < to; n++) out[n] *= edges[n];
}

/** Finds what the sound at a place is blended with. Answers whether a seam lies near. */
function findPartner(n: number, region: PlayedRegion, looped: boolean, reverse: boolean): boolean {
  const { loop, loopStart, loopEnd, before, after } = region;
  const toEnd = loopEnd - places[n];
  const fromStart = places[n] - loopStart;
  const nearEnd = toEnd >= 0 && toEnd < before;
  const nearStart = fromStart >= 0 && fromStart < after;
  const turns = loop === OSC_LOOP_IDS.pingpong;
  // The loop's first entry is not blended: nothing has come round yet.
  const back = reverse && !turns;
  if (nearEnd && (!back || (looped && !nearStart))) {
    // A turn blends with the sound mirrored beyond it, half and half at the turn itself.
    partners[n] = turns ? loopEnd + toEnd : loopStart - toEnd;
    shares[n] = (before - toEnd) / (before + after);
    return true;
  }
  if (nearStart && (back || looped)) {
    partners[n] = turns ? loopStart - fromStart : region.mirrored ? loopEnd - 1 - fromStart : loopEnd + fromStart;
    shares[n] = (after - fromStart) / (before + after);
    return true;
  }
  return false;
}

/** Goes on by some frames, the speed reaching its goal after `ahead`. Answers whether a seam lies near. */
function walk(
  state: SamplerState,
  i: number,
  region: PlayedRegion,
  from: number,
  to: number,
  ahead: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
): boolean {
  const { loop, loopStart, loopEnd, lo, hi } = region;
  const blends = loop !== OSC_LOOP_IDS.off && region.before + region.after > 0;
  const length = loopEnd - loopStart;
  const slope = (run[RUN.speedTo] - run[RUN.speed]) / ahead;
  const reverse = state.ways[i] < 0;
  const cut = loop === OSC_LOOP_IDS.off;
  const moved = run[RUN.feedback] * FRAMES_PER_RADIAN * (state.last[i] + state.lastButOne[i]);
  let place = state.places[i];
  let way = state.ways[i];
  let looped = state.looped[i] === 1;
  let speed = run[RUN.speed];
  let seam = false;
  for (let n = from; n < to; n++) {
    shares[n] = 0;
    edges[n] = 1;
    partners[n] = NOWHERE;
    if (way === 0) {
      places[n] = NOWHERE;
      continue;
    }
    places[n] = place + moved + (moves === null ? 0 : moves[n] * FRAMES_PER_RADIAN);
    if (blends && findPartner(n, region, looped, reverse)) seam = true;
    if (cut) edges[n] = Math.min(1, (reverse ? place - lo : hi - place) / EDGE);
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
  run[RUN.speed] = speed;
  state.places[i] = place;
  state.ways[i] = way;
  state.looped[i] = looped ? 1 : 0;
  return seam;
}

/** `right` is null for a mono sound. */
export function renderSample(
  state: SamplerState,
  i: number,
  sound: Sound,
  region: PlayedRegion,
  left: Float32Array,
  right: Float32Array | null,
  from: number,
  to: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
): void {
  chooseCopies(sound.left.length);
  // With Feedback every frame moves the place of the next one.
  const most = run[RUN.feedback] > 0 ? 1 : to - from;
  for (let n = from; n < to; n += most) {
    const seam = walk(state, i, region, n, n + most, to - n, moves, factors);
    readSide(left, sound.left, seam, n, n + most);
    if (right !== null && sound.right !== null) readSide(right, sound.right, seam, n, n + most);
    state.lastButOne[i] = state.last[i];
    state.last[i] = left[n + most - 1];
  }
}
