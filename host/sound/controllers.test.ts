/*
 * Checks what external instruments are told when lanes, LFOs, knobs and hands move their
 * controllers: which values, in what order against the notes, and where each controller comes to
 * rest. The tests build a document, lay knobs and LFOs over its pads where needed, stage it on a
 * player and send commands. Events are gathered from the report after each block, and sorted by
 * frame where their order matters, since notes are reported before they are due. A beat lasts half
 * a second unless a test sets another bpm, so 16 steps over 4 beats take 2 s.
 */
import { expect, test } from 'vitest';
import { type LfoDef, PAD_MIDI_ABSENT, type Pad, type Project } from '../../vocabulary/index';
import { Player } from './player';
import { controllerId } from './slots';
import { cells, note, project, step } from './transport/fixture';
import { MIDI_OUT_SETTINGS } from './transport/midi_out';
import type { MidiOut } from './transport/notes';

const RATE = 48000;
const lfo: LfoDef = {
  id: 1,
  target: 'cc:74',
  syncToClock: false,
  speed: 0.5,
  syncDiv: '1/4',
  type: 'continuous',
  wave: 'triangle',
  offset: 0,
  depth: 0.25,
};

/** Plays for so long, and answers what instruments were told. */
function play(player: Player, seconds: number): MidiOut[] {
  // One block serves both sides, as only the events matter. A report that is missing counts as no
  // events. Time is rounded up to whole blocks: 1 s is exactly 375, 0.5 s is 187.5 and becomes
  // 188.
  const block = new Float32Array(128);
  const events: MidiOut[] = [];
  for (let at = 0; at < seconds * RATE; at += 128) {
    player.render(block, block, 128);
    events.push(...(player.report()?.midi ?? []));
  }
  return events;
}

/** Speaks to instruments that get their notes so many ms later, and has just been asked to play after a count-in. */
function counting(document: Project, delay = 0): Player {
  const player = new Player(RATE, 1, 2);
  // Only the delay departs from the default settings; a negative one sends notes earlier than the
  // music has them.
  player.transport.midiOut = { ...MIDI_OUT_SETTINGS, delay };
  player.goOutside();
  player.stage(document, 1);
  player.command(1, ['setUiSelection', '', -1, true]);
  player.command(2, ['setMetronomeConfig', false, true, 0, false]);
  player.command(3, ['transportPlay', 0, false]);
  return player;
}

/** An instrument with a knob under an LFO, and a lane that rises on a controller without a knob. */
function instrument(): Project {
  // The ramp ends just short of 1, so its top does not fall on the place where the next pass
  // begins at 0.
  const points = [
    { t: 0, v: 0, b: 0 },
    { t: 0.999, v: 1, b: 0 },
  ];
  const lane = { id: 'lane1' as const, target: 'pb', stepCount: 16, lengthBeats: 4, snapToSteps: false, points };
  const made = project({
    kits: { kit1: { pad1: { padType: 'midi' } } },
    patterns: [{ tracks: { pad1: { lanes: [lane] } } }],
  });
  const knob = { id: 'ctrl1' as const, ccNum: 74, value: 64 };
  // The fixture is given only the pad's params, so the LFO and the knob are laid over the finished
  // pad. Both belong to cc:74, while the lane's pb has neither.
  const pad: Pad = { ...made.kits.kit1.pads.pad1, lfos: [lfo], ccControls: [knob] };
  return { ...made, kits: { kit1: { ...made.kits.kit1, pads: { pad1: pad } } } };
}

test('lanes and modulators move an instrument, no faster than it can follow, and then the knob has its value back', () => {
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage(instrument(), 1);
  const run = (seconds: number) => {
    const events = play(player, seconds);
    const of = (id: number) =>
      events.flatMap((one) => (one.kind === 'control' && one.control === id ? [one.value] : []));
    return { knob: of(controllerId('cc', 74)), bend: of(controllerId('pb', 0)) };
  };
  // Before Play nothing is told, not even the knob's own value.
  expect(run(0.5)).toEqual({ knob: [], bend: [] });

  player.command(1, ['transportPlay', 0, false]);
  const { knob, bend } = run(1);
  // More than 24 to either side of 64: the LFO swings around the knob's value and does not replace
  // it.
  expect(Math.min(...knob)).toBeLessThan(40);
  expect(Math.max(...knob)).toBeGreaterThan(88);
  // One value every 10 ms at most: 1 s has room for 100 and one at its start, where one per block
  // would make 375.
  expect(bend.length).toBeGreaterThan(90);
  expect(bend.length).toBeLessThanOrEqual(101);
  expect(bend).toEqual([...bend].sort((a, b) => a - b));
  // After 1 s the lane is halfway: 0.5 / 0.999 * 16383 is about 8200. A precision of -3 accepts
  // anything less than 500 away.
  expect(bend[bend.length - 1]).toBeCloseTo(8190, -3);

  player.command(2, ['transportStop']);
  // Each rest is told once and then no more: 64 from the knob, and 8192, the middle of the bend,
  // for want of one.
  expect(run(0.5)).toEqual({ knob: [64], bend: [8192] });
});

test.each([
  ['an LFO', controllerId('cc', 74)],
  ['a lane', controllerId('pb', 0)],
])('what %s moves is left alone under a hand, and comes to rest where that has left it', (_, control) => {
  const made = instrument();
  const { pad1 } = made.kits.kit1.pads;
  const flat = { ...made.lanes.pat1.pad1[0], target: 'pb', points: [{ t: 0, v: 1, b: 0 }] };
  // Both knobs get the same number, so that one expectation fits either row, the LFO's cc:74 and
  // the lane's pb.
  const withKnobs = (value: number): Project => {
    const ccControls: Pad['ccControls'] = [
      { id: 'ctrl1', ccNum: 74, value },
      { id: 'ctrl2', kind: 'pb', ccNum: 0, value },
    ];
    const kits = { kit1: { ...made.kits.kit1, pads: { pad1: { ...pad1, ccControls } } } };
    return { ...made, kits, lanes: { pat1: { pad1: [flat] } } };
  };
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage(withKnobs(64), 1);
  const told = (seconds: number) =>
    play(player, seconds).flatMap((one) => (one.kind === 'control' && one.control === control ? [one.value] : []));
  player.command(1, ['transportPlay', 0, false]);
  expect(told(0.5).length).toBeGreaterThan(0);

  // While a hand records, LFO and lane keep quiet although the music plays on. Once it lets go
  // they have 0.02 s, rounded up to 8 blocks, to be heard again.
  player.command(2, ['recordController', 'pad1', control, 20]);
  expect(told(0.5)).toEqual([]);
  player.command(3, ['recordParamEnd', 'pad1', control]);
  expect(told(0.02).length).toBeGreaterThan(0);

  player.command(4, ['setParamTouch', -2, 'pad1', control, 1]);
  expect(told(0.2)).toEqual([]);
  // The stop alone would put the controller to rest, but the touch outlasts it. Nothing is told
  // until the hand lifts, and then it is the 100 of the newer document, not the 64 from before.
  player.command(5, ['transportStop']);
  // The document hears of the knob's new place later than the instrument.
  expect(told(0.1)).toEqual([]);
  player.stage(withKnobs(100), 2);
  player.command(6, ['setParamTouch', -2, 'pad1', control, 0]);
  expect(told(0.1)).toEqual([100]);
});

test('the first note on another kit finds what the last kit has moved at rest, and its own lanes; a count-in moves nothing', () => {
  const lane = (target: string) => ({
    ...{ id: 'lane1' as const, target, stepCount: 16, lengthBeats: 4, snapToSteps: false },
    points: [{ t: 0, v: 1, b: 0 }],
  });
  // Hides the imported note within this test: a track with a single hit on its first step.
  const note = { cells: cells(16, { 0: step([60]) }) };
  const made = project({
    kits: { kit1: { pad1: { padType: 'midi' } }, kit2: { pad2: { padType: 'midi' } } },
    patterns: [
      { chainMode: 'chain', chainNext: 'pat2', patternBeats: 1, tracks: { pad1: { ...note, lanes: [lane('pb')] } } },
      { kitId: 'kit2', tracks: { pad2: { ...note, lanes: [lane('cc:74')] } } },
    ],
  });
  const events = play(counting(made), 2.7);
  // Patches leave for their instruments sooner than they say.
  const due = ({ kind, frame }: MidiOut) => (kind === 'patch' ? frame - RATE / 50 : frame);
  // At equal frames the sort keeps the order of the report, so a control stands before its note
  // only if it was also reported before it.
  const story = events
    .filter(({ kind }) => kind !== 'start' && kind !== 'noteOff')
    .sort((a, b) => due(a) - due(b))
    .map((one) => (one.kind === 'control' ? `${one.track} ${one.value}` : one.kind));
  // Behind a program a flat lane is told again.
  const told = story.filter((one, at) => one !== story[at - 1]);
  // With each kit the patch comes first, then the lane's value, then the note. pad1's bend is back
  // in its middle before pad2 plays, and no control stands ahead of the first patch, where the
  // count-in runs.
  expect(told).toEqual(['patch', 'pad1 16383', 'noteOn', 'patch', 'pad1 8192', 'pad2 127', 'noteOn']);
});

// A step lasts 0.125 s here and a pass 0.5 s: -60 ms stays within a step, while -900 ms reaches
// back over more than a whole pass, and so across the change of kit.
test.each([0, -60, -900])(
  'notes sent at %i ms begin where their lane has the bend, from a count-in into the next kit',
  (delay) => {
    // Each step has two points of one value, at its beginning and at 0.95 of its length, and
    // neighbours are opposites. With up at 0 that is 1 at 0 and 0.2375, then 0 at 0.25 and 0.4875.
    // A bend that is one step off therefore shows the wrong extreme.
    const lane = (up: number) => ({
      ...{ id: 'lane1' as const, target: 'pb', stepCount: 4, lengthBeats: 1, snapToSteps: true },
      points: [0, 1, 2, 3].flatMap((n) =>
        [0, 0.95].map((late) => ({ t: (n + late) / 4, v: n % 2 === up ? 1 : 0, b: 0 })),
      ),
    });
    const notes = cells(4, { 0: step([60]), 1: step([61]), 2: step([62]), 3: step([63]) });
    const tracks = (track: string, up: number) => ({
      [track]: { steps: 4, beats: 1, cells: notes, lanes: [lane(up)] },
    });
    const made = project({
      kits: { kit1: { pad1: { padType: 'midi' } }, kit2: { pad2: { padType: 'midi' } } },
      patterns: [
        { chainMode: 'chain', chainNext: 'pat2', chainRepeat: 2, patternBeats: 1, tracks: tracks('pad1', 0) },
        { kitId: 'kit2', patternBeats: 1, tracks: tracks('pad2', 1) },
      ],
    });
    const events = play(counting(made, delay), 4.5);
    // Holds each track's latest bend. A note that leaves before any bend reads undefined and
    // fails.
    const bends = new Map<string, number>();
    const begun: string[] = [];
    for (const one of events.sort((a, b) => a.frame - b.frame)) {
      if (one.kind === 'control') bends.set(one.track, one.value);
      if (one.kind === 'noteOn') begun.push(`${one.track} ${one.note} ${bends.get(one.track)}`);
    }
    const line = (track: string, up: number) =>
      [0, 1, 2, 3].map((n) => `${track} ${60 + n} ${n % 2 === up ? 16383 : 0}`);
    // pat1 plays twice and pat2 once, 4 notes each, which makes 12. The two lanes are opposites:
    // note 60 has 16383 on pad1 and 0 on pad2, so a lane taken from the wrong pattern shows.
    expect(begun.slice(0, 12)).toEqual([...line('pad1', 0), ...line('pad1', 0), ...line('pad2', 1)]);
  },
);

test('a pattern that is called off at the last moment leaves the lanes of the one that plays on', () => {
  const { patterns, lanes, ...made } = instrument();
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  // The lanes belong to pat1 alone, so its copy pat2 has none: had it taken over, the bend would
  // no longer rise.
  player.stage({ ...made, lanes, patterns: [...patterns, { ...patterns[0], id: 'pat2' }] }, 1);
  const block = new Float32Array(128);
  const bends = new Set<number>();
  player.command(1, ['transportPlay', 0, false]);
  player.command(2, ['transportQueuePattern', 'pat2', -1]);
  for (let at = 0; at < 4 * RATE; at += 128) {
    // The pass ends at frame 96000, and the change is called off two blocks before. 95744 is 748
    // whole blocks, so the comparison is met.
    if (at === 2 * RATE - 256) player.command(3, ['transportQueuePattern', 'pat1', -1]);
    player.render(block, block, 128);
    const events = player.report()?.midi ?? [];
    for (const one of events) {
      if (at > 2 * RATE && one.kind === 'control' && one.control === controllerId('pb', 0)) bends.add(one.value);
    }
  }
  // Only different values count, so a bend at rest would be one, however often it is told.
  expect(bends.size).toBeGreaterThan(100);
});

test('at the end of the music a lane does not begin anew', () => {
  const { patterns, lanes, kits, ...made } = instrument();
  const [lane] = lanes.pat1.pad1;
  // One under an LFO that stands still, one without a knob.
  const pad: Pad = { ...kits.kit1.pads.pad1, lfos: [{ ...lfo, depth: 0 }] };
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage(
    {
      ...made,
      kits: { kit1: { ...kits.kit1, pads: { pad1: pad } } },
      patterns: [{ ...patterns[0], chainMode: 'chain' }],
      lanes: { pat1: { pad1: [lane, { ...lane, id: 'lane2', target: 'cc:74' }] } },
    },
    1,
  );
  // The pattern chains to no other, so the music ends after one pass of 2 s, and the 2.2 s below
  // reach past that.
  player.command(1, ['transportPlay', 0, false]);
  const block = new Float32Array(128);
  const values = new Map([controllerId('pb', 0), controllerId('cc', 74)].map((id) => [id, [] as number[]]));
  for (let at = 0; at < 2.2 * RATE; at += 128) {
    player.render(block, block, 128);
    for (const one of player.report()?.midi ?? []) if (one.kind === 'control') values.get(one.control)?.push(one.value);
  }
  for (const told of values.values()) {
    // Rules out that a mere handful of values is in order by chance. Had the lane begun anew, a
    // value near 0 would follow one near the top and break the order.
    expect(told.length).toBeGreaterThan(100);
    // The last one puts it to rest.
    expect(told.slice(0, -1)).toEqual(told.slice(0, -1).sort((a, b) => a - b));
  }
});

test('a lane that jumps with a note has moved the instrument before it begins', () => {
  // Two points share 0.25, so the lane jumps there from 0 to 1. A quarter of 16 steps is step 4,
  // where the only note begins.
  const points = [0, 0, 1, 1].map((v, n) => ({ t: [0, 0.25, 0.25, 0.999][n], v, b: 0 }));
  const lane = { id: 'lane1' as const, stepCount: 16, lengthBeats: 4, snapToSteps: false, points };
  const tracks = {
    pad1: {
      cells: cells(16, { 4: step([60]) }),
      // One has a knob, the other has none.
      lanes: [
        { ...lane, target: 'cc:74' },
        { ...lane, target: 'cc:75' },
      ],
    },
  };
  const made = project({ kits: { kit1: { pad1: { padType: 'midi' } } }, patterns: [{ tracks }] });
  const pad: Pad = { ...made.kits.kit1.pads.pad1, ccControls: [{ id: 'ctrl1', ccNum: 74, value: 64 }] };
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage({ ...made, kits: { kit1: { ...made.kits.kit1, pads: { pad1: pad } } } }, 1);
  player.command(1, ['transportPlay', 0, false]);
  const events = play(player, 1);
  const begins = events.find(({ kind }) => kind === 'noteOn')?.frame;
  // One beat is 24000 frames or 187.5 blocks, so the note begins in the middle of a block.
  expect(begins).toBe(RATE / 2);
  for (const control of [74, 75].map((number) => controllerId('cc', number))) {
    const turned = events.find((one) => one.kind === 'control' && one.control === control && one.value === 127);
    // The jump has to arrive with the note or before it, but by less than 20 ms, which is 960
    // frames.
    expect(turned?.frame).toBeGreaterThan(RATE / 2 - RATE / 50);
    expect(turned?.frame).toBeLessThanOrEqual(RATE / 2);
  }
});

test.each([0, 1, 3, 10])(
  'each first note finds the lanes of its pattern, %i blocks after the stream began',
  (blocks) => {
    const flat = (v: number) => ({
      ...{ id: 'lane1' as const, target: 'cc:74', stepCount: 16, lengthBeats: 4, snapToSteps: false },
      points: [{ t: 0, v, b: 0 }],
    });
    const track = (v: number) => ({ pad1: { cells: cells(16, { 0: step([60]) }), lanes: [flat(v)] } });
    const chain = { chainMode: 'chain', chainNext: 'pat2', patternBeats: 1 } as const;
    const patterns = [
      { ...chain, tracks: track(0) },
      { bpm: 97, tracks: track(1) },
    ];
    const player = new Player(RATE, 1, 2);
    player.goOutside();
    player.stage(project({ kits: { kit1: { pad1: { padType: 'midi' } } }, patterns }), 1);
    const block = new Float32Array(128);
    // Blocks before Play move it to another place in the stream, on which the order of lane and
    // note must not depend.
    for (let n = 0; n < blocks; n++) player.render(block, block, 128);
    player.command(1, ['transportPlay', 0, false]);
    // No controller has the value -1, so a note that comes before any control shows in the result.
    let last = -1;
    const found: number[] = [];
    const events: MidiOut[] = [];
    for (let at = 0; at < RATE; at += 128) {
      player.render(block, block, 128);
      events.push(...(player.report()?.midi ?? []));
    }
    // As they leave: notes wait for their frame.
    for (const event of events
      .map((one, n) => [one, n] as const)
      .sort(([a, n], [b, m]) => a.frame - b.frame || n - m)) {
      if (event[0].kind === 'control') last = event[0].value;
      if (event[0].kind === 'noteOn') found.push(last);
    }
    expect(found).toEqual([0, 127]);
  },
);

// next is where pad1's controller rests while kit2 plays without a lane, stopped where pad3's
// rests after the stop. In the first row kit2's knob at 100 wins over pad1's own 20. In the second
// kit2 has none: pad1 goes back to 20, and pad3 stays at the lane's 127. In the last pad1 is alone
// on channel 2 without a knob and stays at 127, while pad3 prefers its own 100 to pad4's 90.
test.each<[string, { readonly [track: string]: number }, channel: number, next: number, stopped: number]>([
  ['the next kit has a knob for it', { pad1: 20, pad3: 100 }, 1, 100, 100],
  ['only the last kit has one', { pad1: 20 }, 1, 20, 127],
  ['another track of its kit has one', { pad2: 30, pad4: 90 }, 1, 90, 90],
  ['the others play on another channel', { pad2: 30, pad3: 100, pad4: 90 }, 2, 127, 100],
])('a controller of a shared instrument rests where its kit has it: %s', (_, knobs, channel, next, stopped) => {
  const lane = {
    ...{ id: 'lane1' as const, target: 'cc:74', stepCount: 16, lengthBeats: 4, snapToSteps: false },
    points: [{ t: 0, v: 1, b: 0 }],
  };
  const midi = { padType: 'midi' };
  const made = project({
    kits: { kit1: { pad1: midi, pad2: midi }, kit2: { pad3: midi, pad4: midi } },
    patterns: [
      { chainMode: 'chain', chainNext: 'pat2', patternBeats: 1, tracks: { pad1: { lanes: [lane] } } },
      { kitId: 'kit2', chainMode: 'chain', chainNext: 'pat3', patternBeats: 1, tracks: {} },
      { kitId: 'kit2', tracks: { pad3: { lanes: [lane] } } },
    ],
  });
  const withKnobs = (pads: { readonly [track: string]: Pad }) =>
    Object.fromEntries(
      Object.entries(pads).map(([track, pad]): [string, Pad] => {
        // Tracks that the row does not name get no knob, and only pad1 takes the row's channel;
        // the others share channel 1.
        const ccControls = track in knobs ? [{ id: 'ctrl1' as const, ccNum: 74, value: knobs[track] }] : [];
        return [track, { ...pad, ccControls, midi: { ...PAD_MIDI_ABSENT, channel: track === 'pad1' ? channel : 1 } }];
      }),
    );
  const { kit1, kit2 } = made.kits;
  const kits = { kit1: { ...kit1, pads: withKnobs(kit1.pads) }, kit2: { ...kit2, pads: withKnobs(kit2.pads) } };
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage({ ...made, kits }, 1);
  player.command(1, ['transportPlay', 0, false]);
  const last = new Map<string, number>();
  const run = (seconds: number) => {
    for (const one of play(player, seconds)) if (one.kind === 'control') last.set(one.track, one.value);
  };
  // pat1 ends at 0.5 s and pat2 at 1 s, so this stops within pat2, where no lane moves anything.
  // The next 0.8 s end at 1.6 s, within pat3.
  run(0.8);
  // The whole map is compared: the new rest is told under pad1, and nothing yet under kit2's
  // tracks.
  expect([...last]).toEqual([['pad1', next]]);
  run(0.8);
  expect(last.get('pad3')).toBe(127);
  player.command(2, ['transportStop']);
  run(0.1);
  expect(last.get('pad3')).toBe(stopped);
});

test('a flat lane leaves the instrument its own knob until the next pass, or another program', () => {
  const lane = { id: 'lane1' as const, target: 'cc:74', stepCount: 16, lengthBeats: 4, snapToSteps: false };
  const lanes = [{ ...lane, points: [{ t: 0, v: 1, b: 0 }] }];
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage(
    project({ kits: { kit1: { pad1: { padType: 'midi' } } }, patterns: [{ tracks: { pad1: { lanes } } }] }),
    1,
  );
  player.command(1, ['transportPlay', 0, false]);
  // Takes in the lane's first value, so that the counts below begin behind it.
  play(player, 0.1);
  const told = (seconds: number) => play(player, seconds).filter(({ kind }) => kind === 'control').length;
  // The three windows follow each other. The first ends at about 1.9 s, still in the first pass;
  // the second takes in 2 s, where the next pass tells the value once; the third lies behind that.
  expect([told(1.8), told(0.2), told(0.5)]).toEqual([0, 1, 0]);
  player.command(2, ['outsidePatched']);
  // After another program the value is told again, without waiting for a new pass. The last window
  // ends at about 3.7 s, before the pass at 4 s could add one.
  expect([told(0.1), told(1)]).toEqual([1, 0]);
});

test.each([
  ['cc:7', [100]],
  ['cc:74', [100]],
  ['nrpn:300', [12_900]],
  ['cc:1', [100, 0]],
  ['cc:11', [100, 127]],
  ['pb', [12_900, 8192]],
])('%s, which has no knob, stays where a lane has moved it unless instruments know its rest', (target, told) => {
  // Comes to 100 in 7 bits and to 12900 in 14, as 16383 / 127 is 129.
  const points = [{ t: 0, v: 100 / 127, b: 0 }];
  const lane = { id: 'lane1' as const, target, stepCount: 16, lengthBeats: 4, snapToSteps: false, points };
  const made = project({
    kits: { kit1: { pad1: { padType: 'midi' } } },
    patterns: [{ chainMode: 'chain', chainNext: 'pat2', patternBeats: 1, tracks: { pad1: { lanes: [lane] } } }, {}],
  });
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage(made, 1);
  player.command(1, ['transportPlay', 0, false]);
  const events = play(player, 1);
  player.command(2, ['transportStop']);
  events.push(...play(player, 0.1));
  const values = events.flatMap((one) => (one.kind === 'control' ? [one.value] : []));
  // The set keeps different values in the order they were first told. A second one is the rest: 0
  // for cc:1, 127 for cc:11, 8192 for pb. The other three have none, so neither the pattern
  // without lanes nor the stop moves them.
  expect([...new Set(values)]).toEqual(told);
});

test('a note finds the LFO that begins anew with it where it begins', () => {
  // At 97 bpm three steps are about 22268 frames, which is no whole number of blocks, so the notes
  // begin at different places within theirs.
  const tracks = { pad1: { cells: cells(16, { 0: step([60]), 3: step([61]), 6: step([62]), 9: step([63]) }) } };
  const made = project({ kits: { kit1: { pad1: { padType: 'midi' } } }, patterns: [{ bpm: 97, tracks }] });
  // A saw over the full depth makes a late restart plain: the note would find a bend from further
  // along the previous run.
  const anew: LfoDef = { ...lfo, target: 'pb', type: 'retrigger', wave: 'saw', depth: 1 };
  const pad: Pad = { ...made.kits.kit1.pads.pad1, lfos: [anew] };
  const player = new Player(RATE, 1, 2);
  player.goOutside();
  player.stage({ ...made, kits: { kit1: { ...made.kits.kit1, pads: { pad1: pad } } } }, 1);
  player.command(1, ['transportPlay', 0, false]);
  const events = play(player, 2);
  let bend = -1;
  const found: number[] = [];
  // As they leave: notes wait for their frame.
  for (const event of events.toSorted((a, b) => a.frame - b.frame)) {
    if (event.kind === 'control') bend = event.value;
    if (event.kind === 'noteOn') found.push(bend);
  }
  // Step 9 comes at about 1.4 s and the next pass at about 2.5 s, so 2 s hold exactly these four.
  expect(found.length).toBe(4);
  for (const one of found) expect(Math.abs(one - found[0])).toBeLessThan(200);
});

test.each([
  ['the same kit', 'kit1', 'pad1'],
  ['another kit', 'kit2', 'pad2'],
] as const)(
  'an arpeggio for an instrument follows the lanes of its own pattern from the first note on, on %s',
  (_, kitId, pad) => {
    const lane = (v: number) => ({
      ...{ id: 'lane1' as const, target: 'arpVelocity', stepCount: 16, lengthBeats: 4, snapToSteps: true },
      points: [{ t: 0, v, b: 0 }],
    });
    // The note is held for 16 steps, longer than pat1's one beat, so an arpeggio is under way when
    // pat2 begins.
    const held = { cells: cells(16, { 0: step([note(60, { length: 16 })]) }) };
    const made = project({
      kits: {
        kit1: { pad1: { padType: 'midi', arpEnabled: true } },
        kit2: { pad2: { padType: 'midi', arpEnabled: true } },
      },
      patterns: [
        { chainMode: 'chain', chainNext: 'pat2', patternBeats: 1, tracks: { pad1: { ...held, lanes: [lane(0.25)] } } },
        { kitId, tracks: { [pad]: { ...held, lanes: [lane(1)] } } },
      ],
    });
    const player = new Player(RATE, 1, 2);
    player.goOutside();
    player.stage(made, 1);
    player.command(1, ['transportPlay', 0, false]);
    const notes = play(player, 1).flatMap((one) => (one.kind === 'noteOn' ? [one] : []));
    // >= binds tighter than ===, so second chooses the side of frame 24000, where pat2 begins. One
    // note there that still had 0.25 would put a second velocity into the set.
    const velocities = (second: boolean) =>
      new Set(notes.filter(({ frame }) => frame >= RATE / 2 === second).map(({ velocity }) => velocity));
    expect([...velocities(false)]).toEqual([0.25]);
    expect([...velocities(true)]).toEqual([1]);
  },
);

test('a track that becomes an instrument while it sounds rings out', () => {
  // Both documents come from the same fixture, so pad1 keeps its place while it turns from a poly
  // voice with an LFO on its filter into a midi track.
  const inside = instrument();
  const { kit1 } = inside.kits;
  const pad: Pad = {
    ...kit1.pads.pad1,
    params: { padType: 'poly' },
    lfos: [{ ...lfo, type: 'retrigger', target: 'filterFreq' }],
    ccControls: [],
  };
  const player = new Player(RATE, 1, 2);
  player.stage({ ...inside, kits: { kit1: { ...kit1, pads: { pad1: pad } } } }, 1);
  player.command(1, ['trigger', 0, 'pad1', 0, -1, 1, 60, false, -1, '', -1]);
  play(player, 0.1);
  // The change comes 0.1 s into the note. 5 s are left for it to ring out, and a voice that was
  // never let go would still be heard in the block after them.
  player.stage(instrument(), 2);
  play(player, 5);
  const block = new Float32Array(128);
  player.render(block, block, 128);
  expect(Math.max(...block)).toBe(0);
});
