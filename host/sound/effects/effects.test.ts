/*
 * Puts the effects of a track and of a kit through noise, tones, single hits and silence, and
 * checks what comes out: how loud it gets, whether it dies away, when repeats arrive and whether a
 * change clicks. Sound travels in blocks of 64 frames that a render function overwrites in place;
 * `ordeal` supplies them and reports peaks, `kit` wraps a chain in such a function, and `fxOf`
 * builds the array the chain is set from. An effect carries its state from one call to the next,
 * so successive calls within a test are one continuous stretch of time and their order matters.
 */
import { describe, expect, test } from 'vitest';
import {
  EFFECT_TYPE_IDS,
  ENUM_PARAM_TABLES,
  GLOBAL_INSERT_TYPE_IDS,
  KIT_FX_LEGACY_DEFAULTS,
  PAD_EFFECT_TYPES,
  type ParamMap,
  REVERB_TYPE_IDS,
  SYNC_DIVISIONS,
} from '../../../vocabulary/index';
import { Random } from '../maths';
import { Compressor } from './compressor';
import { type Feed, KitChain } from './kit_chain';
import { FX, FX_RANGES, KIT_FX_KEYS } from './kit_fx';
import { PadFx } from './pad_fx';
import { Shaper } from './shaper';

/**
 * The lowest rate makes long waits affordable: a block of 64 frames lasts 8 ms at 8000 Hz but only
 * a third of a millisecond at 192000 Hz.
 */
const RATES = [8000, 44100, 192000];

type Block = [left: Float32Array, right: Float32Array];
/**
 * Takes its input from the two arrays and leaves its output in them, so a caller that still needs
 * the input must copy it first.
 */
type Unit = (left: Float32Array, right: Float32Array) => void;

/** Feeds loud noise or a tone for a while, then silence. Answers the highest sample heard and the last ones. */
function ordeal(rate: number, hz: number, seconds: number, tail: number, render: Unit) {
  // The fixed seed gives the same noise in each run, so a failure can be repeated. The generator
  // and the tone's phase both start afresh with each call.
  const random = new Random(3);
  const [left, right]: Block = [new Float32Array(64), new Float32Array(64)];
  let highest = 0;
  let last = 0;
  const fed = seconds * rate;
  const whole = (seconds + tail) * rate;
  // Time is rounded up to whole blocks, while the sound stops at its exact frame. With 0.1 s at
  // 8000 Hz that is frame 800, in the middle of the thirteenth block.
  for (let at = 0; at < whole; at += 64) {
    for (let i = 0; i < 64; i++) {
      // The tone peaks at 2, twice full scale, and is the same on both sides; an `hz` of 0 asks
      // for noise instead, drawn separately for each side.
      const tone = 2 * Math.sin((2 * Math.PI * hz * (at + i)) / rate);
      left[i] = at < fed ? (hz > 0 ? tone : 2 * random.bipolar()) : 0;
      right[i] = at < fed ? (hz > 0 ? tone : 2 * random.bipolar()) : 0;
    }
    render(left, right);
    // Starting over in each block makes the answer the peak of the final block alone, which tells
    // whether a tail has died.
    last = 0;
    for (let i = 0; i < 64; i++) {
      const size = Math.max(Math.abs(left[i]), Math.abs(right[i]));
      // A NaN becomes a huge number, which fails the upper bounds the tests set and stays in
      // `highest` even if later blocks are sound again.
      last = Math.max(last, Number.isNaN(size) ? 1e9 : size);
    }
    highest = Math.max(highest, last);
  }
  return { highest, last };
}

/** All knobs in the middle but one, which stands at either end; then all at one end. */
const settings: number[][] = [
  ...[0, 1, 2, 3, 4, 5].flatMap((n) => [0, 1].map((end) => [0, 1, 2, 3, 4, 5].map((k) => (k === n ? end : 0.5)))),
  new Array(6).fill(0),
  new Array(6).fill(1),
];

test.each(PAD_EFFECT_TYPES)('%s on a track stays in bounds and falls silent with every knob at either end', (name) => {
  // Faults are gathered and compared with an empty list at the end, so that one run names each
  // setting that fails instead of stopping at the first.
  const faults: string[] = [];
  for (const rate of RATES) {
    // Slow rates are cheap: there every knob is tried and the tail waited for.
    const slow = rate === 8000;
    // The last two settings are the ones with all knobs at 0 and all at 1; the faster rates make
    // do with these.
    for (const knobs of slow ? settings : settings.slice(-2)) {
      const [, , p2, p3] = knobs;
      for (const hz of [0, 440]) {
        // Each setting gets an effect of its own, so that no tail from the one before is heard in
        // it.
        const fx = new PadFx(rate);
        if (fx.prepare(EFFECT_TYPE_IDS[name]) !== (name !== 'none')) faults.push('there is no such effect');
        fx.setType(EFFECT_TYPE_IDS[name]);
        const { highest, last } = ordeal(rate, hz, 0.1, slow ? 4 : 0.3, (left, right) => {
          // The knobs follow two leading values, in the order of `KNOB`: tone first, then p1 to
          // p5. Two beats a second make a tempo of 120.
          fx.set(Float64Array.of(0, 1, ...knobs), 0, REVERB_TYPE_IDS.hall, false, { beatsPerFrame: 2 / rate });
          fx.render(left, right, 0, 64);
        });
        const setting = `${rate} Hz, ${hz || 'noise'}, ${knobs}`;
        if (!(highest < 24)) faults.push(`${setting}: reaches ${highest}`);
        // Repeats at 0.98 and a room of 10 s outlast the wait.
        const long = (name === 'delay' && (p2 === 1 || p3 === 1)) || (name === 'reverb' && p2 === 1);
        // The final block has to lie below a twentieth of the peak. The tiny addend lets total
        // silence pass, where 0 < 0 would be false.
        if (slow && !long && !(last < 0.05 * highest + 1e-9)) faults.push(`${setting}: still at ${last} of ${highest}`);
      }
    }
  }
  expect(faults).toEqual([]);
});

test.each(['overdrive', 'distortion', 'saturation'] as const)('%s without drive leaves the treble in place', (name) => {
  for (const hz of [8000, 12000, 15990]) {
    const shaper = new Shaper(48000);
    shaper.setType(EFFECT_TYPE_IDS[name]);
    // A sine with a peak of 0.2 has a mean power of 0.2 * 0.2 / 2 = 0.02, which is the reference
    // for the level below.
    const io = Float32Array.from({ length: 9600 }, (_, i) => 0.2 * Math.sin((2 * Math.PI * hz * i) / 48000));
    for (let at = 0; at < io.length; at += 64) {
      // The third value opens the tone fully and the fourth, p1, is the drive, here 0. A null
      // right side makes the shaper work on one channel.
      shaper.set(Float64Array.of(0, 1, 1, 0, 0.5, 0.5, 0.5, 0.5), 0);
      shaper.render(io, null, at, at + 64);
    }
    // Only the second half is measured, once the knobs and filters have had 0.1 s to settle.
    const power = io.subarray(4800).reduce((sum, x) => sum + x * x, 0) / 4800;
    // The tone control, fully open, takes a little of it.
    expect(10 * Math.log10(power / 0.02), `${hz} Hz`).toBeGreaterThan(-4);
  }
});

test('a shaped voice keeps its loudness within reason and carries no offset', () => {
  for (const name of ['overdrive', 'distortion', 'saturation'] as const) {
    for (const drive of [0, 0.3, 1]) {
      for (const bias of [0, 0.5, 1]) {
        const shaper = new Shaper(48000);
        shaper.setType(EFFECT_TYPE_IDS[name]);
        const io = Float32Array.from({ length: 48000 }, (_, i) => 0.5 * Math.sin((2 * Math.PI * 110 * i) / 48000));
        for (let at = 0; at < io.length; at += 64) {
          shaper.set(Float64Array.of(0, 1, 0.5, drive, bias, 0.5, 0.5, 0.5), 0);
          shaper.render(io, null, at, at + 64);
        }
        let power = 0;
        let sum = 0;
        // The measured half second holds 55 whole periods of 110 Hz. The sine itself therefore
        // averages to 0, and what remains in `sum` is an offset the shaper added.
        for (let i = 24000; i < 48000; i++) {
          power += io[i] * io[i];
          sum += io[i];
        }
        // 0.125 is the power of the input, 0.5 * 0.5 / 2, so `change` is the gain in dB and 0
        // means as loud as before.
        const change = 10 * Math.log10(power / 24000 / 0.125);
        expect(Math.abs(change), `${name} ${drive} ${bias}`).toBeLessThan(5);
        expect(Math.abs(sum / 24000)).toBeLessThan(1e-3);
      }
    }
  }
});

/**
 * Lays stored settings out in the order of `KIT_FX_KEYS`, filling gaps with the legacy defaults. A
 * string is looked up in the table of its key and becomes 0 if it is not found there; numbers and
 * booleans go through `Number`.
 */
function fxOf(stored: ParamMap): Float64Array {
  return Float64Array.from(KIT_FX_KEYS, (key) => {
    const value = stored[key] ?? KIT_FX_LEGACY_DEFAULTS[key];
    const choices = (ENUM_PARAM_TABLES as Readonly<Record<string, Readonly<Record<string, number>>>>)[key];
    return typeof value === 'string' ? (choices?.[value] ?? 0) : Number(value);
  });
}

/**
 * Shared by the inputs that a test leaves unused, so its arrays have to stay zero.
 */
const silence: Feed = { left: new Float32Array(64), right: new Float32Array(64), fed: false };

/**
 * Builds a chain and a render function that sends its input to just one of three entries: the dry
 * sound, the reverb or the delay. The other entries get silence.
 */
function kit(rate: number, stored: ParamMap, sent: 'dry' | 'reverb' | 'delay'): { chain: KitChain; render: Unit } {
  const chain = new KitChain(rate);
  chain.set(fxOf(stored));
  const feed = { left: new Float32Array(64), right: new Float32Array(64), fed: true };
  const of = (name: string) => (name === sent ? feed : silence);
  const render: Unit = (left, right) => {
    // The input is copied out first because the same two arrays receive the chain's output.
    feed.left.set(left);
    feed.right.set(right);
    // Only the left side decides whether the block counts as fed, so a caller with sound on the
    // right must have some on the left, too.
    feed.fed = left.some((x) => x !== 0);
    chain.render(of('dry'), of('reverb'), of('delay'), silence, silence, left, right);
  };
  return { chain, render };
}

test.each([
  ...['room', 'chamber', 'hall', 'plate', 'spring', 'gated', 'reverse'].map((type) => ['reverb', { reverbType: type }]),
  ...['cross', 'pingPong', 'slapBack', 'filtered', 'tape'].map((type) => ['delay', { delayType: type }]),
  ...Object.keys(GLOBAL_INSERT_TYPE_IDS).map((type) => ['insert', { insertType: type, limiterOn: 1 }]),
] as [string, ParamMap][])('kit: the %s %o stays below full scale and dies away', (part, type) => {
  const faults: string[] = [];
  // Picks the keys that belong to the part under test by the beginning of their names.
  const own = { reverb: /^reverb/, delay: /^delay/, insert: /^(eq|comp|dyneq|mb|master|bass|limiter)/ }[part]!;
  const sent = part === 'insert' ? 'dry' : (part as 'reverb' | 'delay');
  // Choices and switches have no meaningful low and high end, so they are left out when the ranges
  // are tried and keep their default unless a test sets them.
  const isFree = (key: string) =>
    Object.hasOwn(ENUM_PARAM_TABLES, key) || /(SidechainPad|AutoMakeup|On|Sync)$/.test(key);
  const keys = KIT_FX_KEYS.filter((key) => own.test(key) && !isFree(key));
  // Sets each of the part's keys to the low (0) or high (1) end of its range.
  const allAt = (end: number) => Object.fromEntries(keys.map((key) => [key, FX_RANGES[FX[key]][end]]));
  const mild = { insertType: 'none', reverbDecay: 0.5, eq1Gain: 6, dyneqB1Range: 12 };
  for (const rate of [44100, 192000]) {
    for (const end of [0, 1]) {
      // Later spreads win: the ends override the mild values, and the type under test overrides
      // both.
      const { highest } = ordeal(rate, 0, 0.1, 0.2, kit(rate, { ...mild, ...allAt(end), ...type }, sent).render);
      if (!(highest <= 1)) faults.push(`${rate} Hz, all ${end}: reaches ${highest}`);
    }
  }
  for (const key of keys) {
    for (const end of [0, 1]) {
      // At the slow rate one key at a time goes to an end while the others stay mild, with a new
      // chain for each so that idleness is judged on that setting alone.
      const { chain, render } = kit(8000, { ...mild, ...type, [key]: FX_RANGES[FX[key]][end] }, sent);
      const { highest } = ordeal(8000, 0, 0.1, 5, render);
      const setting = `${key} ${FX_RANGES[FX[key]][end]}`;
      if (!(highest <= 1)) faults.push(`${setting}: reaches ${highest}`);
      // These three at their high end may outlast the 5 s of silence, so they are excused from
      // resting, though not from the bound on the peak.
      const endless = end === 1 && /^(reverbDecay|delayFeedback|delayTime)$/.test(key);
      if (!endless && !chain.isIdle()) faults.push(`${setting}: never rests`);
    }
  }
  expect(faults).toEqual([]);
});

test.each([
  ['reverb', { reverbDecay: 60 }],
  ['reverb', { reverbDecay: 60, reverbType: 'reverse' }],
  ['delay', { delayFeedback: 1, delayType: 'tape', delayWow: 1, delayTime: 0.25 }],
] as const)('what the %s holds for ever keeps its level until it is cut, then ends in 5 ms', (part, stored) => {
  const rate = 8000;
  const { chain, render } = kit(rate, { insertType: 'none', ...stored }, part);
  // Power over a stretch of silent input, per second and in dB, so that stretches of different
  // length compare. Only differences matter, as the zero point is arbitrary; total silence gives
  // minus infinity, which passes the check for less than -100.
  const level = (seconds: number) => {
    let power = 0;
    ordeal(rate, 0, 0, seconds, (left, right) => {
      render(left, right);
      for (let i = 0; i < 64; i++) power += left[i] * left[i] + right[i] * right[i];
    });
    return 10 * Math.log10(power / seconds);
  };
  // A short burst, then 6 s in which the sound spreads and settles before its level is first
  // taken.
  ordeal(rate, 0, 0.05, 6, render);
  const early = level(8);
  level(100);
  expect(Math.abs(level(8) - early)).toBeLessThan(0.5);
  // The next call renders one block, 8 ms at this rate, which leaves room for the fade of 5 ms.
  // What follows must then be quiet.
  chain.cutTails();
  level(64 / rate);
  expect(level(1)).toBeLessThan(-100);
  expect(chain.isIdle()).toBe(true);
});

test('a repeat that lies minutes away is waited for, whatever was played before', () => {
  const rate = 8000;
  const whole = SYNC_DIVISIONS.findIndex(({ beats }) => beats === 64);
  const { chain, render } = kit(
    rate,
    { insertType: 'none', delayTimeSync: 1, delayTimeSyncDiv: whole, delayFeedback: 0.5 },
    'delay',
  );
  // At 960 beats a minute 64 beats last 4 s, so 20 s of noise go round the line several times. The
  // cut must leave none of it to surface later.
  chain.setTempo(960);
  ordeal(rate, 0, 20, 0, render);
  chain.cutTails();
  ordeal(rate, 0, 0, 1, render);
  // Now the 64 beats last 64 * 60 / 38.4 = 100 s. The burst and its pause take 1.1 s and the next
  // wait 98 s, so nothing may sound yet and the chain must not call itself idle. The last 2 s
  // contain the repeat.
  chain.setTempo(38.4);
  ordeal(rate, 0, 0.1, 1, render);
  expect(ordeal(rate, 0, 0, 98, render).highest).toBe(0);
  expect(chain.isIdle()).toBe(false);
  expect(ordeal(rate, 0, 0, 2, render).highest).toBeGreaterThan(0.2);
});

const QUARTER = SYNC_DIVISIONS.findIndex(({ beats }) => beats === 1);

describe.each([
  ['kit', 0],
  ['track', 0],
  ['track whose right side takes twice the time', 1],
])('the delay of a %s, in step', (place, mode) => {
  const rate = 8000;
  // Each call makes a fresh delay, and the function it returns goes on with that one, so a test
  // can string tempos together.
  const played = () => {
    const stored = { insertType: 'none', delayTimeSync: 1, delayTimeSyncDiv: QUARTER, delayFeedback: 0 };
    const { chain, render } = kit(rate, stored, 'delay');
    const fx = new PadFx(rate);
    fx.setType(EFFECT_TYPE_IDS.delay);
    return (bpm: number, fed: number, tail: number, hz = 0) => {
      chain.setTempo(bpm);
      return ordeal(rate, hz, fed, tail, (left, right) => {
        if (place === 'kit') return render(left, right);
        // The fourth value, p1, carries the mode that doubles the right side's time. Dividing the
        // tempo by 60 and the rate gives beats per frame: 120 at 8000 Hz makes 1/4000.
        fx.set(Float64Array.of(0, 1, 1, mode, 0, 0, 0, 0), 0, 0, true, { beatsPerFrame: bpm / 60 / rate });
        fx.render(left, right, 0, 64);
      });
    };
  };

  test('does not bring back with a slower tempo what it has repeated', () => {
    const heard = played();
    // In the second round it has reached so far back before.
    for (let round = 0; round < 2; round++) {
      // A beat at 120 lasts 0.5 s, so the burst is repeated within this 0.8 s. At 60 a beat is 1
      // s, and simply reading further back would play the burst again at 1.0 s, inside the 0.4 s
      // heard next.
      expect(heard(120, 0.1, 0.7).highest).toBeGreaterThan(0.1);
      expect(heard(60, 0, 0.4).highest).toBeLessThan(1e-3);
    }
  });

  test.each([75, 135, 140])('repeats once what is due as the tempo falls from 150 to %i', (bpm) => {
    const heard = played();
    // The 50 blocks of a beat.
    heard(150, 0.004, 0.39);
    // The repeat falls due just as the tempo changes, and these two blocks catch it. The 0.41 s
    // after them reach past 0.8 s, where a beat at 75 would bring it a second time; at 135 and 140
    // that would come at about 0.44 and 0.43 s.
    const once = heard(bpm, 0, 0.016).highest;
    expect(once).toBeGreaterThan(0.1);
    expect(heard(bpm, 0, 0.41).highest).toBeLessThan(0.4 * once);
  });

  test('waits with its time until the wavering tempo of a master holds', () => {
    const heard = played();
    // At 8000 Hz a beat is about 3997 frames at 120.1 and 4005 at 119.85, some 8 frames apart, and
    // a period of 500 Hz is 16 frames.
    heard(120.1, 3, 0, 500);
    // Half a period lies between the two times: on its way from one to the other the tone dips.
    const dip = (count: number, tempo: (n: number) => number) => {
      // Each call lasts three blocks, or twelve whole periods, so the tone runs on without a break
      // although its phase restarts. The ratio of the lowest to the highest peak is 1 for an even
      // tone.
      const levels = Array.from({ length: count }, (_, n) => heard(tempo(n), 0.024, 0, 500).last);
      return Math.min(...levels) / Math.max(...levels);
    };
    // The tempo flips every six calls, about 0.14 s, and the delay must not follow. In the next
    // line it holds for 1.2 s, and the dip shows that the delay has moved.
    expect(dip(100, (n) => (n % 12 < 6 ? 119.85 : 120.1))).toBeGreaterThan(0.95);
    expect(dip(50, () => 119.85)).toBeLessThan(0.8);
  });
});

test('the delay says each hit once, in time and at its level, however tempo and time change', () => {
  const rate = 8000;
  const frames = 12 * rate;
  const fade = 0.05 * rate;
  // A hit of 20 ms that swells from 0 and returns to it, so that it has no hard edges of its own.
  const hit = Float64Array.from({ length: 160 }, (_, n) => Math.sin((Math.PI * n) / 160) ** 2 * Math.sin(n / 2));
  const faults: string[] = [];
  for (let seed = 1; seed <= 100; seed++) {
    const random = new Random(seed);
    const between = (low: number, high: number) => low + (high - low) * random.next();
    const rows = new Map<number, { bpm: number; division: number }>();
    /** When each frame is repeated. What a fade touches is not asked. */
    const due = new Int32Array(frames).fill(-1);
    // The first input frame that has not been repeated yet. `begun` is the input frame at which
    // the present delay time takes over, and `length` is that time in frames.
    let said = 0;
    // A beat of the tempo that it begins with.
    let length = 0.5 * rate;
    for (let at = 0, next = 0, begun = 0; at < frames; at++) {
      // True while the new time is still fading in. No further change is made until that is over.
      const comesIn = at - length >= begun && at - length < begun + fade;
      if (at % 64 === 0 && at >= next && !comesIn) {
        const row = { bpm: between(60, 180), division: Math.floor(between(QUARTER - 6, QUARTER + 1)) };
        const time = Math.floor((SYNC_DIVISIONS[row.division].beats * 60 * rate) / row.bpm + 0.5);
        // It follows less than this only once the tempo holds.
        if (Math.abs(time - length) > 0.01 * length) {
          rows.set(at, row);
          length = time;
          // A shorter time jumps over input, a longer one waits for where the old one stopped. At
          // frame 8000, going from 4000 to 2000 with 4000 frames said, `begun` is 6000 and frames
          // 4000 to 5999 are never repeated. With the fade of 400, the next certain frame is 6400,
          // due at 8400.
          begun = Math.max(said, at - length);
          // Marks as unknown what the fade-out may touch, with a hit's length before it, what is
          // jumped over, and what the fade-in covers.
          due.fill(-1, Math.max(0, said - hit.length - fade), begun + fade);
          said = begun + fade;
          next = at + between(0.1, 3) * rate;
        }
      }
      if (at - length >= said) due[said++] = at;
    }
    const input = new Float32Array(frames);
    const wanted = new Float32Array(frames);
    for (let n = 0; n < 8; n++) {
      const at = Math.floor(between(0, frames - hit.length));
      const level = between(0.05, 0.2);
      // A hit counts only if the moment of repeat is known for each of its frames; this also drops
      // those whose repeat would lie beyond the end.
      if (due.subarray(at, at + hit.length).includes(-1)) continue;
      for (let i = 0; i < hit.length; i++) {
        input[at + i] += level * hit[i];
        wanted[due[at + i]] += level * hit[i];
      }
    }
    // The limiter is off because its lookahead would make everything late against `wanted`.
    const stored = { insertType: 'none', limiterOn: 0, delayTimeSync: 1, delayFeedback: 0, delayWidth: 0, delayMix: 1 };
    const { chain, render } = kit(rate, stored, 'delay');
    let worst = 0;
    let where = 0;
    for (let at = 0; at < frames; at += 64) {
      // The change is made before the block that starts at its frame is rendered, just as the
      // prediction above assumes.
      const row = rows.get(at);
      if (row) {
        chain.setTempo(row.bpm);
        chain.set(fxOf({ ...stored, delayTimeSyncDiv: row.division }));
      }
      const block = input.slice(at, at + 64);
      render(block, block.slice());
      for (let i = 0; i < 64; i++) {
        const off = Math.abs(block[i] - wanted[at + i]);
        if (off > worst) [worst, where] = [off, at + i];
      }
    }
    if (worst > 0.01) faults.push(`${seed}: ${worst.toFixed(3)} off after ${(where / rate).toFixed(3)} s`);
  }
  expect(faults).toEqual([]);
});

test('a tape whose time is turned down in a pause slides on to what it has yet to repeat', () => {
  const rate = 8000;
  const stored = { insertType: 'none', delayType: 'tape', delayFeedback: 0, delayTime: 1 };
  const { chain, render } = kit(rate, stored, 'delay');
  ordeal(rate, 0, 0.05, 0.1, render);
  for (let time = 0.9; time > 0.15; time -= 0.1) {
    // Eight steps lead from 0.9 down to 0.2, each followed by two blocks of silence, so the whole
    // turn takes about 0.13 s. The burst must still be heard afterwards instead of being jumped
    // over.
    chain.set(fxOf({ ...stored, delayTime: time }));
    ordeal(rate, 0, 0, 0.01, render);
  }
  expect(ordeal(rate, 0, 0, 1, render).highest).toBeGreaterThan(0.1);
});

test('a held tone does not click in the delay, however quickly the tempo falls twice', () => {
  const rate = 8000;
  const clicks: string[] = [];
  for (const by of [0.6, 0.7, 0.8, 0.9]) {
    for (const pause of [0.1, 0.2, 0.3, 0.5]) {
      const stored = { insertType: 'none', delayTimeSync: 1, delayTimeSyncDiv: QUARTER, delayFeedback: 0 };
      const { chain, render } = kit(rate, stored, 'delay');
      const heard: number[] = [];
      for (const [bpm, seconds] of [
        [150, 2],
        [150 * by, pause],
        [150 * by * by, 2],
      ]) {
        chain.setTempo(bpm);
        for (const end = heard.length + seconds * rate; heard.length < end; ) {
          // Counting from the frames already heard keeps the phase unbroken from block to block,
          // so a step in the output cannot stem from the input.
          const tone = (_: unknown, n: number) => Math.sin((2 * Math.PI * 40 * (heard.length + n)) / rate);
          const block = Float32Array.from({ length: 64 }, tone);
          render(block, block.slice());
          heard.push(...block);
        }
      }
      // Behind the first repeat's own beginning.
      const steepest = Math.max(...heard.slice(rate).map((x, n) => Math.abs(x - heard[rate + n - 1])));
      // A sine of 40 Hz at full scale moves by at most 2 * pi * 40 / 8000, about 0.031, in a
      // frame. The limit is roughly three times that.
      if (steepest > 0.1) clicks.push(`${by} ${pause}: ${steepest}`);
    }
  }
  expect(clicks).toEqual([]);
});

test('a phaser whose Stages is thrown about under a tone does not click', () => {
  const rate = 48000;
  const steepest = (stagesAt: (block: number) => number) => {
    const fx = new PadFx(rate);
    fx.prepare(EFFECT_TYPE_IDS.phaser);
    fx.setType(EFFECT_TYPE_IDS.phaser);
    const [left, right]: Block = [new Float32Array(64), new Float32Array(64)];
    let last = 0;
    let most = 0;
    for (let block = 0; block < 600; block++) {
      for (let i = 0; i < 64; i++) left[i] = right[i] = Math.sin((2 * Math.PI * 220 * (block * 64 + i)) / rate);
      // The last value, p5, sets the stages.
      const knobs = Float64Array.of(0, 1, 0.5, 0, 0.5, 0.5, 0.5, stagesAt(block));
      fx.set(knobs, 0, REVERB_TYPE_IDS.hall, false, { beatsPerFrame: 2 / rate });
      fx.render(left, right, 0, 64);
      for (const x of left) {
        // The first blocks are the effect's start and are not judged, but `last` follows them so
        // that the first judged step is a true one.
        if (block > 100) most = Math.max(most, Math.abs(x - last));
        last = x;
      }
    }
    return most;
  };
  const still = Math.max(...[0, 0.5, 1].map((stages) => steepest(() => stages)));
  // Three places within 4 ms, again and again.
  expect(steepest((block) => [0, 1, 0.4][block % 40] ?? 0.4)).toBeLessThan(3 * still);
});

test.each<[string, 'reverb' | 'delay', ParamMap, number, number]>([
  ['the repeat of a tape', 'delay', { delayType: 'tape', delayTimeSync: 1, delayTimeSyncDiv: QUARTER }, 999, 1002],
  ['a plate', 'reverb', { reverbType: 'plate', reverbPre: 0 }, 0, 5],
  ['a gated one', 'reverb', { reverbType: 'gated', reverbPre: 0 }, 0, 5],
])('after a rest %s comes in time', (_, part, stored, earliest, latest) => {
  const { chain, render } = kit(48000, { insertType: 'none', ...stored }, part);
  chain.setTempo(60);
  // A second of silence lets the chain come to rest before the click is sent.
  ordeal(48000, 0, 0, 1, render);
  const heard: number[] = [];
  for (let n = 0; n < 800; n++) {
    const block = new Float32Array(64).fill(n === 0 ? 0.5 : 0);
    render(block, block.slice());
    heard.push(...block);
  }
  // 48 frames make a millisecond, and a beat at tempo 60 is 1000 of them. If nothing is heard,
  // `findIndex` gives -1 and the result is below 0, so the lower bound of 0 fails as well.
  const milliseconds = heard.findIndex((x) => Math.abs(x) > 0.005) / 48;
  expect(milliseconds).toBeGreaterThanOrEqual(earliest);
  expect(milliseconds).toBeLessThan(latest);
});

test('an open gate stands still: a tone comes through a gated reverb as even as through a plate', () => {
  const unrest = (reverbType: string) => {
    const { render } = kit(48000, { insertType: 'none', reverbType, reverbMod: 0 }, 'reverb');
    const peaks: number[] = [];
    for (let n = 0; n < 1500; n++) {
      // One cycle in each block.
      const block = Float32Array.from({ length: 64 }, (_, i) => 0.5 * Math.sin((2 * Math.PI * i) / 64));
      render(block, block.slice());
      // Each block holds the same cycle, so its peak is the momentary level. The first 1400
      // blocks, nearly 1.9 s, are left for the reverb to build up.
      if (n > 1400) peaks.push(Math.max(...block));
    }
    return Math.max(...peaks) / Math.min(...peaks);
  };
  expect(unrest('plate')).toBeLessThan(1.05);
  expect(unrest('gated')).toBeLessThan(1.05);
});

test('what lifts soft notes lifts them behind a rest, too, and is gone when a loud one comes', () => {
  const peaksOf = (db: readonly number[]) => {
    // One compressor plays all the levels in turn, so each begins with the state the one before
    // has left.
    const press = new Compressor(48000);
    press.setUpward(4);
    press.set(Float64Array.of(-24, 1, 0, 0.01, 0.15, 1), 0);
    return db.map((level) => {
      let peak = 0;
      for (let n = 0; n < 150; n++) {
        // 50 ms of it in each 200.
        const size = n < 38 ? 10 ** (level / 20) : 0;
        const block = Float32Array.from({ length: 64 }, (_, i) => size * Math.sin((2 * Math.PI * i) / 64));
        press.render(block, block.slice(), 0, 64);
        // The first 16 blocks, about 21 ms, are skipped to give the gain time to move. The silent
        // blocks add nothing to the peak.
        if (n > 15) peak = Math.max(peak, ...block);
      }
      return 20 * Math.log10(peak);
    });
  };
  // The first two rounds only bring it into its stride. The third must come out at least 6 dB
  // above its -40, and the loud one at most 2 dB above its -10.
  const [, , soft, loud] = peaksOf([-40, -40, -40, -10]);
  expect(soft).toBeGreaterThan(-34);
  expect(loud).toBeLessThan(-8);
});

test('nothing passes the ceiling of the limiter, and what stays below is only late', () => {
  const { chain, render } = kit(
    48000,
    { insertType: 'none', limiterOn: 1, limiterCeiling: -2, limiterInGain: 4 },
    'dry',
  );
  // The ceiling of -2 dB is a peak of about 0.794, while the noise going in is already far above
  // it and is raised further.
  expect(ordeal(48000, 0, 1, 0, render).highest).toBeLessThanOrEqual(10 ** (-2 / 20) + 1e-6);
  const quiet = kit(48000, { insertType: 'none', limiterOn: 1 }, 'dry');
  const left = Float32Array.from({ length: 64 }, (_, i) => Math.sin(i) / 2);
  // Rendering overwrites `left`, so the original is kept for the comparison. The 256 frames
  // rendered contain the 96 of delay and the 64 of sound behind them.
  const before = left.slice();
  const heard: number[] = [];
  for (let n = 0; n < 4; n++) {
    const block = n === 0 ? left : new Float32Array(64);
    quiet.render(block, block.slice());
    heard.push(...block);
  }
  expect(chain.latency()).toBe(96);
  for (let i = 0; i < 64; i++) expect(heard[96 + i]).toBeCloseTo(before[i], 6);
});

test('a track that ducks the others is not pressed itself', () => {
  const chain = new KitChain(48000);
  chain.set(fxOf({ compThreshold: -40, compRatio: 20, compKnee: 0 }));
  const fx = fxOf({ compThreshold: -40, compRatio: 20, compKnee: 0 });
  fx[KIT_FX_KEYS.indexOf('compSidechainPad')] = 7;
  chain.set(fx);
  const rest = { left: new Float32Array(64).fill(0.01), right: new Float32Array(64).fill(0.01), fed: true };
  const kick = { left: new Float32Array(64), right: new Float32Array(64), fed: true };
  const [left, right]: Block = [new Float32Array(64), new Float32Array(64)];
  for (let n = 0; n < 400; n++) {
    // The ducking track alternates between 0.5 and -0.5 while the rest is constant, so two
    // neighbouring frames tell them apart: half their sum is the rest, half their difference the
    // ducking track.
    for (let i = 0; i < 64; i++) kick.left[i] = kick.right[i] = i % 2 === 0 ? 0.5 : -0.5;
    chain.render(rest, silence, silence, kick, silence, left, right);
  }
  const others = (left[10] + left[11]) / 2;
  expect((left[10] - left[11]) / 2).toBeCloseTo(0.5, 2);
  // The rest goes in at 0.01, so it has to be pressed by more than 20 dB.
  expect(others).toBeLessThan(0.001);
});

test.each<[string, number, ParamMap]>([
  ['dyneqB1Range', 18, { insertType: 'dyneq', dyneqB1Freq: 50, dyneqB1Thresh: -50 }],
  ['eq3Gain', 12, { insertType: 'none' }],
])('%s reaches and leaves 0 under a tone without a step', (key, most, stored) => {
  const { chain, render } = kit(48000, stored, 'dry');
  let last = 0;
  let phase = 0;
  /** The largest step between two frames of the next seconds. */
  const steepest = (value: number, seconds: number) => {
    chain.set(fxOf({ ...stored, [key]: value }));
    let step = 0;
    ordeal(48000, 0, 0, seconds, (left, right) => {
      // Replaces the silence from `ordeal` with a tone whose phase lives outside, so that it runs
      // on unbroken through all the calls. On the crest of a cosine the tone itself hardly moves,
      // and a jump in gain stands out most.
      for (let i = 0; i < 64; i++) left[i] = right[i] = 0.2 * Math.cos((2 * Math.PI * 50 * i) / 48000 + phase);
      phase += (2 * Math.PI * 50 * 64) / 48000;
      render(left, right);
      for (const x of left) {
        step = Math.max(step, Math.abs(x - last));
        last = x;
      }
    });
    return step;
  };
  steepest(0, 0.5);
  // The largest step of the untouched tone, measured after half a second of settling; the changes
  // are held against it.
  const flat = steepest(0, 0.1);
  // Whole periods, so that each change falls on a crest.
  for (const value of [most, 0, most, 0]) expect(steepest(value, 2), `to ${value}`).toBeLessThan(1.2 * flat);
});
