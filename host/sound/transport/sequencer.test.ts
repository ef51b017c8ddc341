/*
 * Plays small made-up projects through a transport and checks which notes come out, at which
 * frame, with which pitch, velocity and flags. Each test builds a project with the fixture's
 * helpers, hands it to a Listener, starts its transport and runs it for a number of frames.
 * Results are read as pairs of frame and pitch, as stretches from start to end, or as the raw
 * events with their arguments. Times are written in multiples of a cell, so that an expected frame
 * can be read off the grid. Only the first group needs no transport: it checks the arithmetic of
 * swing by itself.
 */
import { describe, expect, test } from 'vitest';
import type { ParamMap } from '../../../vocabulary/index';
import { EVENT, NOTE_FLAG } from '../events';
import { CELL, cells, Listener, note, type ProjectSpec, project, step, type TrackSpec } from './fixture';
import { cellPlace, cellTime } from './grid';

/**
 * In frames. A track that sets no steps or beats of its own comes round once in this time.
 */
const BAR = 16 * CELL;

/**
 * A listener whose only pattern has this track on pad1, already playing. What is in `more` is
 * spread last, so kits or patterns given there replace the ones built from `track` and `params` as
 * a whole.
 */
function one(track: TrackSpec, params: ParamMap = {}, more: ProjectSpec = {}): Listener {
  const listener = new Listener(
    project({ kits: { kit1: { pad1: params } }, patterns: [{ tracks: { pad1: track } }], ...more }),
  );
  listener.transport.play(false);
  return listener;
}

describe('where a cell lies', () => {
  test.each([
    [1, 4, 0.5, 1.5],
    [0.5, 4, 0.5, 0.75],
    [1.5, 4, 0.5, 1.75],
    [2, 4, 0.5, 2],
    [2.5, 3, 0.5, 2.5],
    [4, 3, 0.5, 4.5],
    [-0.25, 4, 0.5, -0.125],
    [9.75, 16, 0, 9.75],
  ])('place %f of %i cells swung by %f is at %f', (place, steps, swing, time) => {
    expect(cellTime(place, steps, swing)).toBeCloseTo(time, 12);
    // The two functions must undo each other, before the loop and past its end too.
    expect(cellPlace(time, steps, swing)).toBeCloseTo(place, 12);
  });
});

describe('steps', () => {
  // Three beats against a run of eight: loops begin at beats 0, 3 and 6. The hit due at beat 8
  // falls on the first frame after the run and is not counted.
  test('a track loops over its own beats, whatever the pattern lasts', () => {
    const played = one({ steps: 3, beats: 3, cells: cells(3, { 0: step([60]), 2: step([62]) }) }).run(2 * BAR);
    const beat = 4 * CELL;
    expect(played).toEqual([
      [0, 60],
      [2 * beat, 62],
      [3 * beat, 60],
      [5 * beat, 62],
      [6 * beat, 60],
    ]);
  });

  test('nothing is doubled or lost where a cell ends between two frames', () => {
    const listener = new Listener(
      project({ patterns: [{ bpm: 127, tracks: { pad1: { cells: cells(16, { 0: step([60]), 7: step([61]) }) } } }] }),
      44100,
    );
    listener.transport.play(false);
    const played = listener.run(44100 * 60);
    // About 5208.66 frames, so hardly any cell begins on a whole frame. A minute holds 127 beats
    // or 31.75 loops; the 32nd is cut short only after its cell 7, which makes 64 notes.
    const cell = (44100 * 60) / 127 / 4;
    expect(played.length).toBe(2 * Math.ceil(127 / 4));
    played.forEach(([frame], i) => {
      // Half a frame is what rounding to the nearest may cost. The bound is the same for the last
      // note as for the first, so errors may not add up over the minute.
      expect(Math.abs(frame - (Math.floor(i / 2) * 16 + (i % 2) * 7) * cell)).toBeLessThan(0.51);
    });
  });

  // The first loop has nothing before it, so its early note is held back to frame 0. The third
  // note already belongs to the loop that begins where the run ends.
  test('a note before its cell sounds early, and before the very first cell with it', () => {
    const early = one({ cells: cells(16, { 0: step([note(60, { position: -0.25 })]) }) }).run(2 * BAR);
    expect(early.map(([frame]) => frame)).toEqual([0, BAR - CELL / 4, 2 * BAR - CELL / 4]);
  });

  // The note a quarter cell before the bar line belongs to a second loop that never comes, since
  // the queued pattern takes over there.
  test('an early note of the next loop is not played when another pattern follows', () => {
    const list = cells(16, { 0: step([note(60, { position: -0.25 })]) });
    const listener = new Listener(project({ patterns: [{ tracks: { pad1: { cells: list } } }, {}] }));
    listener.transport.play(false);
    listener.transport.queuePattern('pat2');
    expect(listener.run(2 * BAR)).toEqual([[0, 60]]);
  });

  test('a retriggered note is hit evenly over its length', () => {
    const played = one({ cells: cells(16, { 4: step([note(60, { length: 2, retrigger: 4 })]) }) }).run(BAR);
    expect(played.map(([frame]) => frame)).toEqual([4, 4.5, 5, 5.5].map((cell) => cell * CELL));
  });

  test('cells past the length, inactive entries and chance 0 are silent', () => {
    const list = cells(20, { 1: step([60], { active: false }), 2: step([61], { chance: 0 }), 17: step([62]) });
    expect(one({ cells: list }).run(2 * BAR)).toEqual([]);
  });

  test.each<[string, ParamMap]>([
    ['track', {}],
    ['arpeggiator', { padType: 'poly', arpEnabled: true, arpRatchet: 8 }],
  ])('a hostile %s starts sixteen notes a block and no more', (_, params) => {
    // All 4096 cells share a thousandth of a beat, so far more notes fall due in one block than
    // may start.
    const long = (cell: number) => step([note(60 + (cell % 12), { length: 4096 })]);
    const all = Object.fromEntries(Array.from({ length: 4096 }, (_, cell) => [cell, long(cell)]));
    const listener = one({ steps: 4096, beats: 0.001, cells: cells(4096, all) }, params);
    listener.transport.advance(64);
    expect(listener.starts().length).toBeLessThanOrEqual(16);
    expect(listener.starts().length).toBeGreaterThan(0);
  });
});

describe('chance and conditions', () => {
  test.each([
    ['1 of 2', [0, 2, 4, 6]],
    ['2 of 3', [1, 4, 7]],
    ['not 1 of 4', [1, 2, 3, 5, 6, 7]],
    ['always', [0, 1, 2, 3, 4, 5, 6, 7]],
  ])('%s', (condition, loops) => {
    const played = one({ cells: cells(16, { 0: step([60], { condition }) }) }).run(8 * BAR - 64);
    expect(played.map(([frame]) => frame / BAR)).toEqual(loops);
  });

  // Each visit to the first pattern lasts one loop, at bars 0, 2, 4 and 6. A count that began anew
  // with every visit would never reach its second turn, and nothing would sound.
  test('conditions count on across leaving a pattern and coming back', () => {
    const chained = { chainMode: 'chain', chainRepeat: 1 } as const;
    const tracks = { pad1: { cells: cells(16, { 0: step([60], { condition: '2 of 2' }) }) } };
    const listener = new Listener(
      project({
        patterns: [
          { ...chained, tracks, chainNext: 'pat2' },
          { ...chained, chainNext: 'pat1' },
        ],
      }),
    );
    listener.transport.play(false);
    expect(listener.run(8 * BAR - 64).map(([frame]) => frame / BAR)).toEqual([2, 6]);
  });

  test('a draw depends on nothing but its own place: another cell changes none', () => {
    const dice = step([60], { chance: 50 });
    const alone = one({ cells: cells(16, { 3: dice }) }).run(64 * BAR);
    const beside = one({ cells: cells(16, { 3: dice, 5: step([72], { chance: 50 }) }) }).run(64 * BAR);
    expect(beside.filter(([, pitch]) => pitch === 60)).toEqual(alone);
    // Of 64 loops about 32 should sound. The bounds are wide, but catch a draw that nearly always
    // falls the same way.
    expect(alone.length).toBeGreaterThan(16);
    expect(alone.length).toBeLessThan(48);
  });
});

describe('pitch and ends', () => {
  // 60 goes up to 61, which is not in the scale, and falls back to 60; 64 goes up to 65, which is,
  // and stays.
  test('the lens transposes, then snaps down to the scale; other tracks play as written', () => {
    const spec = { cells: cells(16, { 0: step([60, 64]) }) };
    const kit = { pad1: { pitchMode: 'noteTranspose', padType: 'poly' }, pad2: {} };
    const listener = new Listener(
      project({
        kits: { kit1: kit },
        patterns: [{ transpose: 1, scale: 'major', root: 0, tracks: { pad1: spec, pad2: spec } }],
      }),
    );
    listener.transport.play(false);
    listener.run(64);
    expect(listener.starts().map(([, pitch]) => pitch)).toEqual([60, 65, 60, 64]);
  });

  test('the same pitch ends before it starts again', () => {
    const listener = one({ cells: cells(16, { 0: step([note(60, { length: 8 })]), 2: step([60]) }) });
    listener.run(4 * CELL);
    expect(listener.lengths()).toEqual([
      { pitch: 60, from: 0, to: 2 * CELL },
      { pitch: 60, from: 2 * CELL, to: 3 * CELL },
    ]);
    // The order within one frame matters: an end that came after the start could be taken for the
    // end of the new note.
    const [off, on] = listener.heard.filter(({ frame }) => frame === 2 * CELL);
    expect([off.kind, on.kind]).toEqual([EVENT.noteOff, EVENT.noteOn]);
  });

  test.each([
    ['a mono track plays the lowest of notes that start together', 'mono', undefined, [60]],
    ['unless the step has another machine', 'mono', 'poly', [60, 64, 67]],
    ['which may be a mono one, too', 'poly', 'mono', [60]],
  ] as const)('%s', (_, padType, own, pitches) => {
    const voiceOverride = own && { enabled: true, voice: { params: { padType: own } } };
    const list = cells(16, { 0: step([67, 60, 64], voiceOverride && { voiceOverride }) });
    expect(
      one({ cells: list }, { padType })
        .run(64)
        .map(([, pitch]) => pitch),
    ).toEqual(pitches);
  });

  // The note in cell 0 ends where cell 1 begins, so the second is tied to it. That one is over by
  // cell 2, so the legato note in cell 3 has nothing to carry on from.
  test('legato carries the note that ends exactly there', () => {
    const list = cells(16, { 0: step([60]), 1: step([62], { legato: true }), 3: step([64], { legato: true }) });
    const listener = one({ cells: list }, { padType: 'mono' });
    listener.run(4 * CELL);
    const flags = listener.heard.filter(({ kind }) => kind === EVENT.noteOn).map(({ args }) => args[4]);
    expect(flags).toEqual([0, NOTE_FLAG.legato | NOTE_FLAG.tied, NOTE_FLAG.legato]);
  });

  // An empty override counts as none, but a single parameter or one suppressed target is enough to
  // send the step's own sound along.
  test('a sound of its own that was switched on for a step and says nothing is the track’s', () => {
    const own = (params: ParamMap, more = {}) => ({ voiceOverride: { enabled: true, voice: { params }, ...more } });
    const list = cells(16, {
      0: step([60], own({})),
      1: step([62], own({ gain: 0.5 })),
      2: step([64], own({}, { suppressLfoTargets: ['gain'] })),
    });
    const listener = one({ cells: list });
    listener.run(3 * CELL);
    const notes = listener.heard.filter(({ kind }) => kind === EVENT.noteOn);
    expect(notes.map(({ attachment }) => attachment !== null)).toEqual([false, true, true]);
  });

  test('muted, unsoloed and disabled tracks start nothing, and what sounds is released', () => {
    const spec = { cells: cells(16, { 0: step([note(60, { length: 16 })]) }) };
    const of = (params: ParamMap) =>
      project({ kits: { kit1: { pad1: {}, pad2: params } }, patterns: [{ tracks: { pad1: spec, pad2: spec } }] });
    const listener = new Listener(of({}));
    listener.transport.play(false);
    listener.run(CELL);
    listener.transport.stage(of({ soloed: true }), 2);
    listener.run(BAR + CELL);
    const tracks = listener.heard.filter(({ kind }) => kind === EVENT.noteOn).map(({ args }) => args[0]);
    expect(tracks).toEqual([1, 2, 2]);
    // The long note of the track that lost out to the solo ends within 64 frames of the new
    // project, not at its written end.
    expect(listener.lengths()[0].to).toBeLessThan(CELL + 64);
  });
});

// The roll's second hit and the plain hit share a moment, reached by different sums. Unless both
// round to the same time, the sort cannot put the plain hit first, and the roll's 0.4 could win.
// Twelve and 24 steps give cells that are no exact binary fractions.
test.each([16, 12, 24])('on %i steps a hit under the roll of an earlier step keeps its own velocity', (steps) => {
  for (let cell = 0; cell < steps - 2; cell++) {
    const roll = note(60, { velocity: 0.4, length: 2, retrigger: 2 });
    const hit = note(60, { velocity: 0.9 });
    const listener = one({ steps, cells: cells(steps, { [cell]: step([roll]), [cell + 1]: step([hit]) }) });
    listener.run(BAR);
    const notes = listener.heard.filter(({ kind }) => kind === EVENT.noteOn);
    expect(notes.map(({ args }) => args[3])).toEqual([expect.closeTo(0.4), expect.closeTo(0.9)]);
  }
});

// Forty notes lie on one moment, ten for each pitch. Among equals the highest id sorts first, and
// only that one starts, here from the take with velocity 0.9.
test('a chord that was played into one cell again and again sounds whole, as it was played last', () => {
  const chord = [60, 64, 67, 71];
  const takes = Array.from({ length: 10 }, (_, take) => chord.map((pitch) => note(pitch, { velocity: take / 10 })));
  const listener = one({ cells: cells(16, { 0: step(takes.flat()) }) });
  listener.run(CELL);
  const notes = listener.heard.filter(({ kind }) => kind === EVENT.noteOn);
  expect(notes.map(({ args }) => [args[2], args[3]])).toEqual(chord.map((pitch) => [pitch, expect.closeTo(0.9)]));
});
