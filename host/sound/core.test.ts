/*
 * Plays short pieces through the sound core and judges the rendered frames, by exact bytes where
 * two sounds must be the same and by peak, slope, spectrum or voice count elsewhere. Most cases
 * build a Table from track descriptions, queue notes at absolute frames, render, and may stage an
 * edited kit or turn a knob before rendering on. Rendering moves the core's clock forward, so a
 * note's frame has to fit what has been rendered before it. Many expectations come in pairs: one
 * shows that something has no effect, the other that it would have been heard. Unless another rate
 * is given, the frame numbers count at 48000 a second.
 */
import { describe, expect, test } from 'vitest';
import {
  ENUM_PARAM_TABLES,
  OSC_TYPE_IDS,
  PAD_PARAM_DEFAULTS,
  type ParamMap,
  type ParamName,
  type VoiceOverride,
} from '../../vocabulary/index';
import { SoundCore } from './core';
import { KIT_FX_KEYS } from './effects/kit_fx';
import { EVENT, NOTE_FLAG } from './events';
import { env, heard, lane, lfo, loudest, projectOf, spectrum, steepest, Table } from './fixture';
import { compileKit } from './program';
import { makeSound, makeWavetable, tableBytes } from './samples';
import { SLOT_MAX, SLOT_MIN, SLOT_NAMES } from './slots';

/**
 * Follows the key and has a short release of 0.05 s, 2400 frames, so a note is soon gone after its
 * end.
 */
const SYNTH: ParamMap = {
  padType: 'poly',
  osc1Type: 'saw',
  osc1FixedPitch: false,
  voiceSustain: 0.7,
  voiceRelease: 0.05,
};
/**
 * A steady wave: full sustain, no filter and a soft attack. Its own steepest step is therefore a
 * fair measure for clicks, once the attack of 2400 frames is over.
 */
const SINE: ParamMap = { ...SYNTH, osc1Type: 'sine', voiceSustain: 1, voiceAttack: 0.05, filterType: 'disable' };

/**
 * What is in `more` is spread last, so a `voice` given there replaces the params of the first
 * argument altogether instead of adding to them.
 */
const override = (params: ParamMap, more: Partial<VoiceOverride> = {}): VoiceOverride => ({
  enabled: true,
  voice: { params },
  ...more,
});

// Two descriptions that mean the same must give the same bytes, not merely a similar sound.
describe('the same sound', () => {
  // The defaults of the first track lie over the common ones, in that order, as an empty
  // description has to resolve to them.
  const written: ParamMap = { ...PAD_PARAM_DEFAULTS.base, ...PAD_PARAM_DEFAULTS.byIndex[0] };
  // All pairs are rendered while the tests are being collected, so an exception in one of them
  // fails the whole file's collection and not a single case.
  const both: readonly [what: string, one: Float32Array, other: Float32Array][] = [
    ['sparse and written out', heard({}), heard(written)],
    ['a filter at Mix 0 and none', heard({ ...SYNTH, filterMix: 0 }), heard({ ...SYNTH, filterType: 'disable' })],
    [
      'a sync from noise and none',
      heard({ ...SYNTH, osc2Type: 'noise', osc2Mod: 'sync1' }),
      heard({ ...SYNTH, osc2Type: 'noise' }),
    ],
    [
      'ring at depth 3 and at 1',
      heard({ ...SYNTH, osc2Type: 'sine', osc2Mod: 'ring1', osc2ModDepth: 3 }),
      heard({ ...SYNTH, osc2Type: 'sine', osc2Mod: 'ring1', osc2ModDepth: 1 }),
    ],
    [
      'a loop of one frame and none',
      heard({ ...SYNTH, osc1Type: 'pcm', osc1Sample: 'tone', osc1Loop: 'loop', osc1LoopLen: 0.0001 }),
      heard({ ...SYNTH, osc1Type: 'pcm', osc1Sample: 'tone' }),
    ],
    [
      'a region crossed and straight',
      heard({ ...SYNTH, osc1Type: 'pcm', osc1Sample: 'tone', osc1Start: 0.6, osc1End: 0.2 }),
      heard({ ...SYNTH, osc1Type: 'pcm', osc1Sample: 'tone', osc1Start: 0.2, osc1End: 0.6 }),
    ],
  ];
  // The bytes compared are those of the whole underlying buffers. A subarray would bring along the
  // frames outside its view, so both sides must own their buffers.
  test.each(both)('%s', (_what, one, other) => {
    // Two silent renders would be equal as well, so the sound has to be there first.
    expect(loudest(one)).toBeGreaterThan(0.02);
    expect(Buffer.from(one.buffer).equals(Buffer.from(other.buffer))).toBe(true);
  });

  // Both runs render the same 24000 frames before the note on track 2, so that the clock agrees
  // and only the past of the voice differs. The driven note ends at 4800 and its release about
  // 2400 later, which leaves its voice free long before.
  test('a note sounds the same whatever its voice has played before', () => {
    const driven = (effectParam1: number): ParamMap => ({ ...SYNTH, effectType: 'overdrive', effectParam1 });
    const [again, fresh] = [true, false].map((played) => {
      const table = new Table([{ params: driven(1) }, { params: driven(0) }]);
      if (played) table.note(1, 0, 57, 4800);
      table.render(24000);
      return table.note(2, 24000, 57).render(4800);
    });
    expect(Buffer.from(again.buffer).equals(Buffer.from(fresh.buffer))).toBe(true);
  });

  // Only frames 9600 to 14400 count, when the hit is well into its decay of 0.4 s. What
  // effectParam2 lifts there is the tail, not the attack.
  test('Transient in the Shaper hears the drum as its envelope leaves it', () => {
    const tail = (effectParam2: number) => {
      const kick: ParamMap = { padType: 'drum', voiceDecay: 0.4, effectType: 'transient', effectMix: 1, effectParam2 };
      return loudest(new Table([{ params: kick }]).note(1, 0, 60).render(14400), 9600);
    };
    expect(tail(1)).toBeGreaterThan(3 * tail(0));
  });

  // The table runs at 44100, so nothing has to be resampled at key 60. Frame 5000 lies behind the
  // attack of 0.05 s, 2205 frames. The fade is at 1 - 5000 / 20000 = 0.75 there, which makes the
  // expected value 0.48 * cos(250), about 0.116.
  test('a sample at its root and rate comes out as it was stored', () => {
    const table = new Table(
      [{ params: { ...SINE, osc1Type: 'pcm', osc1Sample: 'tone', osc1Gain: 1, gain: 1 } }],
      44100,
    );
    const sound = table.note(1, 0, 60).render(9000);
    const at = 5000;
    expect(sound[at]).toBeCloseTo(0.8 * 0.8 * Math.cos(at * 0.05) * (1 - at / 20000), 5);
  });
});

describe('lanes and previews', () => {
  // The place of a lane runs from 0 to 1 and is not the value itself: for the filter 0.25 gives 20
  // * 1000 ** 0.25 = 112.468. A lane without points must hand the knob back to the stored value.
  test.each([
    ['filterFreq', 0.25, 112.468],
    ['gain', 0.5, 1],
  ] as const)('a lane on %s at %s plays %s and leaves no trace', (target, place, value) => {
    const table = new Table([{ params: SYNTH }]).note(1, 0, 57);
    const stored = table.value(target);
    table.lanes([lane(target, [{ t: 0, v: place, b: 0 }])]).render(4800);
    expect(table.value(target)).toBeCloseTo(value, 2);
    table.lanes([lane(target, [])]).render(4800);
    expect(table.value(target)).toBeCloseTo(stored, 6);
  });

  // The order matters: first the lane holds against a turned knob, then the touch event lets the
  // 3000 through that was turned before it.
  test('a touched knob wins over its lane, a preview ends with the edit that carries it', () => {
    const table = new Table([{ params: SYNTH }]).note(1, 0, 57);
    table.lanes([lane('filterFreq', [{ t: 0, v: 0.25, b: 0 }])]).turn('filterFreq', 3000);
    table.render(4800);
    expect(table.value('filterFreq')).toBeCloseTo(112.468, 2);
    table.core.post(table.core.frame, EVENT.touch, 1, 21, 1);
    table.render(4800);
    expect(table.value('filterFreq')).toBeCloseTo(3000, 6);
    // An edit that trails the hand leaves the knob where it is, until the hand rests.
    table.lanes([], false).turn('filterFreq', 4000).render(4800);
    table.stage([{ params: { ...SYNTH, filterFreq: 500 } }]).render(4800);
    expect(table.value('filterFreq')).toBeCloseTo(4000, 6);
    // The edit to 500 must not be heard 4800 frames after it was staged, but must be after 19200.
    // The preview thus ends somewhere between 0.1 and 0.4 s behind the edit.
    table.render(14400);
    expect(table.value('filterFreq')).toBeCloseTo(500, 6);
  });

  // Each knob jumps between its two ends every 500 frames, thirty times, under two held notes. The
  // limit is relative to the same sound left alone. Fold and feedback steepen a wave by
  // themselves, so their ranges have to stay small for the limit to tell of steps.
  test('no knob that is turned fast steps louder than the sound itself', () => {
    const turns: readonly [ParamName, number, number][] = [
      ['filterFreq', 200, 12000],
      ['filterQ', 0.5, 8],
      ['gain', 0.2, 0.8],
      ['pan', 0.9, -0.5],
      ['osc1Gain', 0, 1],
      ['voiceSustain', 0, 1],
      ['osc1Fine', -20, 20],
      ['osc1Fold', 0, 0.05],
      ['osc1Feedback', 0, 0.1],
      ['osc1Pd', 0, 0.1],
    ];
    for (const [name, from, to] of turns) {
      const table = new Table([{ params: { ...SINE, filterType: 'lowpass', gain: 0.8 } }])
        .note(1, 0, 40)
        .note(1, 0, 47);
      table.render(24000);
      // The first 24000 frames are rendered and dropped, so that the attack does not count in the
      // measure.
      const still = steepest(table.render(24000));
      for (let k = 0; k < 30; k++) table.turn(name, k % 2 ? from : to, table.core.frame + k * 500);
      const turned = table.render(20000);
      expect(steepest(turned), name).toBeLessThan(still * 1.6 + 0.001);
    }
  });
});

describe("a step's own sound", () => {
  // The note lasts from frame 100 to 12100 and the render goes on to 19200, so the release is
  // compared too. `more` holds the track's modulators, `step` what the step has of its own.
  const play = (params: ParamMap, step: VoiceOverride | null, more = {}) =>
    new Table([{ ...more, params }]).note(1, 100, 57, 12000, 0, step).render(19200);
  const same = (one: Float32Array, other: Float32Array) => Buffer.from(one.buffer).equals(Buffer.from(other.buffer));

  // The override holds a noise and a nearly closed filter, either of which would be plain to hear
  // if `enabled` were ignored.
  test('switched off it changes nothing', () => {
    const off = override({ osc1Type: 'noise', filterFreq: 100 }, { enabled: false });
    expect(same(play(SYNTH, off), play(SYNTH, null))).toBe(true);
  });

  // The step names another effect type but no knobs, so the track's 0.8 and 0.5 must go on to it.
  // The third run sets one knob to 0.25 and has to differ, which shows that this knob is heard at
  // all.
  test("a type alone plays the track's knobs", () => {
    const track: ParamMap = { ...SYNTH, effectType: 'overdrive', effectParam1: 0.8, effectParam2: 0.5 };
    const only = play(track, override({ effectType: 'distortion' }));
    const full = play({ ...track, effectType: 'distortion' }, null);
    const row = play(track, override({ effectType: 'distortion', effectParam1: 0.25 }));
    expect(same(only, full)).toBe(true);
    expect(same(only, row)).toBe(false);
  });

  test('a loaded program brings its sample', () => {
    const step = override({ osc1Type: 'pcm', osc1Sample: 'tone' });
    expect(same(play(SYNTH, step), play({ ...SYNTH, osc1Type: 'pcm', osc1Sample: 'tone' }, null))).toBe(true);
  });

  // The LFO drives only the depth of the envelope, so without the envelope it has nothing to move.
  // The result is held against a track without modulators; the last line makes sure that the two
  // are heard when nothing is suppressed.
  test('a suppressed envelope takes the LFO on its depth along', () => {
    const mods = { envs: [env(1, 'filterFreq')], lfos: [lfo(2, 'env:1:depth')] };
    const freed = override({}, { suppressEnvTargets: ['filterFreq'] });
    const dull: ParamMap = { ...SYNTH, filterFreq: 300 };
    const plain = play(dull, null);
    const apart = (other: Float32Array) => loudest(plain.map((x, n) => x - other[n]));
    expect(apart(play(dull, freed, mods))).toBeLessThan(1e-3);
    expect(apart(play(dull, null, mods))).toBeGreaterThan(0.05);
  });

  // In the first case the only LFO is suppressed and none is left. In the second LFO 3 moves the
  // depth of LFO 2, so suppressing that target takes away LFO 3 alone, and LFO 2 must still drive
  // the envelope. `left` is the track that should sound the same.
  test.each(['retrigger', 'continuous'])('a %s LFO that is suppressed leaves what it drives as it is', (type) => {
    const envs = [env(1, 'filterFreq', { depth: 0.1 })];
    const first = lfo(2, 'env:1:depth', { type, depth: 0.5 });
    const chain = [first, lfo(3, 'lfo:2:depth', { type, depth: 1 })];
    for (const [lfos, left, freed] of [
      [[first], [], 'env:1:depth'],
      [chain, [first], 'lfo:2:depth'],
    ] as const) {
      const plain = play(SYNTH, null, { envs, lfos: left });
      expect(same(play(SYNTH, override({}, { suppressLfoTargets: [freed] }), { envs, lfos }), plain)).toBe(true);
      expect(same(play(SYNTH, null, { envs, lfos }), plain)).toBe(false);
    }
  });

  // The track's LFO and the step's have different ids, 1 and 2, but the same target. For the
  // filter the track's keeps its hold until the step suppresses it; for the Level, which belongs
  // to the strip, the step's counts at once.
  test("its own modulator drives in a voice what the track's has let go, and in its strip whatever it likes", () => {
    const shared = (target: string) => ({ lfos: [lfo(1, target, { depth: 0.1 })] });
    const own = (target: string) => ({ lfos: [lfo(2, target, { type: 'retrigger', depth: 0.5 })] });
    // Both runs have the same override but for the step's LFO, so a difference can come from
    // nothing else.
    const isHeard = (target: string, more: Partial<VoiceOverride>) => {
      const step = override({}, { ...more, channelLevel: true });
      const moved = { ...step, voice: { params: {}, ...own(target) } };
      return !same(play(SYNTH, moved, shared(target)), play(SYNTH, step, shared(target)));
    };
    expect(isHeard('filterFreq', {})).toBe(false);
    expect(isHeard('filterFreq', { suppressLfoTargets: ['filterFreq'] })).toBe(true);
    expect(isHeard('gain', {})).toBe(true);
  });

  // The key begins at 48000, when the first note is long over, and is still held as the second
  // begins at 72000. A compressor that had slept in between would let the second note start loud
  // and press it down later, and the ratio of its beginning to its later level would rise over
  // 1.5.
  test('the compressor of its own strip listens to its key from one of its notes to the next', () => {
    const pressed = { padCompEnable: 1, padCompThreshold: -40, padCompRatio: 20, padCompSidechain: 'pad2' };
    const own = override(pressed, { channelLevel: true });
    const table = new Table([{ params: SYNTH }, { params: SINE }]).note(1, 0, 57, 4800, 0, own);
    table.render(48000);
    table.note(2, 48000, 40).render(24000);
    // Solo keeps the key's own sound out of what is measured, while the compressor must still hear
    // it.
    table.core.solo([1], []);
    table.note(1, 72000, 57, 0, 0, own);
    const begins = loudest(table.render(4800));
    table.render(9600);
    expect(begins / loudest(table.render(4800))).toBeLessThan(1.5);
  });

  // Each row has the track's params and those that only the step sets. A step that carries them
  // must sound like a track that has them itself.
  test.each<[string, ParamMap, ParamMap]>([
    ['Voices', { padType: 'poly' }, { voiceMode: 2 }],
    ['Steal', { padType: 'poly', voiceMode: 2 }, { voiceStealMode: 'newest' }],
    ['Portamento and Porta time', { padType: 'poly' }, { portamento: true, portamentoTime: 0.3 }],
    ['Legato', { padType: 'mono', portamentoTime: 0.001, voiceAttack: 0.1 }, { legato: true }],
    ['Glide time', { padType: 'mono' }, { portamentoTime: 0.3 }],
  ])('it begins its notes by its own %s', (_, track, own) => {
    // Notes of 15000 frames begin every 6000, so up to three overlap. Without overlap neither the
    // number of voices nor stealing nor legato would make a difference.
    const line = (params: ParamMap, step: VoiceOverride | null) => {
      const table = new Table([{ params: { ...SYNTH, ...params } }]);
      for (const [n, key] of [45, 52, 49, 57].entries()) table.note(1, n * 6000, key, 15000, 0, step);
      return table.render(36000);
    };
    const wanted = line({ ...track, ...own }, null);
    const apart = (other: Float32Array) => loudest(wanted.map((x, n) => x - other[n]));
    expect(apart(line(track, override(own)))).toBeLessThan(1e-3);
    expect(apart(line(track, null))).toBeGreaterThan(0.05);
  });

  // The notes have length 0 and stay held. The track allows one voice and the steps three, so an
  // edit that applied the track's number to sounding voices would cut two of them.
  test('a chord with Voices of its own stays when its track is edited', () => {
    const params: ParamMap = { ...SYNTH, voiceMode: 1 };
    const table = new Table([{ params }]);
    for (const key of [57, 60, 64]) table.note(1, 0, key, 0, 0, override({ voiceMode: 3 }));
    table.render(4800);
    table.stage([{ params, name: 'Renamed' }]).render(9600);
    expect(table.core.voices.length).toBe(3);
  });

  // `own` builds a new object with each call, equal in content but not the same one. The notes
  // overlap from 6000 to 6500, and 64 frames into the second there must still be one voice; a
  // comparison by identity would have begun another.
  test('it is another one by what it holds, not by where that is written down', () => {
    const own = () => override({}, { voice: { params: { osc1Type: 'square' }, lfos: [lfo(1, 'pan')] } });
    const table = new Table([{ params: { ...SYNTH, padType: 'mono', legato: true } }]);
    table.note(1, 0, 45, 6500, 0, own()).note(1, 6000, 48, 6000, 0, own()).render(6064);
    expect(table.core.voices.length).toBe(1);
  });

  // Without `channelLevel` the step's gain is ignored, so the second render gives the track's own
  // Level to compare with.
  test('with a strip of its own it has its own Level, and its envelope there ends with the note', () => {
    const quiet = play(SYNTH, override({ gain: 0.08 }, { channelLevel: true }));
    const ignored = play(SYNTH, override({ gain: 0.08 }));
    expect(loudest(quiet) / loudest(ignored)).toBeCloseTo(0.1, 2);
    const swelling = [env(1, 'gain', { depth: 0.3, attack: 0.001, sustain: 1, release: 0.01 })];
    // The gain of 0 stands inside `voice` as well, since that object replaces the one made from
    // the first argument. The voice's release of 16 s would ring far beyond the note, but the
    // envelope on the Level falls within 0.01 s, 480 frames, of the end at 12100. From 14000 on
    // there must be plain silence.
    const swell = play(
      { ...SYNTH, voiceSustain: 1, voiceRelease: 16 },
      override({ gain: 0 }, { channelLevel: true, voice: { params: { gain: 0 }, envs: swelling } }),
    );
    expect(loudest(swell, 6000, 12000)).toBeGreaterThan(0.05);
    expect(loudest(swell, 14000)).toBe(0);
  });
});

describe('voices', () => {
  // The poly note has ended at 4000 but still rings in its release of 1 s, and the mono one is
  // held. Either way there is a voice to glide on in, and the edit staged between the notes must
  // not make the same override count as another sound.
  test.each(['poly', 'mono'])('a %s step glides on in its voice, though the track was edited meanwhile', (padType) => {
    const params: ParamMap = { ...SINE, padType, portamento: true, voiceRelease: 1 };
    const own = override({ osc1Type: 'saw' });
    const table = new Table([{ params }]).note(1, 0, 57, padType === 'poly' ? 4000 : 0, 0, own);
    table.render(4800);
    table.stage([{ params, name: 'Renamed' }]);
    table.note(1, 4800, 60, 0, 0, own).render(64);
    expect(table.core.voices.length).toBe(1);
    // A step with another sound has a voice of its own.
    table.note(1, 4864, 62, 0, 0, override({ osc1Type: 'square' })).render(64);
    expect(table.core.voices.length).toBe(2);
  });

  // Each row ends or takes over two steady notes in another way, after 48000 frames have been
  // rendered.
  test.each([
    ['stolen', { ...SINE, voiceMode: 2 }, (table: Table) => table.note(1, 48000, 48).note(1, 48500, 50)],
    ['let go', SINE, (table: Table) => table.core.post(48000, EVENT.noteOff, 1, 40)],
    [
      'let go with the shortest release',
      { ...SINE, voiceRelease: 0.001 },
      (table: Table) => table.core.post(48160, EVENT.noteOff, 1, 40),
    ],
    ['cut', SINE, (table: Table) => table.core.post(48000, EVENT.releaseAll, 0, 240)],
    [
      'taken over by a louder note',
      { ...SINE, padType: 'mono' },
      (table: Table) => table.note(1, 48000, 45, 0, 0, null, 1),
    ],
    [
      'taken over by a softer one',
      { ...SINE, padType: 'mono' },
      (table: Table) => table.note(1, 48000, 45, 0, 0, null, 0.1),
    ],
    ['panicked', { ...SINE, effect2Type: 'delay' }, (table: Table) => table.core.post(48000, EVENT.panic)],
  ] as const)('%s without a click', (_how, params, end) => {
    const table = new Table([{ params }]).note(1, 0, 40).note(1, 0, 45);
    // Measured from 24000 on, so the attack stays out. A wave that is cut off anywhere but near
    // zero would exceed 1.6 times its own steepest step.
    const still = steepest(table.render(48000), 24000);
    end(table);
    expect(steepest(table.render(12000))).toBeLessThan(still * 1.6 + 0.001);
  });

  // With its gain at 0 the second oscillator is not heard itself and only modulates the first.
  const beside = { osc2Type: 'sine', osc2FixedPitch: false, osc2Gain: 0 };
  const pulse = { osc1Type: 'square', osc1PulseWidth: 0.3, osc1Fold: 0.2 };
  // Two equal sines multiplied do not swing around zero: sin² is ½ - ½cos(2x), with a constant
  // half that must be taken out. Folding a lopsided wave shifts its middle in the same way.
  test.each<[string, ParamMap]>([
    ['ring modulation at the same pitch', { ...beside, osc2Mod: 'ring1' }],
    ['amplitude modulation at the same pitch', { ...beside, osc2Mod: 'am1' }],
    ['the fold of an uneven square', pulse],
    ['the fold of a bent one', { ...pulse, osc1Pd: 0.3 }],
    ['the fold of a high one', { ...pulse, osc1Octave: 4, osc1Fold: 1 }],
    ['the fold of a bent sine', { osc1Pd: 0.5, osc1Fold: 0.2 }],
  ])('%s leaves no offset', (_, more) => {
    const params: ParamMap = { ...SINE, ...more };
    const wave = new Table([{ params }]).note(1, 0, 69).render(48000).subarray(24000);
    // Key 69 is 440 Hz, so the last 24000 frames hold 220 whole cycles. A balanced wave sums to
    // zero over them, and what is left in the mean is offset.
    expect(Math.abs(wave.reduce((sum, x) => sum + x, 0) / 24000)).toBeLessThan(0.01 * loudest(wave));
  });

  // The sample is named from the start, so that the turn to pcm has something to play. The four
  // turns come 2000 frames apart, all within the 12000 frames that are measured.
  test('an oscillator that is given another type under a held note does not click', () => {
    const { sine, triangle, pcm } = OSC_TYPE_IDS;
    const table = new Table([{ params: { ...SINE, osc1Sample: 'tone' } }]).note(1, 0, 40).note(1, 0, 47);
    const still = steepest(table.render(48000), 24000);
    [triangle, sine, pcm, sine].forEach((type, n) => {
      table.turn('osc1Type', type, 48333 + n * 2000);
    });
    expect(steepest(table.render(12000))).toBeLessThan(still * 1.6 + 0.001);
  });

  // Switching may change how the wave curves but not make it jump, so the slopes are measured
  // rather than the frames: the steepest step between neighbouring slopes shows a kink that a
  // plain slope limit would miss.
  test("a track's compressor that is switched under a held note bends the wave, but never breaks it", () => {
    const params: ParamMap = { ...SINE, padCompThreshold: -40, padCompAttack: 0.0001, padCompMakeup: 4 };
    const table = new Table([{ params }]).note(1, 0, 45);
    const slopes = (wave: Float32Array) => wave.subarray(1).map((x, n) => x - wave[n]);
    const still = steepest(slopes(table.render(48000)), 24000);
    for (const padCompEnable of [1, 0, 1, 0]) {
      const before = table.render(4800);
      const after = table.stage([{ params: { ...params, padCompEnable } }]).render(4800);
      // Both renders are joined before measuring, as the switch falls right on the seam between
      // them.
      expect(steepest(slopes(Float32Array.of(...before, ...after)))).toBeLessThan(4 * still);
    }
  });

  // Staging a kit with one track less removes track 2 while its note is held. The peak is taken
  // from 480 frames later: the plain sine must be gone by then, the delay still be heard. Five
  // seconds on, both have to be quiet.
  test('a track that is removed is silent within 5 ms, but its effect rings out', () => {
    const echo: ParamMap = { ...SINE, effect2Type: 'delay', effect2Mix: 0.5, effect2Param2: 0.6, effect2Param3: 0.3 };
    for (const [params, rings] of [
      [SINE, false],
      [echo, true],
    ] as const) {
      const table = new Table([{}, { params }]).note(2, 0, 57);
      table.render(24000);
      table.stage([{}]).render(480);
      expect(loudest(table.render(9600)) > 0.01).toBe(rings);
      table.render(240000);
      expect(table.core.isQuiet()).toBe(true);
    }
  });

  // The second track is in the same group but has its oscillator at gain 0, so it chokes without
  // being heard and the rest must be exactly zero. Of the two hits on the first track, the later
  // one still has to sound at 15000.
  test('a choked hit is gone in 5 ms, and does not choke itself', () => {
    const hat: ParamMap = { osc1Freq: 100, osc1FreqEnv: 0, osc2Type: 'disabled', voiceSustain: 1, chokeGroup: 1 };
    const table = new Table([{ params: hat }, { params: { ...hat, osc1Gain: 0 } }]).note(1, 0, 60).note(1, 9000, 60);
    expect(loudest(table.render(20000), 15000)).toBeGreaterThan(0.5);
    // 240 frames are 5 ms; another 64 are granted before silence is demanded.
    expect(loudest(table.note(2, 20000, 60).render(4800), 64 + 240)).toBe(0);
  });

  // The step's own group counts against the track's, in both directions: 1 over 0 gets the hit
  // choked, 0 over 1 lets it ring on through the hit of track 2.
  test.each([
    ['in a group that its track is not in', 0, 1, true],
    ['out of the group of its track', 1, 0, false],
  ])('a hit %s is choked as its step says', (_, chokeGroup, own, isCut) => {
    const hat: ParamMap = { osc1Freq: 100, osc1FreqEnv: 0, osc2Type: 'disabled', voiceSustain: 1, chokeGroup };
    const table = new Table([{ params: hat }, { params: { ...hat, osc1Gain: 0, chokeGroup: 1 } }]);
    table.note(1, 0, 60, 0, 0, override({ chokeGroup: own })).note(2, 12000, 60);
    expect(loudest(table.render(24000), 12000 + 64 + 240) === 0).toBe(isCut);
  });

  test('a mono track returns to the key still held, in one voice', () => {
    const bass: ParamMap = { ...SINE, padType: 'mono', portamentoTime: 0.001 };
    const table = new Table([{ params: bass }]).note(1, 0, 45).note(1, 12000, 57, 12000, NOTE_FLAG.legato);
    const sound = table.render(48000);
    // Counts upward crossings of zero in 9600 frames, 0.2 s, which gives the cycles and so the
    // pitch.
    const crossings = (from: number) => {
      let count = 0;
      for (let n = from; n < from + 9600; n++) if (sound[n] <= 0 && sound[n + 1] > 0) count++;
      return count;
    };
    // Key 45 is 110 Hz and gives 22 cycles in 0.2 s, key 57 is 220 Hz and gives 44. The second
    // note ends at 24000, so the third window must be back at 22.
    expect([crossings(2000), crossings(14000), crossings(30000)]).toEqual([22, 44, 22]);
    expect(loudest(sound, 30000)).toBeCloseTo(loudest(sound, 6000, 11000), 2);
  });

  // The sample fades as it plays, so a note that went on in it instead of starting it anew would
  // be softer than the one before. The mono notes overlap by 1000 frames; the poly ones end 500
  // early but still ring in their release when the next begins.
  test.each<[string, ParamMap, number]>([
    ['mono track whose notes overlap', { padType: 'mono' }, 13000],
    ['poly track that glides', { padType: 'poly', portamento: true, voiceRelease: 0.1 }, 11500],
  ])('each note of a %s starts its sample', (_, more, length) => {
    const table = new Table([{ params: { ...SINE, osc1Type: 'pcm', osc1Sample: 'tone', ...more } }]);
    for (let n = 0; n < 6; n++) table.note(1, n * 12000, 60 + n, length);
    const sound = table.render(72000);
    const hits = Array.from({ length: 6 }, (_, n) => loudest(sound, n * 12000 + 1000, n * 12000 + 4000));
    expect(Math.min(...hits)).toBeGreaterThan(0.7 * Math.max(...hits));
  });

  // The attack lasts 0.2 s, 9600 frames. If the second note began it from nothing, it would be at
  // about a fifth by frame 26000, far below the 0.7 demanded.
  test('on a mono track a note that takes over goes on as loud, and a held one comes back with its own sound', () => {
    const slow: ParamMap = { ...SINE, padType: 'mono', voiceAttack: 0.2 };
    const samples = { ...slow, osc1Type: 'pcm', osc1Sample: 'tone', osc1Loop: 'loop' };
    for (const params of [slow, samples]) {
      const table = new Table([{ params }]).note(1, 0, 60, 25000).note(1, 24000, 62, 24000);
      const sound = table.render(30000);
      expect(loudest(sound, 24300, 26000)).toBeGreaterThan(0.7 * loudest(sound, 22000, 24000));
    }
    const soft = override({ osc1Gain: 0.05 });
    const table = new Table([{ params: slow }]).note(1, 0, 60).note(1, 24000, 62, 12000, 0, soft);
    const sound = table.render(48000);
    // The soft step plays from 24000 to 36000. Behind it the held note must return with the gain
    // of its track, not with the step's 0.05.
    expect(loudest(sound, 26000, 36000)).toBeLessThan(0.1 * loudest(sound, 20000, 24000));
    expect(loudest(sound, 37000)).toBeCloseTo(loudest(sound, 20000, 24000), 1);
    // Soft notes that end within their attack, again and again.
    const again = new Table([{ params: { ...slow, voiceAttack: 0.4, gain: 0.05 } }]).note(1, 0, 60, 0, 0, null, 1);
    // Ten notes of 3000 frames each end well inside an attack of 19200. A level carried from note
    // to note must not build up. The left render runs first and covers all of them, the last
    // ending at 81000, so the right one hears the held note alone.
    for (let n = 0; n < 10; n++) again.note(1, 24000 + n * 6000, 62, 3000, 0, soft, 0.3);
    expect(loudest(again.render(96000))).toBeLessThan(1.1 * loudest(again.render(9600)));
  });

  // The step turns a poly track into a retriggered drum for one hit. Its rules must apply to
  // itself only, so the held note is as loud from 36000 on as it was before.
  test('a kick on one step leaves the note that is held around it', () => {
    const kick = override({ padType: 'drum', retriggerMode: true, gain: 0 });
    const table = new Table([{ params: SINE }]).note(1, 0, 60, 96000).note(1, 24000, 36, 6000, 0, kick);
    const sound = table.render(48000);
    expect(loudest(sound, 36000)).toBeCloseTo(loudest(sound, 12000, 24000), 2);
  });

  // At 24000 all four voices still belong to the first chord, which ends at 26000. A new note that
  // took the voice of another new one, being the quietest perhaps, would leave one of the four
  // keys out of the spectrum.
  test('a chord that needs all voices takes them from the one before, whichever steal', () => {
    for (const voiceStealMode of ['quietest', 'oldest']) {
      const params: ParamMap = { ...SINE, voiceMode: 4, voiceStealMode, voiceSustain: 0.7 };
      const table = new Table([{ params }]);
      for (const note of [60, 64, 67, 71]) table.note(1, 0, note, 26000).note(1, 24000, note + 12, 48000);
      const magnitudes = spectrum(table.render(60000), 40000);
      // Finds the bin of a key: 69 is 440 Hz, and 440 * 16384 / 48000 rounds to bin 150.
      const at = (note: number) => magnitudes[Math.round((440 * 2 ** ((note - 69) / 12) * 16384) / 48000)];
      for (const note of [72, 76, 79, 83]) expect(at(note)).toBeGreaterThan(at(60) + 20);
    }
  });

  // Legato would carry the old envelope on, but the tom has one of its own and must be struck.
  // With Sustain 0 the old note has long died away by 48000, so without a new strike nothing would
  // be heard.
  test.each([1, 0])("a step's own tom is struck over a note of Sustain %i that is played legato", (voiceSustain) => {
    const long: ParamMap = { ...SINE, padType: 'mono', legato: true, voiceSustain, voiceDecay: 0.3 };
    const tom = override({ voiceSustain: 0, voiceDecay: 0.3 });
    const table = new Table([{ params: long }]).note(1, 0, 48).note(1, 48000, 48, 6000, 0, tom);
    const before = loudest(table.render(48000));
    expect(loudest(table.render(6000), 1000)).toBeGreaterThan(0.5 * before);
  });

  // Each hit decays within 0.2 s, 9600 frames. The last begins at 72000, so from 108000 on only
  // the held note can sound, and it must have its old level.
  test("a step's own hits over a held note that is played legato are all as loud, and it goes on behind them", () => {
    const hit = override({ voiceEnvMode: 'ad', voiceDecay: 0.2 });
    const table = new Table([{ params: { ...SINE, padType: 'mono', legato: true } }]).note(1, 0, 60);
    for (const at of [24000, 48000, 72000]) table.note(1, at, 48, 6000, 0, hit);
    const sound = table.render(120000);
    const held = loudest(sound, 12000, 24000);
    for (const at of [24000, 48000, 72000]) expect(loudest(sound, at + 500, at + 3000)).toBeGreaterThan(0.7 * held);
    expect(loudest(sound, 108000)).toBeCloseTo(held, 1);
  });

  // The short step lasts from 24000 to 36000, and the peak is taken from 60000 on, while the long
  // one below it is still held until 92000.
  test.each([
    ['a chord under a step of one voice', 'poly', override({ padType: 'poly' }), override({ padType: 'mono' })],
    ['a note under a long hit and a tone', 'mono', override({ voiceEnvMode: 'ad', voiceDecay: 0.1 }), null],
  ])('%s goes on behind them', (_, padType, long, short) => {
    const table = new Table([{ params: { ...SINE, padType } }]).note(1, 0, 60);
    table.note(1, 12000, 64, 80000, 0, long).note(1, 24000, 48, 12000, 0, short);
    expect(loudest(table.render(72000), 60000)).toBeGreaterThan(0.1);
  });

  // The pluck falls to nothing in 0.5 s, 24000 frames, so it is over when the slide comes at
  // 36000. A slide that struck it again because of its own release would stand out clearly over
  // the plain one.
  test('a slide on a pluck is no new one, whatever its step has of its own', () => {
    const pluck: ParamMap = { ...SINE, padType: 'mono', voiceSustain: 0, voiceDecay: 0.5 };
    const played = (own: VoiceOverride | null) =>
      new Table([{ params: pluck }]).note(1, 0, 48).note(1, 36000, 50, 6000, NOTE_FLAG.legato, own).render(42000);
    const [plain, panned] = [null, override({ voiceRelease: 0.2 })].map((own) => loudest(played(own), 37000));
    expect(panned).toBeLessThan(2 * plain + 0.01);
  });

  // The note ends at 4800 while its envelope has no sustain to wait in. The edit then gives it one
  // of 0.8; if the end had been forgotten, the voice would hold there for good.
  test('a hit that is made a tone while it rings has been let go', () => {
    const hit: ParamMap = { ...SINE, padType: 'poly', voiceEnvMode: 'ad', voiceDecay: 2 };
    const table = new Table([{ params: hit }]).note(1, 0, 60, 4800);
    table.render(9600);
    table.stage([{ params: { ...hit, voiceEnvMode: 'adsr', voiceSustain: 0.8 } }]).render(48000);
    expect(loudest(table.render(48000), 24000)).toBe(0);
  });

  // The mono notes overlap by 500 frames and the poly ones leave 500, which the release bridges,
  // so there is never a silent moment in which to take over the new count.
  test.each([
    ['mono', 6500],
    ['poly', 5500],
  ])('a %s line that never pauses takes another number of copies', (padType, length) => {
    const params: ParamMap = { ...SINE, padType, portamento: true, voiceRelease: 0.2, unisonSpread: 1 };
    const table = new Table([{ params }]);
    for (let n = 0; n < 8; n++) table.note(1, n * 6000, 60 + n, length);
    table.render(12000);
    table.stage([{ params: { ...params, unisonCount: 7 } }]);
    const [left, right] = [new Float32Array(24000), new Float32Array(24000)];
    // Goes to the core itself because both channels are needed. The subarrays are views, so 48
    // calls of 500 frames fill the two arrays.
    for (let at = 0; at < 24000; at += 500) {
      table.core.render(left.subarray(at, at + 500), right.subarray(at, at + 500), 500);
    }
    // One copy in the middle sounds alike on both sides; only copies that are spread apart make
    // left and right differ.
    expect(loudest(left.map((x, n) => x - right[n]))).toBeGreaterThan(0.1);
  });

  const bare = { osc2Type: 'sine', osc2FixedPitch: true, osc2Gain: 0, osc2ModDepth: 1 };
  // What lies above half the rate folds back between the true harmonics: the sixth of 5000 Hz is
  // 30000, which would return at 18000. The restarted saw is set to 8700 but repeats at 5000, so
  // its harmonics are counted from there.
  test.each<[string, number, ParamMap]>([
    ['a saw at 5 kHz', 5000, { osc1Freq: 5000 }],
    ['one that is restarted there', 5000, { ...bare, osc1Freq: 8700, osc2Freq: 5000, osc2Mod: 'sync1' }],
    ['a bass whose phase is moved', 110, { ...bare, osc1Freq: 110, osc2Freq: 110, osc2Mod: 'pm1', osc2ModDepth: 3 }],
  ])('%s has no false tone above -80 dB', (_, pitch, more) => {
    const params: ParamMap = { ...SINE, osc1Type: 'saw', osc1FixedPitch: true, ...more };
    const magnitudes = spectrum(new Table([{ params }]).note(1, 0, 60).render(48000), 24000);
    const top = Math.max(...magnitudes);
    const width = 48000 / 16384;
    // Keeps the audible bins that are more than 8 bins, about 23 Hz, away from any multiple of the
    // pitch. Closer ones hold the skirts of the true harmonics. Zero is such a multiple too.
    const between = magnitudes.filter((_, k) => {
      const hertz = k * width;
      return hertz > 20 && hertz < 20000 && Math.abs(hertz - pitch * Math.round(hertz / pitch)) > 8 * width;
    });
    expect(Math.max(...between) - top).toBeLessThan(-80);
  });
});

// Two points at the same time make the jump. It lies at 0.503 * 48000 = 24144, and eight frames
// either way are allowed. The oscillator's gain is 0 until then, so the first frame that is not
// zero shows where the jump came; a square stands at its height at once, where a sine might just
// be passing zero.
test('a jump in a slow drawn envelope comes on its frame', () => {
  const points = [0, 0, 1, 1].map((v, n) => ({ t: [0, 0.503, 0.503, 1][n], v, b: 0 }));
  const envs = [env(1, 'osc1Gain', { depth: 1, points, timeSecs: 1 })];
  const params = { ...SINE, voiceAttack: 0.001, osc1Type: 'square', osc1FixedPitch: true, osc1Freq: 20, osc1Gain: 0 };
  const sound = new Table([{ params, envs }], 48000, 3).note(1, 0, 60).render(30000);
  const onset = sound.findIndex((x) => x !== 0);
  expect(Math.abs(onset - 0.503 * 48000)).toBeLessThanOrEqual(8);
});

// Every note starts right where the last render stopped, and the Level is read once after each.
// Three different values are needed, so a random sequence that began anew with each note would
// fail.
test('a random wave that starts with the note takes another level each time', () => {
  const table = new Table([{ params: SYNTH, lfos: [lfo(1, 'gain', { wave: 'random', speed: 30, depth: 1 })] }]);
  const levels = [0, 1, 2].map((n) => {
    table.note(1, n * 4800, 57, 2400).render(4800);
    return table.value('gain');
  });
  expect(new Set(levels).size).toBe(3);
});

// 16 cycles of 65536 frames are 1048576, the longest that is taken here; one frame more is refused
// with null.
test('a wavetable a frame too long is silent, one that just fits is not', () => {
  const sound = (frames: number) => makeSound([new Float32Array(frames)], 44100);
  expect(makeWavetable(sound(1048577), 65536)).toBeNull();
  expect(makeWavetable(sound(1048576), 65536)?.cycles).toBe(16);
  for (const [frames, cycle] of [
    [3000, 600],
    [100, 4096],
    [50, 1],
  ]) {
    // A refused table counts as no copies and so as 0 bytes. The size told in advance has to match
    // what is really built, also for a recording shorter than one cycle and for a cycle of a
    // single frame.
    const made = makeWavetable(sound(frames), cycle)?.copies ?? [];
    expect(tableBytes(1, frames, cycle)).toBe(made.reduce((sum, { byteLength }) => sum + byteLength, 0));
  }
});

// The ramp runs from 0 to just under 1, so its mean is about a half and it jumps where the cycle
// closes. Each copy must have lost that offset without having lost the wave.
test('a cycle of a wavetable balances, wherever the recording was cut', () => {
  const ramp = Float32Array.from({ length: 256 }, (_, n) => n / 256);
  const made = makeWavetable(makeSound([ramp], 44100), 256)!;
  made.copies.forEach((copy, n) => {
    // The cycle proper begins at index 1 of a copy and is as long as that copy's entry in
    // `points`.
    const cycle = copy.subarray(1, 1 + made.points[n]);
    expect(loudest(cycle)).toBeGreaterThan(0.2);
    expect(cycle.reduce((sum, x) => sum + x, 0) / cycle.length).toBeCloseTo(0, 5);
  });
});

// Keys 30 to 93 begin one frame apart, so 93 is the newest and must survive. The plain stack keeps
// all 64 voices even with 8 copies each; with feedback, bending and modulation added only 5 to 15
// may remain.
test('what no processor could play in time is thinned out, the newest note and every sane sound are not', () => {
  const stack = { ...SYNTH, voiceMode: 64, unisonCount: 8, osc2Type: 'saw', osc2FixedPitch: false };
  const bent = { osc1Feedback: 1, osc2Pd: 1, osc3Type: 'sine', osc3Mod: 'fm1', osc4Type: 'sine', osc4Mod: 'fm2' };
  const sounding = (params: ParamMap, turn?: (table: Table) => void) => {
    const table = new Table([{ params }]);
    for (let n = 0; n < 64; n++) table.note(1, n, 30 + n);
    table.render(4800);
    turn?.(table);
    table.render(4800);
    return table.core.voices.map(({ note }) => note);
  };
  expect(sounding(stack).length).toBe(64);
  const thinned = sounding({ ...stack, ...bent });
  expect(thinned.length).toBeGreaterThan(4);
  expect(thinned.length).toBeLessThan(16);
  expect(thinned).toContain(93);
  // The load can also rise under notes that already sound, so a turned knob has to thin them out
  // as well.
  expect(sounding(stack, (table) => table.turn('osc1Feedback', 1)).length).toBeLessThan(40);
});

// Each key of the kit's effects gets a value far beyond both ends, in a fresh core so that no case
// inherits the state of another.
test('no value from outside breaks a kit', () => {
  const project = projectOf([{ params: { ...SYNTH, reverbSend: 1, delaySend: 1 } }]);
  for (const key of KIT_FX_KEYS) {
    for (const value of [-1e9, 1e9]) {
      // The key under test comes last and may overwrite one of the switches before it, the
      // limiter's too; the peak must stay within bounds even then.
      const fxParams = { insertType: 'multiband', insert2Type: 'dyneq', limiterOn: 1, [key]: value };
      const core = new SoundCore(8000, 7, 0);
      const program = compileKit({ ...project, kits: { kit1: { ...project.kits.kit1, fxParams } } }, 'kit1');
      if (program) core.stageKit(program);
      core.post(0, EVENT.noteOn, 1, 1, 57, 1);
      const [left, right] = [new Float32Array(1600), new Float32Array(1600)];
      core.render(left, right, 1600);
      expect(loudest(left) <= 1.5, `${key} ${value}`).toBe(true);
    }
  }
});

// Every numeric knob is put to its lowest or highest value at once, for each kind of track and
// oscillator type.
test('no value from outside breaks a voice', () => {
  const types = ['saw', 'square', 'morph', 'noise', 'pcm', 'wavetable'];
  const many = { osc1Sample: 'tone', osc2Sample: 'tone', osc1Loop: 'pingpong', osc3Type: 'sine', osc3Mod: 'fm1' };
  for (const padType of ['drum', 'mono', 'poly']) {
    for (const [k, type] of types.entries()) {
      for (const end of [SLOT_MIN, SLOT_MAX]) {
        // Slots without a name and those with an enum table are left out; the others become pairs
        // of name and end value, taken at the same index.
        const ends = SLOT_NAMES.flatMap((name, slot) =>
          name === '' || Object.hasOwn(ENUM_PARAM_TABLES, name) ? [] : [[name, end[slot]]],
        );
        const osc2Mod = ['fm1', 'ring1', 'am1', 'sync1', 'pm1', 'softsync1'][k];
        // The order of the spreads counts: the extremes overwrite the samples' companions where
        // names meet, and the types, the modulation and the gain below overwrite the extremes.
        const params = {
          ...many,
          ...Object.fromEntries(ends),
          osc2Mod,
          osc2Type: type,
          osc1Type: type,
          padType,
          gain: 1,
        };
        // The rates alternate between 192000 and 8000 with the type, and the keys are the lowest
        // and the highest, 0 and 127. The turns that follow reach the running voices past the kit,
        // with types that do not exist and a send of 1e9.
        const table = new Table([{ params }], k % 2 ? 8000 : 192000).note(1, 0, 0).note(1, 500, 127, 900);
        const sound = table
          .turn('osc1Type', 99, 1000)
          .turn('filterType', -7, 1100)
          .turn('osc1Send', 1e9, 1200)
          .render(6000);
        // Checked before the peak, so that a NaN or an infinity is reported as such and not as a
        // loudness.
        expect(sound.every(Number.isFinite), `${padType} ${type}`).toBe(true);
        expect(loudest(sound), `${padType} ${type}`).toBeLessThan(1.01);
      }
    }
  }
});
