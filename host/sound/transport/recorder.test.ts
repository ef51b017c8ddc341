/*
 * Checks that notes and knob moves made by hand are recorded where the player heard the music. The
 * tests send commands to a transport, run it to a chosen frame and read what the recorder has
 * placed. Some then stage a project that holds the recorded note, and listen to what later passes
 * play. The knob tests also lay points into a curve, directly or through a small store. A command
 * counts at the frame last run to, so time is moved first.
 */
import { describe, expect, test } from 'vitest';
import { chance } from '../../../tests/fixtures/random_edits';
import { type CurvePoint, curveValueAt, PARAM_IDS, type StepList } from '../../../vocabulary/index';
import { EVENT } from '../events';
import { apply, type Command } from './commands';
import { CELL, cells, Listener, note, project, RATE, step } from './fixture';
import type { Recorded, RecordedPoint } from './recorder';
import { layPoint, type TakeStore, Takes } from './take';

const BAR = 16 * CELL;

/**
 * An armed transport that plays pad1's pattern. `more` goes in before Play, so that latency and
 * count-in already hold for the first cell. `at` rounds up to multiples of 64 frames, which is why
 * places are compared with a tolerance.
 */
function take(quantize = false, swing = 0, more: Command[] = []) {
  const listener = new Listener(project({ patterns: [{ tracks: { pad1: { swing } } }] }));
  let number = 0;
  const send = (...commands: Command[]) => {
    for (const command of commands) apply(listener.transport, ++number, command);
  };
  send(['setUiSelection', '', -1, true], ['setRecordConfig', quantize, 0, false], ...more, ['transportPlay', 0, false]);
  const at = (frame: number) => listener.run(Math.ceil(frame / 64) * 64);
  return { listener, send, at, placed: () => listener.transport.recorder.placed };
}

const hit = (pitch: number, lateMs = 0): Command => ['recordNoteOn', 'pad1', pitch, 0.8, lateMs];
const notes = (placed: readonly Recorded[]) => placed.flatMap((one) => (one.kind === 'note' ? [one] : []));

describe('recorded notes', () => {
  // Places are in cells since Play. From 2.875 the next cell is 0.125 away, so the note belongs to
  // cell 3, at a negative position. 15.875 rounds to 16, cell 0 of the next loop. Swing makes cell
  // 1 late, so 1.5 still falls to it.
  test.each([
    ['on the cell it falls in', 2.25, false, 0, 2, 0.25],
    ['on the next one when hardly early', 2.875, false, 0, 3, -0.125],
    ['quantized to the nearest', 2.625, true, 0, 3, 0],
    ['past the last cell on the first of the next loop', 15.875, true, 0, 0, 0],
    ['through swing', 1.5, true, 0.5, 1, 0],
  ])('lands %s', (_, place, quantize, swing, cell, position) => {
    const { send, at, placed } = take(quantize, swing);
    at(place * CELL);
    send(hit(60));
    const [played] = notes(placed());
    expect(played.cell).toBe(cell);
    expect(played.position).toBeCloseTo(position, 1);
  });

  test('latencies are taken off; an implausible one is not', () => {
    const { send, at, placed } = take(true, 0, [['setOutputLatency', CELL]]);
    at(4 * CELL);
    // One cell of output latency and 125 ms, another cell, come off: 4 - 1 - 1 = 2. The 5000 ms
    // are ignored, not clamped, which leaves 4 - 1 = 3.
    send(hit(60, 125), hit(61, 5000));
    expect(notes(placed()).map(({ cell }) => cell)).toEqual([2, 3]);
  });

  test('its length follows the key, or what the latch makes of it; the end of a take stamps what is held', () => {
    const { send, at, placed } = take();
    const lengths = () => placed().flatMap((one) => (one.kind === 'length' ? [Math.round(one.length * 10) / 10] : []));
    send(hit(60));
    at(2 * CELL);
    send(['recordNoteOff', 'pad1', 60], ['recordNoteOff', 'pad1', 60]);
    expect(lengths()).toEqual([2]);
    // The latch holds 62 beyond its key, so the releases below stamp no length. `releaseKbLatched`
    // does at cell 5: 5 - 2 = 3.
    send(['setKbHold', 1], ['trigger', -1, 'pad1', 0, -1, 1, 62, false, -1, 'pat1', -1], hit(62));
    send(['noteOff', -1, 'pad1', 0, 62], ['recordNoteOff', 'pad1', 62]);
    at(5 * CELL);
    send(['releaseKbLatched'], hit(64));
    at(6 * CELL);
    send(['recordEndAll'], ['recordNoteOff', 'pad1', 64]);
    expect(lengths()).toEqual([2, 3, 1]);
  });

  test('where the music jumps behind a master it lies in what was heard when the key was pressed', () => {
    const { listener, send, at, placed } = take(false, 0, [['setOutputLatency', CELL]]);
    at(12 * CELL);
    listener.transport.master.position(5);
    // The ear is a cell behind. At 16.5 it hears 15.5, before the jump; at 17.5 it hears what ran
    // at 16.5, by then cell 8.5.
    for (const [n, place] of [16.5, 17.5].entries()) {
      at(place * CELL);
      send(hit(60 + n));
    }
    expect(notes(placed()).map(({ cell, position }) => cell + position)).toEqual([
      expect.closeTo(15.5, 1),
      expect.closeTo(8.5, 1),
    ]);
  });

  // All three fall to cell 2, yet the length counts from the press: 1.6 to 2.1 is 0.5, while from
  // cell 2 it would be 0.1.
  test.each([1.6, 2, 2.4])('quantized it lasts as long as the key was held, pressed at %f', (place) => {
    const { send, at, placed } = take(true);
    at(place * CELL);
    send(hit(60));
    at((place + 0.5) * CELL);
    send(['recordNoteOff', 'pad1', 60]);
    expect(placed()).toMatchObject([{ cell: 2 }, { kind: 'length', length: expect.closeTo(0.5, 1) }]);
  });

  test.each([
    ['as it was played', false, 1.2],
    ['quantized', true, 2],
  ])('just before a row that begins inside a cell, it sounds in that row: %s', (_, quantize, place) => {
    // The second row starts at cell 4 of the run, 0.3 beats or 1.2 cells into pat2. A key at 3.9
    // goes to that entry, or quantized to 2, the first whole cell behind it.
    const spec = (list: StepList) =>
      project({
        patterns: [{ patternBeats: 1 }, { tracks: { pad1: { cells: list } } }],
        song: [{}, { pattern: 'pat2', offset: 0.3, beats: 1, repeats: 2 }],
      });
    const listener = new Listener(spec([]));
    const { transport } = listener;
    const play: Command[] = [
      ['setUiSelection', '', -1, true],
      ['setRecordConfig', quantize, 0, false],
      ['transportPlay', 0, true],
    ];
    for (const [number, command] of play.entries()) apply(transport, number, command);
    listener.run(3.9 * CELL);
    apply(transport, 4, hit(60));
    listener.run(5 * CELL);
    const [{ pattern, cell, position }] = notes(transport.recorder.placed);
    expect([pattern, cell + position]).toEqual(['pat2', expect.closeTo(place)]);
    // By cell 5 the row's first pass is beyond both places. The second starts at cell 8, again
    // from 1.2, so the note sounds at 8, or at 8 + 2 - 1.2 = 8.8.
    transport.stage(spec(cells(16, { [cell]: step([note(60, { position })]) })), 2);
    expect(listener.run(12 * CELL)).toEqual([[Math.round((8 + place - 1.2) * CELL), 60]]);
  });

  test.each([
    ['the next one, when that is nearer', 0, 'pat2', 0],
    ['its own, when the next row begins too far from a cell', 0.3, 'pat1', 2],
  ])('a last cell that the row cuts off: a quantized note goes to %s', (_, offset, pattern, cell) => {
    // Three steps to a beat are 1.33 cells each: the last begins at 2.67, and the row ends at 3.
    // The key at 2.95 is 0.28 from that step, but 0.05 from the next row's cell 0. With offset 0.3
    // that row enters at 1.2, its next whole cell comes only at 3.8, and the old step is nearer.
    const listener = new Listener(
      project({
        patterns: [{ tracks: { pad1: { steps: 3, beats: 1 } } }, {}],
        song: [{ beats: 0.75 }, { pattern: 'pat2', offset, beats: 2 }],
      }),
    );
    const { transport } = listener;
    const send = (command: Command) => apply(transport, 1, command);
    send(['setUiSelection', '', -1, true]);
    send(['setRecordConfig', true, 0, false]);
    send(['transportPlay', 0, true]);
    listener.run(2.95 * CELL);
    send(hit(60));
    listener.run(5 * CELL);
    expect(notes(transport.recorder.placed)).toMatchObject([{ pattern, cell, position: 0 }]);
  });

  test.each([
    ['song', true, {}],
    ['chain', false, { chainMode: 'chain' }],
  ] as const)(
    'what is heard when a %s has ended goes into its last cells, and later keys nowhere',
    (_, song, chain) => {
      const listener = new Listener(project({ patterns: [{ patternBeats: 1, ...chain }], song: [{}] }));
      const { transport } = listener;
      const send = (...commands: Command[]) => {
        for (const command of commands) apply(transport, 1, command);
      };
      send(['setUiSelection', '', -1, true], ['setRecordConfig', true, 0, false], ['setOutputLatency', 2 * CELL]);
      send(['transportPlay', 0, song]);
      // With two cells of latency, 4.1 and 5.1 are heard as 2.1 and 3.1. 5.9 is heard as 3.9 and
      // would round to 4, but nothing follows, so it stays in cell 3. 6.1 is heard as 4.1, past
      // the end, and is dropped.
      for (const place of [4.1, 5.1, 5.9, 6.1]) {
        listener.run(place * CELL);
        send(hit(60 + Math.floor(place)), ['recordNoteOff', 'pad1', 60 + Math.floor(place)]);
      }
      expect(transport.playing).toBe(false);
      expect(notes(transport.recorder.placed).map(({ cell, note: pitch }) => [cell, pitch])).toEqual([
        [2, 64],
        [3, 65],
        [3, 65],
      ]);
    },
  );

  test('it is silent in the loop it was played in, and sounds in the next', () => {
    const { listener, send, at, placed } = take(true);
    at(3.75 * CELL);
    send(hit(60));
    const [{ cell, position }] = notes(placed());
    const list = cells(16, { [cell]: step([note(60, { position })]) });
    // The document has the note while cell 4 is still ahead. The hand has already sounded it, so
    // it first plays a loop later.
    listener.transport.stage(project({ patterns: [{ tracks: { pad1: { cells: list } } }] }), 2);
    expect(listener.run(2 * BAR)).toEqual([[BAR + 4 * CELL, 60]]);
  });

  test('under a key that is held over the loop it sounds for all of the next, too', () => {
    const { listener, send, at } = take(true);
    at(4 * CELL);
    send(hit(60));
    const list = cells(16, { 4: step([note(60)]) });
    listener.transport.stage(project({ patterns: [{ tracks: { pad1: { cells: list } } }] }), 2);
    at(1.5 * BAR);
    // The document has yet to hear how long it was.
    send(['recordNoteOff', 'pad1', 60]);
    at(3 * BAR);
    // At 16 + 4 = 20 the key is still down, and the note lasts a whole loop, although the key
    // comes up at 24. At 36 it is up, and the document's own length counts: one cell.
    const lengths = listener.lengths().map(({ from, to = 0 }) => [from / CELL, (to - from) / CELL]);
    expect(lengths).toEqual([
      [20, 16],
      [36, 1],
    ]);
  });

  test('a count-in keeps what is played just before the first cell, and only that', () => {
    // Cell 0 begins at BAR. A key a quarter of a cell early is kept and moved onto it, at position
    // 0 instead of -0.25.
    const { send, at, placed } = take(false, 0, [['setMetronomeConfig', true, true, 1, true]]);
    at(BAR - 2 * CELL);
    send(hit(60));
    at(BAR - CELL / 4);
    send(hit(61));
    expect(notes(placed()).map(({ note: pitch, cell, position }) => [pitch, cell, position])).toEqual([[61, 0, 0]]);
  });

  test('nothing is recorded while stopped or disarmed', () => {
    const { send, placed } = take();
    send(['setUiSelection', '', -1, false], hit(60), ['setUiSelection', '', -1, true], ['transportStop'], hit(60));
    expect(placed()).toEqual([]);
  });
});

describe('recorded knobs', () => {
  const turn = (value: number): Command => ['recordParamPoint', 'pad1', PARAM_IDS.filterFreq, value];

  test('points lie on the taper and in the loop; the lane yields until the stroke ends', () => {
    const { listener, send, at, placed } = take();
    send(turn(20));
    at(8 * CELL);
    send(turn(20000), ['recordParamEnd', 'pad1', PARAM_IDS.filterFreq]);
    // 20 and 20000 come out as 0 and 1. The second point holds the old value until just before the
    // leap; without it the curve would slope from 0 to 1 over eight cells in which the knob
    // rested.
    expect(placed()).toMatchObject([
      { target: 'filterFreq', t: 0, v: 0, since: null, steps: 16, beats: 4 },
      { t: expect.closeTo(0.49), v: 0, since: 0, held: expect.closeTo(0.49) },
      { target: 'filterFreq', t: 0.5, v: 1, since: expect.closeTo(0.49) },
      { kind: 'lift' },
    ]);
    expect(listener.heard.filter(({ kind }) => kind === EVENT.touch).map(({ args }) => args[2])).toEqual([1, 0]);
  });

  test('where the output comes later from one moment to the next, a stroke waits and never goes back', () => {
    const { listener, send, at, placed } = take();
    at(8 * CELL);
    send(turn(20));
    // With a cell more of latency the ear is at 7.5 when the run is at 8.5, behind the point
    // already placed at 8. The stroke stays at 8 / 16 = 0.5.
    listener.transport.recorder.outputLatency += CELL;
    at(8.5 * CELL);
    send(turn(20000));
    expect(placed()).toMatchObject([{ t: 0.5 }, { t: 0.5, since: 0.5 }]);
  });

  test('a knob let go after Stop is moved by its lane again at the next Play', () => {
    // No command lifts the touch here, so Stop itself has to give the parameter back to its lane.
    const { listener, send } = take();
    send(['setParamTouch', -2, 'pad1', PARAM_IDS.gain, 1], ['transportStop']);
    const last = listener.heard.filter(({ kind }) => kind === EVENT.touch || kind === EVENT.untouch).at(-1);
    expect(last?.kind).toBe(EVENT.untouch);
  });

  const lane: CurvePoint[] = [0, 0.25, 0.5, 0.75].map((t) => ({ t, v: 0.5, b: 0 }));
  // `since` is where the sweep to `t` comes from, null for a stroke's first point. `near` is the
  // distance beside a sweep at which the old curve is pinned.
  const point = (t: number, since: number | null, overdub = false): RecordedPoint => ({
    ...{ kind: 'point', stroke: 1, pattern: 'pat1', track: 'pad1', target: 'gain', steps: 16, beats: 4 },
    ...{ t, v: 1, since, near: 0.01, overdub, controller: false },
  });
  const laid = (strokes: RecordedPoint[]) =>
    strokes.reduce<readonly CurvePoint[]>((old, one) => layPoint(old, one), lane).map(rounded);
  const rounded = ({ t, v }: CurvePoint) => [Math.round(t * 100) / 100, v];

  test('a stroke replaces what it sweeps and keeps the rest in shape', () => {
    // 0.25 and 0.5 are swept away. 0.19 and 0.61 pin the old value; without them the curve would
    // slope into the stroke from 0 and 0.75.
    expect(laid([point(0.2, null), point(0.4, 0.2), point(0.6, 0.4)])).toEqual([
      ...[0, 0.19].map((t) => [t, 0.5]),
      ...[0.2, 0.4, 0.6].map((t) => [t, 1]),
      ...[0.61, 0.75].map((t) => [t, 0.5]),
    ]);
  });

  test('a stroke over the end of the loop sweeps both sides', () => {
    // The way from 0.7 to 0.3 leads over the end, so 0.75, 0 and 0.25 go, and 0.5 stays.
    expect(laid([point(0.7, null), point(0.3, 0.7)])).toEqual([
      [0.3, 1],
      [0.31, 0.5],
      [0.5, 0.5],
      [0.69, 0.5],
      [0.7, 1],
    ]);
  });

  // One lane in memory. Tests set `points` back by hand, as an undo would, while `takes` lives on
  // from one `drain` to the next and keeps what it knows of the strokes.
  class LaneStore implements TakeStore {
    private readonly takes = new Takes();
    constructor(public points: readonly CurvePoint[]) {}
    recordNote = () => null;
    recordNoteLength = () => 0;
    recordLanePoints(...[, , , change]: Parameters<TakeStore['recordLanePoints']>) {
      this.points = change(this.points);
      return 1;
    }
    drain(recorded: readonly Recorded[]): void {
      this.takes.drain(recorded, this);
    }
  }

  // An empty lane has no old curve to return to, so the last value lasts round the loop to just
  // before the sweep: 0.8 at 0.19, or 0.3 at 0.59.
  test.each([
    ['within the loop', [0.2, 0.5, 0.8], [0.19, 0.2, 0.5, 0.8], [0.8, 0.2, 0.5, 0.8]],
    ['over its end', [0.6, 0.9, 0.3], [0.3, 0.59, 0.6, 0.9], [0.3, 0.3, 0.6, 0.9]],
  ])('the first sweep of a lane, %s, stays where the hand has left it', (_, places, at, values) => {
    const store = new LaneStore([]);
    const swept = places.map((t, n) => ({ ...point(t, n === 0 ? null : places[n - 1]), v: t }));
    store.drain([...swept, { kind: 'lift', stroke: 1 }]);
    expect(store.points.map(rounded)).toEqual(at.map((t, n) => [t, values[n]]));

    // What was taken back while the hand was still on the knob does not return as it lets go.
    store.points = [];
    store.drain(swept);
    store.points = [];
    store.drain([{ kind: 'lift', stroke: 1 }]);
    expect(store.points).toEqual([]);
  });

  // With a cell of latency the turn at 5 is heard at 4, and 4 / 16 = 0.25; Stop at 9 is heard at
  // 8, which is 0.5. Where a pattern follows, the stroke closes in pat1 and leaves no point in the
  // next.
  test.each<[string, Command, number, number]>([
    ['up to what is heard as the music stops', ['transportStop'], 9 * CELL, 0.5],
    ['to the end of a pattern that another follows', ['transportQueuePattern', 'pat2'], BAR, 0.999],
  ])('a value that is held is recorded %s', (_, command, at, t) => {
    const listener = new Listener(project({ patterns: [{}, {}] }));
    const { recorder } = listener.transport;
    recorder.armed = true;
    recorder.outputLatency = CELL;
    apply(listener.transport, 1, ['transportPlay', 0, false]);
    listener.run(5 * CELL);
    apply(listener.transport, 2, turn(20));
    listener.run(at);
    apply(listener.transport, 3, command);
    listener.run(at + BAR);
    expect(recorder.placed).toMatchObject([
      { pattern: 'pat1', t: expect.closeTo(0.25) },
      { pattern: 'pat1', t: expect.closeTo(t), lifts: true },
      { kind: 'lift' },
    ]);
  });

  test('a hold finds its sweep in other states, and no curve that only begins with the same value', () => {
    const store = new LaneStore(lane);
    store.drain([{ ...point(0, null), v: 0.5 }]);
    const swept = store.points;
    // A hold brings no new value: it says that 0.5 lasted from 0 to 0.6 and that the hand let go
    // there.
    const hold: RecordedPoint = { ...point(0.6, 0), v: 0.5, held: 0.6, lifts: true };
    const after = [lane, swept].map((points) => {
      store.points = points;
      store.drain([hold]);
      return store.points.length;
    });
    expect(after).toEqual([lane.length, 4]);
    // In a new audio thread the numbers of the strokes begin anew.
    store.drain([
      { kind: 'lift', stroke: 1 },
      { ...point(0, null), v: 0.5 },
    ]);
    store.points = swept;
    store.drain([hold]);
    // The very same array: the hold now belongs to the new stroke 1, but `swept` came from the old
    // one, so it stays untouched.
    expect(store.points).toBe(swept);
  });

  test('a knob that is let go before the music begins records nothing, one that is held what is heard', () => {
    const { send, at, placed } = take();
    send(turn(20), turn(20000), ['recordParamEnd', 'pad1', PARAM_IDS.filterFreq]);
    expect(placed()).toEqual([{ kind: 'lift', stroke: 1 }]);
    // Only the later value is still set when the music begins, so the stroke starts with 1, not 0.
    send(turn(20), turn(20000));
    at(4 * CELL);
    send(['recordParamEnd', 'pad1', PARAM_IDS.filterFreq]);
    expect(placed().slice(1)).toMatchObject([
      { t: 0, v: 1, since: null },
      { t: 0.25, v: 1, since: 0 },
      { kind: 'lift' },
    ]);
  });

  test('a sweep that is taken back under the hand begins anew where it goes on', () => {
    const store = new LaneStore(lane);
    store.drain([point(0.1, null), point(0.3, 0.1)]);
    store.points = lane;
    // The point claims to sweep from 0.3, but that sweep is gone from the curve. Were it believed,
    // the old point at 0.5 would be lost; so the stroke starts at 0.6.
    store.drain([point(0.6, 0.3)]);
    const kept = [0, 0.25, 0.5, 0.59, 0.61, 0.75].map((t) => [t, 0.5]);
    expect(store.points.map(rounded)).toEqual([...kept.slice(0, 4), [0.6, 1], ...kept.slice(4)]);
  });

  // Random strokes against a plain model: `heard` holds the value last heard in each hundredth of
  // a second of the two-second loop, and the recorded curve has to play the same. The message
  // names the failing seed.
  test('the next loop plays what was heard under the hand, however long it rested', () => {
    const HUNDREDTH = RATE / 100;
    for (let seed = 1; seed <= 90; seed++) {
      const random = chance(seed);
      const pick = (most: number) => Math.floor(random() * most);
      const { listener, send, placed } = take();
      const store = new LaneStore(seed % 3 ? lane.map((old) => ({ ...old, v: random() })) : []);
      const heard = Array.from({ length: 200 }, (_, n) => curveValueAt(store.points, n / 200));
      const wait = (hundredths: number, v?: number) => {
        const from = listener.transport.now;
        listener.run(from + hundredths * HUNDREDTH);
        if (v === undefined) return;
        for (let at = from; at < listener.transport.now; at += 64) heard[Math.floor(at / HUNDREDTH) % 200] = v;
      };
      for (let stroke = 0; stroke < 2; stroke++) {
        wait(10 + pick(200));
        let v = 0;
        for (let moves = 1 + pick(9); moves > 0; moves--) {
          v = random();
          send(['recordParamPoint', 'pad1', PARAM_IDS.pan, v * 2 - 1]);
          // Two rests in three last 1 to 4 hundredths, the others up to 500, which is two and a
          // half loops.
          wait(1 + pick(pick(3) ? 4 : 500), v);
        }
        send(['recordParamEnd', 'pad1', PARAM_IDS.pan]);
        // On a lane that began empty, places not yet swept take the value at which the hand let
        // go.
        for (const [at, old] of heard.entries()) heard[at] = old ?? v;
      }
      store.drain(placed());
      for (const at of heard.keys()) {
        // Edges may lie slightly off, so the curve only has to stay within the values heard up to
        // four hundredths away, give or take 0.02.
        const near = [-4, -3, -2, -1, 0, 1, 2, 3, 4].map((by) => heard[(at + by + 200) % 200]!);
        const plays = curveValueAt(store.points, (at + 0.5) / 200);
        expect(plays, `seed ${seed}, ${at}`).toBeGreaterThan(Math.min(...near) - 0.02);
        expect(plays, `seed ${seed}, ${at}`).toBeLessThan(Math.max(...near) + 0.02);
      }
    }
  });

  test('overdub joins the old points', () => {
    // 0.6 - 0.4 is 0.2, so a hold of 1.2 spans a whole loop more. Still nothing is swept or
    // pinned: four old points and three new make 7.
    const held = { ...point(0.6, 0.4, true), held: 1.2 };
    expect(laid([point(0.2, null, true), point(0.4, 0.2, true), held]).length).toBe(7);
  });
});
