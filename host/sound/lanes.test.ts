/*
 * Plays small projects through a Player, or a Table where a lane is swapped under a sounding note,
 * and judges the samples that come out. Loudness in the first 480 frames of a beat shows which
 * value a lane had when the note began, and the steepest step between samples shows a click. Live
 * tests stage a document, send Play and then render on from where the last call ended, so the
 * order of their renders and commands matters. The final test builds a new Player for each offline
 * render and compares the results sample by sample.
 */
import { describe, expect, test } from 'vitest';
import { type CurvePoint, type Lane, PARAM_IDS, type ParamMap, type Project } from '../../vocabulary/index';
import { EVENT } from './events';
import { lane, loudest, steepest, Table } from './fixture';
import { Player, RENDER_QUALITY, RENDER_SEED } from './player';
import { cells, note, project, step } from './transport/fixture';

const RATE = 48000;
/**
 * 24000 frames, which makes a cell 6000 frames and a pattern of 16 cells four beats, or 96000
 * frames.
 */
const BEAT = RATE / 2;

/** A drum that is all attack: what counts is how loud it begins. */
const HIT: ParamMap = {
  padType: 'drum',
  osc1Type: 'square',
  osc1Freq: 500,
  osc1Gain: 0.3,
  osc1FreqEnv: 0,
  voiceDecay: 0.05,
};
const beats = cells(16, { 0: step([60]), 4: step([60]), 8: step([60]), 12: step([60]) });
const points = (...all: readonly (readonly [t: number, v: number, b?: number])[]): CurvePoint[] =>
  all.map(([t, v, b = 0]) => ({ t, v, b }));
/** A kit that presses nothing. */
const open = (document: Project): Project => {
  const kits = Object.entries(document.kits).map(([id, kit]) => [id, { ...kit, fxParams: { insertType: 'none' } }]);
  return { ...document, kits: Object.fromEntries(kits) };
};
const hits = (lanes: readonly Lane[], more: ParamMap = {}): Project =>
  open(
    project({
      kits: { kit1: { pad1: { ...HIT, ...more } } },
      patterns: [{ tracks: { pad1: { cells: beats, lanes } } }],
    }),
  );

function played(player: Player, frames: number): Float32Array {
  const left = new Float32Array(frames);
  // Blocks are 128 frames, and the last may be shorter: a beat is 187 blocks and one of 64 frames.
  // The right channel is thrown away.
  for (let at = 0; at < frames; at += 128) {
    player.render(left.subarray(at, at + 128), new Float32Array(128), Math.min(128, frames - at));
  }
  return left;
}

function live(document: Project, quality = 2): Player {
  const player = new Player(RATE, 1, quality);
  player.stage(document, 1);
  player.command(1, ['transportPlay', 0, false]);
  return player;
}

/** How loud each beat begins. */
const attacks = (sound: Float32Array) =>
  Array.from({ length: sound.length / BEAT }, (_, beat) => loudest(sound, beat * BEAT, beat * BEAT + 480));

describe('the attack of a note has what its lane asks for there', () => {
  // The yardstick for the table below: a first hit with its lane at 0.5.
  const full = attacks(played(live(hits([lane('gain', points([0, 0.5]))])), BEAT))[0];

  test('from the first note after every Play', () => {
    const player = live(hits([lane('gain', points([0, 0]))], { effect2Type: 'delay' }));
    expect(loudest(played(player, BEAT))).toBe(0);
    player.command(2, ['transportStop']);
    // Without the lane the knob's own level is heard, and an echo of it rings on.
    player.command(3, ['trigger', -1, 'pad1', 0, -1, 1, 60, false, -1, 'pat1', -1]);
    expect(loudest(played(player, BEAT / 2))).toBeGreaterThan(0.05);
    player.command(4, ['transportPlay', 0, false]);
    // The first 64 frames are passed over, and the rest may reach 0.001 where the first Play had
    // to be exactly silent, because an echo was ringing before this one.
    expect(loudest(played(player, 480), 64)).toBeLessThan(0.001);
  });

  test('on the last track of a kit that was loaded just now', () => {
    const pads = { pad1: {}, pad2: {}, pad3: {}, pad4: HIT };
    const tracks = { pad4: { cells: beats, lanes: [lane('gain', points([0, 0]))] } };
    expect(loudest(played(live(project({ kits: { kit1: pads }, patterns: [{ tracks }] })), BEAT))).toBe(0);
  });

  // The places are the lane's values on five beats. A lane of 4 beats is read at 0, 0.25, 0.5 and
  // 0.75 and then from its start again, so the slope gives 0, 0.125, 0.25, 0.375, 0. Where two
  // points share a time, the later one counts: 0.1 at 0.25. The lane of 1 beat must give 0.5 each
  // time, though it has fallen to 0 just before. The bend takes the middle of the fall to 0.125,
  // where a straight line would have 0.25.
  test.each([
    ['a slope that turns', points([0, 0], [0.999, 0.5]), 4, [0, 0.125, 0.25, 0.375, 0]],
    ['jumps inside', points([0, 0.5], [0.25, 0.5], [0.25, 0.1], [0.5, 0.1], [0.5, 0.4]), 4, [0.5, 0.1, 0.4, 0.4, 0.5]],
    ['a turn on every beat', points([0, 0.5], [0.999, 0]), 1, [0.5, 0.5, 0.5, 0.5, 0.5]],
    ['a bent fall', points([0, 0.5, 0.5], [0.999, 0]), 2, [0.5, 0.125, 0.5, 0.125, 0.5]],
  ])('with %s', (_, drawn, length, places) => {
    const heard = attacks(played(live(hits([lane('gain', drawn, length)])), 5 * BEAT));
    // Level counts by its square.
    places.forEach((place, beat) => {
      // A place of 0.25 should be heard at (0.25 / 0.5)², a quarter of the yardstick. One digit
      // means within 0.05.
      expect(heard[beat] / full, `beat ${beat + 1}`).toBeCloseTo((place / 0.5) ** 2, 1);
    });
  });
});

/** A held sine, which hears every click, under lanes that change with the patterns. */
const SINE: ParamMap = {
  ...{ padType: 'poly', osc1Type: 'sine', osc1FixedPitch: false, filterType: 'disable' },
  ...{ voiceSustain: 1, voiceAttack: 0.05, osc1Gain: 0.5, gain: 1 },
};

describe('a change of pattern', () => {
  // The first pattern chains to the second, so the change falls at frame 4 * BEAT and the fifth
  // attack is the first under the second lanes.
  const turning = (params: ParamMap, list: typeof beats, first: readonly Lane[], second: readonly Lane[]) =>
    open(
      project({
        kits: { kit1: { pad1: params } },
        patterns: [
          { chainMode: 'chain', chainNext: 'pat2', tracks: { pad1: { cells: list, lanes: first } } },
          { tracks: { pad1: { cells: beats, lanes: second } } },
        ],
      }),
    );
  const flat = (target: string, v: number) => [lane(target, points([0, v]))];

  // Levels are relative to a hit with its lane at 0.5, hence the square times 4: a lane at 0.5
  // gives 1 and one at 0.2 gives 0.16. The 0.8 is the knob's own level on that scale.
  test.each([
    ['from lane to lane', flat('gain', 0.2), flat('gain', 0.5), 0.5 ** 2 * 4],
    ['from a lane to the knob', flat('gain', 0.2), [], 0.8],
    ['from the knob to a lane', [], flat('gain', 0.2), 0.2 ** 2 * 4],
  ])('%s is over when its first note begins', (_, first, second, level) => {
    const heard = attacks(played(live(turning(HIT, beats, first, second)), 5 * BEAT));
    const plain = attacks(played(live(hits(flat('gain', 0.5))), BEAT))[0];
    expect(heard[4] / plain).toBeCloseTo(level, 1);
  });

  test('that is called off in its last moment leaves the first pattern as it was', () => {
    const player = live(turning(HIT, beats, [], flat('gain', 0)));
    const before = attacks(played(player, BEAT))[0];
    // With the beat above, this ends 256 frames before the second pattern, whose lane would
    // silence the hit. After Stop, the 1280 frames run past the moment of the change, and the next
    // Play must still find the knob's level.
    played(player, 3 * BEAT - 256);
    player.command(2, ['transportStop']);
    played(player, 1280);
    player.command(3, ['transportPlay', 0, false]);
    expect(attacks(played(player, BEAT))[0]).toBeCloseTo(before);
  });

  test('does not click under a tone that is held over it, whether or not a note begins there', () => {
    // Eight cells are two beats, so 24 last six: the tone sounds through the change at beat four
    // and beyond the end of the render.
    const tone = cells(16, { 0: step([note(50, { length: 24 })]) });
    for (const second of [cells(16, {}), cells(16, { 0: step([note(33, { velocity: 0.1 })]) })]) {
      const document = turning(SINE, tone, flat('gain', 0.3), flat('gain', 0.5));
      const sound = played(live({ ...document, cells: { ...document.cells, pat2: { pad1: second } } }), 5 * BEAT);
      // The measure is the tone 0.2 seconds after the change, settled at the louder 0.5. A louder
      // sine is steeper, so the quieter part before cannot exceed it without a click.
      const still = steepest(sound, 4 * BEAT + 9600);
      expect(steepest(sound, BEAT, 4 * BEAT + 4800)).toBeLessThan(still * 1.2);
    }
  });
});

test('no lane clicks under a held tone: where it jumps, while it is drawn, or when a hand takes its knob', () => {
  // Two sheer jumps, then a climb, a level stretch and a fall so short that it is almost a jump.
  const stairs = (low: number, high: number) =>
    points([0, low], [0.1, low], [0.1, high], [0.3, high], [0.3, low], [0.5, high], [0.7, high], [0.7001, low]);
  for (const [target, low, high] of [
    ['gain', 0.1, 0.5],
    ['pan', 0, 1],
    ['filterFreq', 0.5, 0.9],
    ['osc1Gain', 0, 0.5],
  ] as const) {
    const table = new Table([{ params: { ...SINE, filterType: 'lowpass' } }]).note(1, 0, 45).lanes([]);
    // This beat is not measured: it holds the attack of the note, and only the steady tone after
    // it can serve as the yardstick.
    table.render(BEAT);
    const still = steepest(table.render(BEAT));
    let loud = steepest(table.lanes([lane(target, stairs(low, high))]).render(4 * BEAT));
    // A new lane every 4800 frames, a tenth of a second, as while someone draws: ramp and stairs
    // in turn under the same note.
    for (let k = 0; k < 20; k++) {
      const drawn = k % 2 ? stairs(low, high) : points([0, high], [0.999, low]);
      loud = Math.max(loud, steepest(table.lanes([lane(target, drawn)]).render(4800)));
    }
    // The hand takes the knob from its lane, and lets it go.
    for (let k = 0; k < 10; k++) {
      // The offset grows by 311 frames a round, up to 2799, so the touch falls at a different
      // place each time and still inside the 4800 frames rendered next. Even rounds send 1, odd
      // ones 0.
      table.core.post(table.core.frame + 311 * k, EVENT.touch, 1, PARAM_IDS[target], 1 - (k % 2));
      loud = Math.max(loud, steepest(table.render(4800)));
    }
    expect(loud, target).toBeLessThan(still * 1.6 + 0.001);
  }
});

// Starts are counted in cells. At 0 the arpeggiator plays once a beat, on cells 0 and 4. The
// second lane jumps a quarter of the way in, at cell 4, and from there on a note starts on each
// cell until the long note ends after cell 7.
test.each([
  // A note that lasts two beats; the knob would play a hit on every cell.
  ['from Play on', points([0, 0]), [0, 4]],
  ['from a jump on', points([0, 0], [0.25, 0], [0.25, 0.3571], [0.999, 0.3571]), [0, 4, 5, 6, 7]],
])('a lane on the Rate of an arpeggiator is heard %s', (_, drawn, expected) => {
  const arp: ParamMap = { padType: 'poly', arpEnabled: true };
  const long = cells(16, { 0: step([note(60, { length: 8 })]) });
  const document = project({
    kits: { kit1: { pad1: arp } },
    patterns: [{ tracks: { pad1: { cells: long, lanes: [lane('arpRate', drawn)] } } }],
  });
  const player = live(document);
  const starts: number[] = [];
  const { post } = player.core;
  // Notes down the frame of each note start and passes the event on, so that the sound is
  // unchanged. The original was taken off its object and needs `call` to find the core again.
  player.core.post = (frame, kind, ...rest) => {
    if (kind === EVENT.noteOn) starts.push(Math.round(frame / 6000));
    return post.call(player.core, frame, kind, ...rest);
  };
  played(player, 2 * BEAT);
  expect(starts).toEqual(expected);
});

test('renders of a song, of its stems, of one pattern and of one track have the same hits to the last bit', () => {
  const wave = points([0, 0.2, 0.6], [0.25, 0.6], [0.25, 0.1], [0.7, 0.5, -0.5], [0.999, 0.3]);
  // The second lane is 3 beats long in a pattern of 4. Lanes count from where their pattern was
  // entered, so a pattern rendered alone can still match its place in the song.
  const lanesOf = (v: number) => [
    lane('gain', wave, 4),
    { ...lane('filterFreq', wave, 3), id: 'lane2' as const },
    { ...lane('pan', points([0, v]), 4), id: 'lane3' as const },
  ];
  const tracks = (v: number) => ({
    pad1: { cells: beats, lanes: lanesOf(v) },
    pad2: { cells: cells(16, { 3: step([60]) }), lanes: lanesOf(1 - v) },
  });
  const document = open(
    project({
      kits: { kit1: { pad1: HIT, pad2: { ...HIT, osc1Freq: 300 } } },
      patterns: [{ tracks: tracks(0.2) }, { tracks: tracks(0.9) }],
      song: [{}, { pattern: 'pat2' }],
    }),
  );
  // Each render has its own Player with the same seed, so nothing carries over from one to the
  // next. The arming call tells how many frames there are.
  const render = (arm: (player: Player) => number, chunk = 4096) => {
    const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
    player.stage(document, 1);
    const frames = arm(player);
    const left = new Float32Array(frames);
    for (let at = 0; at < frames; at += chunk) {
      const count = Math.min(chunk, frames - at);
      player.render(left.subarray(at, at + count), new Float32Array(count), count);
    }
    return left;
  };
  const apart = (one: Float32Array, other: Float32Array) => loudest(one.map((x, n) => x - other[n]));
  const song = render((player) => player.armSong());
  const stems = [0, 1].map((place) => render((player) => player.armStem(null, place)));
  // The second pattern has to sound, or the comparisons below could agree on silence.
  expect(loudest(song, 4 * BEAT)).toBeGreaterThan(0.05);
  // Cutting the render into pieces of 77 frames instead of 4096 must not change a single sample.
  expect(
    apart(
      render((player) => player.armSong(), 77),
      song,
    ),
  ).toBe(0);
  // Not exactly 0, since adding stems that were already rounded to 32 bits rounds differently from
  // the song's own sum.
  expect(
    apart(
      song,
      stems[0].map((x, n) => x + stems[1][n]),
    ),
  ).toBeLessThan(1e-6);
  for (const [pass, pattern] of (['pat1', 'pat2'] as const).entries()) {
    // The first pattern is frames 0 to 96000 of the song, the second 96000 to 192000.
    const part = (sound: Float32Array) => sound.subarray(pass * 4 * BEAT, (pass + 1) * 4 * BEAT);
    expect(
      apart(
        render((player) => player.armPattern(pattern, null)),
        part(song),
      ),
    ).toBe(0);
    expect(
      apart(
        render((player) => player.armPattern(pattern, 'pad1')),
        part(stems[0]),
      ),
    ).toBe(0);
  }
});
