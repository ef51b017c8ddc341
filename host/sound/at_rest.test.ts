// What rests wakes as if it had never slept: no hit tells how long ago the last one was, or what it was like.
import { expect, test } from 'vitest';
import {
  GLOBAL_INSERT_TYPE_IDS,
  KIT_FX_LEGACY_DEFAULTS,
  PAD_EFFECT_TYPES,
  type ParamMap,
  type Project,
  REVERB_TYPE_IDS,
  type TrackId,
} from '../../vocabulary/index';
import { FX, FX_RANGES, type KitFxKey } from './effects/kit_fx';
import { Random } from './maths';
import { Player } from './player';
import { SLOT_MAX, SLOT_MIN, slotOf } from './slots';
import { cells, note, project, step } from './transport/fixture';

/** Slow, because it is heard for minutes. */
const RATE = 16000;

/** The next frames, both sides behind each other. */
function rendered(player: Player, seconds: number): Float32Array {
  // Left fills the first half of the array and right the second, written through views. The length
  // has to be a multiple of 0.1 s, which is 1600 frames: 0.15 s would make 2400, and the second
  // left view would reach 800 frames into the right half.
  const frames = seconds * RATE;
  const out = new Float32Array(2 * frames);
  for (let at = 0; at < frames; at += 1600) {
    player.render(out.subarray(at, at + 1600), out.subarray(frames + at, frames + at + 1600), 1600);
  }
  return out;
}
const loudest = (samples: Float32Array) => samples.reduce((peak, x) => Math.max(peak, Math.abs(x)), 0);

const MACHINES = ['drum', 'mono', 'poly'];
const TRACKS = ['pad1', 'pad2', 'pad3'] as const;
const PRESS = ['Threshold', 'Ratio', 'Knee', 'Attack', 'Release', 'Makeup'].map((name) => `padComp${name}`);
const KNOBS = ['Mix', 'Tone', 'Param1', 'Param2', 'Param3', 'Param4', 'Param5'].map((name) => `effect2${name}`);

/** Three tracks with any effects, of which none rings or lets go for long. */
function anyProject(random: Random, pace: number): Project {
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random.next() * list.length)];
  // Ranges above 0 are drawn evenly by ratio, the others evenly by difference: between 0.01 and 1
  // a draw of 0.5 gives 0.1, between -10 and 10 it gives 0. Names that end in Release stop at 0.2,
  // so that what was pressed down lets go well within the seconds of rest.
  const value = (name: string, [low, high]: readonly [number, number]): [string, number] => {
    const top = name.endsWith('Release') ? 0.2 : high;
    return [name, low > 0 ? low * (top / low) ** random.next() : low + random.next() * (top - low)];
  };
  const pads = TRACKS.map((id): [string, ParamMap] => {
    const knob = (name: string) => value(name, [SLOT_MIN[slotOf(name)], SLOT_MAX[slotOf(name)]]);
    const params = {
      padType: pick(MACHINES),
      osc1Type: pick(['sine', 'saw', 'square']),
      voiceRelease: 0.05,
      reverbSend: random.next() < 0.3 ? 0.5 : 0,
      delaySend: random.next() < 0.3 ? 0.5 : 0,
      effect2Type: pick(PAD_EFFECT_TYPES),
      effect2ReverbType: pick(Object.keys(REVERB_TYPE_IDS)),
      padCompEnable: random.next() < 0.6 ? 1 : 0,
      padCompSidechain: pick(['', ...TRACKS]),
      ...Object.fromEntries([...PRESS, ...KNOBS].map(knob)),
      // At 0 the effect hears nothing.
      effect2Mix: random.next() < 0.4 ? 0 : random.next(),
      // What swings has counted every turn, heard or not: at one pace, or it stands elsewhere with good reason.
      effect2Param1: pace,
      effect2Param2: pace,
      // Repeats ring out while nobody plays.
      effect2Param3: 0.5 * random.next(),
    };
    return [id, params];
  });
  // Called once for each track: they share the hits at steps 0, 3, 7 and 12, on notes 48, 51, 55
  // and 60, but draw their own velocities.
  const steps = () =>
    cells(16, Object.fromEntries([0, 3, 7, 12].map((at) => [at, step([note(48 + at, { velocity: random.next() })])])));
  const tracks = Object.fromEntries(TRACKS.map((id) => [id, { cells: steps() }]));
  const document = project({ kits: { kit1: Object.fromEntries(pads) }, patterns: [{ tracks }] });
  // Keys with these beginnings are drawn from their range, except those with Type or SidechainPad
  // in their name. limiterOn, masterGain and outputGain match as well, but they are written again
  // further down, and the later entry wins.
  const free = /^(comp|dyneq|mb|eq|insert|limiter|master|bass|output)/;
  const fxParams = {
    ...Object.fromEntries(
      Object.keys(KIT_FX_LEGACY_DEFAULTS)
        .filter((key) => free.test(key) && !/SidechainPad|Type/.test(key))
        .map((key) => value(key, FX_RANGES[FX[key as KitFxKey]])),
    ),
    insertType: pick(Object.keys(GLOBAL_INSERT_TYPE_IDS)),
    insert2Type: pick(Object.keys(GLOBAL_INSERT_TYPE_IDS)),
    compSidechainPad: pick(['', ...TRACKS]),
    comp2SidechainPad: pick(['', ...TRACKS]),
    limiterOn: random.next() < 0.5 ? 1 : 0,
    reverbType: pick(Object.keys(REVERB_TYPE_IDS)),
    reverbDecay: 0.3,
    delayType: pick(['cross', 'pingPong', 'slapBack', 'filtered', 'tape']),
    masterGain: 1,
    outputGain: 1,
  };
  return { ...document, kits: { kit1: { ...document.kits.kit1, fxParams } } };
}

test('what was played before changes nothing of what is played now', () => {
  // One seeded source feeds all cases, so a failing case comes back only if those before it are
  // run too.
  const random = new Random(11);
  const faults: string[] = [];
  for (let n = 0; n < Number(process.env.COUNT ?? 40); n++) {
    const pace = 0.4 * random.next();
    const [before, after] = [anyProject(random, pace), anyProject(random, pace)];
    // Both players render the same number of frames through the same calls: 4.1 s with the first
    // project, 3 s of rest with the second, then the second that is compared. They differ only in
    // whether the first project was heard for a second or stopped before its first frame.
    const [again, fresh] = [true, false].map((played) => {
      const player = new Player(RATE, 1, 2);
      player.stage(before, 1);
      // All tracks are there before the first one plays.
      rendered(player, 0.1);
      player.command(1, ['transportPlay', 0, false]);
      // Whoever has not played gets a Play of no length, so that both draw the same chances.
      if (!played) player.command(2, ['transportStop']);
      rendered(player, 1);
      if (played) player.command(2, ['transportStop']);
      rendered(player, 3);
      player.stage(after, 2);
      rendered(player, 3);
      player.command(3, ['transportPlay', 0, false]);
      return rendered(player, 1);
    });
    const apart = loudest(again.map((x, at) => x - fresh[at])) / loudest(fresh);
    // Negated so that NaN counts as a fault: two silent renders give 0 / 0, which a test for apart
    // >= 1e-3 would let through.
    if (!(apart < 1e-3)) faults.push(`${n}: ${apart}`);
  }
  expect(faults).toEqual([]);
}, 120_000);

/** A kit on a player, and hands to play it. */
function stage(pads: Readonly<Record<string, ParamMap>>, fx: ParamMap = {}) {
  const document = project({ kits: { kit1: pads } });
  // Later entries win: the defaults, then no insert, then what the test asks for.
  const fxParams = { ...KIT_FX_LEGACY_DEFAULTS, insertType: 'none', ...fx } as ParamMap;
  const player = new Player(RATE, 1, 2);
  player.stage({ ...document, kits: { kit1: { ...document.kits.kit1, fxParams } } }, 1);
  rendered(player, 0.1);
  const press = (track: TrackId, velocity: number, pitch = 60) =>
    player.command(2, ['trigger', -1, track, 0, -1, velocity, pitch, false, -1, '', -1]);
  return { player, press };
}

const FLAT = { voiceSustain: 1, voiceRelease: 0.005, osc1FreqEnv: 0 };
test.each<[string, ParamMap, ParamMap]>([
  ["a track's compressor", { padCompEnable: 1, padCompRatio: 10, padCompThreshold: -30 }, {}],
  ["a kit's compressor", {}, { insertType: 'compressor' }],
  ['a multiband', {}, { insertType: 'multiband', mbB1Ratio: 10 }],
  ['a dynamic EQ', {}, { insertType: 'dyneq', dyneqB1Range: 18, dyneqB1Thresh: -60, dyneqRelease: 1 }],
  ['a transient shaper', { effect2Type: 'transient', effect2Param2: 1 }, {}],
  ['a limiter', {}, { limiterOn: 1, limiterInGain: 4, limiterRelease: 0.5 }],
])('behind %s a soft hit is as loud after a loud one as before', (_, params, fx) => {
  const { player, press } = stage({ pad1: params }, fx);
  // Soft, loud, soft, with the middle peak dropped. Each hit gets 5 s, more than the longest
  // release set above, 1 s on the dynamic EQ. Gain still held down by the loud hit would bring
  // last / first below 1.
  const [first, , last] = [0.2, 1, 0.2].map((velocity) => {
    press('pad1', velocity);
    return loudest(rendered(player, 5));
  });
  expect(Math.abs(last / first - 1)).toBeLessThan(0.01);
});

test.each<[string, ParamMap, ParamMap]>([
  [
    "by its track's compressor",
    { padCompEnable: 1, padCompSidechain: 'pad2', padCompThreshold: -30, padCompRatio: 10 },
    {},
  ],
  ["by its kit's", {}, { insertType: 'compressor', compSidechainPad: 'pad2', compThreshold: -30, compRatio: 10 }],
])('a note ducked %s begins as low as it goes on', (_, params, fx) => {
  const saw = { padType: 'poly', osc1Type: 'saw', osc1FixedPitch: false, voiceSustain: 1 };
  const { player, press } = stage({ pad1: { ...saw, ...params }, pad2: { ...FLAT, gain: 1 } }, fx);
  player.core.solo([1], []);
  // pad2 goes first and has 0.2 s to press the compressor down, so that pad1 enters while it is
  // already ducked.
  press('pad2', 1);
  rendered(player, 0.2);
  press('pad1', 1, 48);
  const [begins, goesOn] = [0.1, 0.1].map((seconds) => loudest(rendered(player, seconds)));
  // Without this floor two almost silent windows would pass, as 1e-6 / 1e-6 is 1.
  expect(goesOn).toBeGreaterThan(0.01);
  // A compressor that woke only with the note would let its beginning through too loud, and the
  // first 0.1 s would stand out by more than this tenth.
  expect(begins / goesOn).toBeLessThan(1.1);
});
