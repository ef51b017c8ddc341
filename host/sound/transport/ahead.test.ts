/*
 * Plays small projects through a transport in blocks of 64 frames and checks the MIDI events that
 * leave for outside instruments: their frames, their order and how long before their frame they
 * leave. Tests of the first group alternate between running up to a frame and staging an edit, a
 * cue or a Stop there, so the order of these calls is the scenario itself. What leaves is gathered
 * block by block together with the time of leaving, and the assertions read notes, ends, clocks or
 * programs out of that one list. The second group leaves the scout idle and drives the transport
 * by the start, stop, position and pulses of an outside master, comparing beats and song rows.
 */
import { describe, expect, test } from 'vitest';
import type { Project, TrackId } from '../../../vocabulary/index';
import { Ahead } from './ahead';
import { apply } from './commands';
import { CELL, cells, Listener, note, project, RATE, step } from './fixture';
import type { MidiOut } from './notes';
import { trailOf } from './playhead';

/** A transport with its scout, and all that left for instruments with the moment at which it left. */
class Desk {
  readonly listener: Listener;
  readonly ahead: Ahead;
  /**
   * Kept in order of leaving, which need not be the order of frames. `at` is the start of the
   * block in which an event left, so `event.frame - at` is its lead.
   */
  readonly left: { readonly event: MidiOut; readonly at: number }[] = [];

  constructor(document: Project) {
    this.listener = new Listener(document);
    this.ahead = new Ahead(this.listener.transport, () => Number.NaN);
  }

  /**
   * `frames` is a point in time counted from the beginning, not a length: a point that has been
   * reached already does nothing. Time moves in blocks of 64, so the run may end up to 63 frames
   * later, as 22,000 ends at 22,016.
   */
  run(frames: number): this {
    const { transport } = this.listener;
    while (transport.now < frames) {
      // Read before the block is worked out, since advancing moves `now`.
      const at = transport.now;
      this.ahead.advance(64);
      // Emptying both queues in every round keeps an event from being counted again in the next
      // one. What has to go at once is put before what the scout releases.
      const left = [...transport.outlet.atOnce.splice(0), ...this.ahead.leaving.splice(0)];
      this.left.push(...left.map((event) => ({ event, at })));
    }
    return this;
  }

  /**
   * Pairs of frame and pitch, in order of leaving. Frames are rounded because many tempi put a
   * sixteenth between two frames.
   */
  notes(kind = 'noteOn') {
    return this.left.flatMap(({ event }) =>
      event.kind === kind && 'note' in event ? [[Math.round(event.frame), event.note]] : [],
    );
  }
}

/** The first track is sent so many ms later. */
function sent(document: Project, delay: number): Project {
  // Touches pad1 of kit1 alone and copies what lies above it, so the project passed in can be used
  // again with another delay. A negative delay sends the track early; at 48 frames a ms, -500 is
  // 24,000 frames.
  const { kit1 } = document.kits;
  const midi = { delay } as never;
  const pads = { ...kit1.pads, pad1: { ...kit1.pads.pad1, midi } };
  return { ...document, kits: { ...document.kits, kit1: { ...kit1, pads } } };
}

/**
 * At 120 beats a minute a cell is 6,000 frames, so these four begin at 0, 24,000, 48,000 and
 * 90,000.
 */
const four = cells(16, { 0: step([60]), 4: step([62]), 8: step([64]), 15: step([65]) });
/**
 * Of the two tracks only pad1 is a MIDI one. Both play the same cells below, so a note of pad2
 * that slipped out would show as a double.
 */
const keys = { kits: { kit1: { pad1: { padType: 'midi' }, pad2: {} } } };
const tracks = { pad1: { cells: four }, pad2: { cells: four } };

describe('what outside instruments play', () => {
  // The last column holds when the notes of cells 4, 5, 9 and 10 end. Without the arpeggiator,
  // cell 4 would sound from 24,000 to 36,000 but is cut by the mute at 27,008; cell 5 has left for
  // 30,000 and ends one frame after it begins; cells 9 and 10 last their two cells, to 66,000 and
  // 72,000. With it a note lasts half a cell, so cell 4 has ended by itself at 27,000.
  test.each([
    ['alone', 0, false, [27_008, 30_001, 66_000, 72_000]],
    ['beside an early one', -1000, false, [27_008, 30_001, 66_000, 72_000]],
    ['beside an early one, with an arpeggiator', -1000, true, [27_000, 30_001, 57_000, 63_000]],
  ])('a muted track is silent and back at once, %s', (_, delay, arpEnabled, ends) => {
    const length = arpEnabled ? 1 : 2;
    // Each cell has a pitch of its own, 40 plus its number, so a pitch in the results names the
    // cell it came from.
    const line = Object.fromEntries(
      Array.from({ length: 16 }, (_, cell) => [cell, step([note(40 + cell, { length })])]),
    );
    // The delay goes to pad1, which has no notes here: it matters only as the neighbour of pad2,
    // the track that is muted.
    const make = (muted: boolean) =>
      sent(
        project({
          kits: { kit1: { pad1: { padType: 'midi' }, pad2: { padType: 'midi', muted, arpEnabled } } },
          patterns: [{ tracks: { pad2: { cells: cells(16, line) } } }],
        }),
        delay,
      );
    const desk = new Desk(make(false));
    const { transport } = desk.listener;
    transport.play(false);
    desk.run(4.5 * CELL);
    transport.stage(make(true), 2);
    desk.run(8.5 * CELL);
    transport.stage(make(false), 3);
    // Ends at 90,048, after cell 15 at 90,000 and before the next round's first note, due at
    // 96,000, can leave.
    desk.run(15 * CELL);
    // What is due in the next tenth of a second has left when the track is muted, and still comes when it is back.
    const heard = [0, 1, 2, 3, 4, 5, 9, 10, 11, 12, 13, 14, 15];
    expect(desk.notes()).toEqual(heard.map((cell) => [cell * CELL, 40 + cell]));
    // What sounds or has left ends, and afterwards notes are as long as ever.
    const endOf = (pitch: number) => desk.notes('noteOff').find(([, other]) => other === pitch)?.[0];
    // Pitches don't repeat within this run, so the first end found for a pitch is the end of its
    // one note.
    expect([44, 45, 49, 50].map(endOf)).toEqual(ends);
  });

  test('a muted track that is back with a Stop plays nothing more', () => {
    const make = (muted: boolean) =>
      project({ kits: { kit1: { pad1: { padType: 'midi', muted } } }, patterns: [{ tracks }] });
    const desk = new Desk(make(true));
    const { transport } = desk.listener;
    transport.play(false);
    desk.run(3.5 * CELL);
    // Frame 21,056 is less than 4,800 before the note at 24,000, so that note would have left by
    // now had the track been heard. The Stop comes before the unmuting, and both fall between the
    // same two blocks.
    transport.stop();
    transport.stage(make(false), 2);
    desk.run(8 * CELL);
    expect(desk.notes()).toEqual([]);
  });

  test.each([
    ['a loop', project({ ...keys, patterns: [{ tracks, patternBeats: 2 }] }), false],
    [
      'an arpeggio',
      project({ kits: { kit1: { pad1: { padType: 'midi', arpEnabled: true } } }, patterns: [{ tracks }] }),
      false,
    ],
    [
      'a song over two tempi',
      project({
        ...keys,
        patterns: [{ tracks }, { tracks, bpm: 170, patternBeats: 3 }],
        song: [{ beats: 2.5 }, { pattern: 'pat2', repeats: 2, offset: 1 }, {}],
      }),
      true,
    ],
  ])('%s leaves early, and as it would be heard', (_, document, song) => {
    // The measure for the scout: the same project played by a transport alone, its notes taken
    // straight from the outlet.
    const plain = new Listener(document);
    plain.transport.play(song);
    plain.run(400_000);
    const heard = plain.transport.outlet.midi.flatMap((event) =>
      event.kind === 'noteOn' ? [[event.frame, event.note]] : [],
    );
    const desk = new Desk(document);
    desk.listener.transport.play(song);
    desk.run(400_000);
    // Both runs stop at 400,000, but the scout has then sent notes that lie up to a tenth of a
    // second further on. Cutting both lists at 395,000 keeps to the part that both have covered.
    expect(desk.notes().filter(([frame]) => frame < 395_000)).toEqual(heard.filter(([frame]) => frame < 395_000));
    // The end of it all may be called off.
    const told = desk.left.filter(({ event }) => event.frame > 10_000 && event.kind !== 'stop');
    const early = told.map(({ event, at }) => event.frame - at);
    // The lead aimed at is a tenth of a second, 4,800 frames. The upper bound allows one block of
    // 64 more, as events leave by blocks.
    expect(Math.min(...early)).toBeGreaterThan(4700);
    expect(Math.max(...early)).toBeLessThan(4864);
  });

  test.each([
    ['pad1', 0],
    ['pad2', 4800],
  ] as const)('ends leave as early as notes, but for those that a hand on %s may play before', (track, early) => {
    const desk = new Desk(project({ ...keys, patterns: [{ tracks }] }));
    const { transport } = desk.listener;
    // The key is pressed before the pattern starts and is not let go, so a hand is on that track
    // during the whole run. On pad1, the track under test, ends must wait until they are due; on
    // pad2 they may go 4,800 frames ahead.
    apply(transport, 1, ['trigger', -1, track, 0, 100, 1, 67, false, -1, 'pat1', -1]);
    desk.run(1000);
    transport.play(false);
    desk.run(90_000);
    const ends = desk.left.flatMap(({ event, at }) => (event.kind === 'noteOff' ? [event.frame - at] : []));
    // Guards the loop below, which would pass without checking anything if there were no ends.
    expect(ends.length).toBeGreaterThan(2);
    for (const one of ends.slice(-2)) expect(Math.abs(one - early)).toBeLessThan(100);
  });

  test('a note that is over before the next one begins is told to end before that, however busy the page is then', () => {
    // A note lasts 0.4 of a cell, 2,400 frames of 6,000. The second note, due at 6,000, leaves
    // about frame 1,200; an end held back until its own frame 2,400 would therefore leave after
    // it.
    const line = Array.from({ length: 16 }, (_, n) => [n, step([note(40 + n, { length: 0.4 })])] as const);
    const desk = new Desk(
      project({ ...keys, patterns: [{ tracks: { pad1: { cells: cells(16, Object.fromEntries(line)) } } }] }),
    );
    desk.listener.transport.play(false);
    desk.run(90_000);
    const kinds = desk.left.flatMap(({ event }) => (/^note/.test(event.kind) ? [event.kind] : []));
    // Order of leaving is what counts here, not frames: beginnings and ends must alternate
    // strictly, starting with a beginning.
    expect(kinds).toEqual(kinds.map((_, n) => (n % 2 ? 'noteOff' : 'noteOn')));
  });

  test('edits, cues and other tempi neither drop nor double a note', () => {
    const document = project({
      ...keys,
      patterns: [{ tracks }, { tracks: { pad1: { cells: cells(16, { 0: step([40]) }) } } }],
    });
    const desk = new Desk(document);
    const { transport } = desk.listener;
    transport.play(false);
    for (let at = 3000; at < 90_000; at += 1700) {
      desk.run(at);
      // A copy with the same content: a new object to the transport, but nothing in it that could
      // change what is played.
      transport.stage({ ...document }, at);
    }
    // So near to the boundary that the first note of the next round has left already: the pattern's own comes with it.
    desk.run(94_000);
    transport.queuePattern('pat2');
    desk.run(200_000);
    // At 94,016 the pattern had less than 4,800 frames to go, so the 60 at 96,000 had left before
    // the cue. The 40 at the same frame belongs to the cued pattern, which comes round again 16
    // cells later, at 192,000.
    expect(desk.notes()).toEqual([
      [0, 60],
      [24000, 62],
      [48000, 64],
      [90000, 65],
      [96000, 60],
      [96000, 40],
      [192000, 40],
    ]);
    // One end for each of the seven notes above: an edit that dropped or doubled an end would
    // change the count.
    expect(desk.notes('noteOff')).toHaveLength(7);
  });

  // Twelve cells are three beats, far longer than the one beat that the first row lasts in both
  // cases.
  const long = { cells: cells(16, { 0: step([note(60, { length: 12 }), note(64, { length: 12 })]) }) };
  test.each<[string, Project]>([
    [
      'the arpeggio of another kit',
      project({
        kits: { kit1: { pad1: { padType: 'midi' } }, kit2: { pad2: { padType: 'midi', arpEnabled: 1 } } },
        patterns: [{ patternBeats: 1 }, { kitId: 'kit2', tracks: { pad2: long } }],
        song: [{}, { pattern: 'pat2' }],
      }),
    ],
    [
      'a track that was off',
      project({ ...keys, patterns: [{ tracks: { pad1: long } }], song: [{ beats: 1, disabled: ['pad1'] }, {}] }),
    ],
  ])('an edit just before the next row leaves it whole: %s', (_, document) => {
    // The same run twice, first without and then with the edit. At 22,016 the next row is 1,984
    // frames away, well within the lead, so part of it has left when the edit comes.
    const [alone, edited] = [false, true].map((edits) => {
      const desk = new Desk(document);
      const { transport } = desk.listener;
      transport.play(true);
      desk.run(22_000);
      if (edits) transport.stage({ ...document }, 2);
      desk.run(100_000);
      return [desk.notes(), desk.notes('noteOff')];
    });
    expect(edited).toEqual(alone);
    // Two empty lists would be equal as well, so there must be notes to compare.
    expect(edited[0].length).toBeGreaterThan(1);
  });

  test('a track that is switched off just before the next row ends at once, and begins there as ever', () => {
    const patterns = [60, 62].map((pitch) => ({
      tracks: { pad1: { cells: cells(16, { 0: step([note(pitch, { length: 12 })]) }) } },
    }));
    // Disabling touches the first row of the song only; the second one plays pad1 in either
    // version.
    const playedBy = (arpEnabled: boolean) => {
      const kits = { kit1: { pad1: { padType: 'midi', arpEnabled } } };
      const make = (disabled: readonly TrackId[]) =>
        project({ kits, patterns, song: [{ beats: 1, disabled }, { pattern: 'pat2' }] });
      const desk = new Desk(make([]));
      const { transport } = desk.listener;
      transport.play(true);
      // A whole number of blocks, 344 of 64, so the edit falls on exactly this frame and the end
      // of the 60 can be expected there.
      desk.run(22_016);
      transport.stage(make(['pad1']), 2);
      desk.run(100_000);
      return desk;
    };
    const desk = playedBy(false);
    expect([desk.notes(), desk.notes('noteOff')]).toEqual([
      [
        [0, 60],
        [24_000, 62],
      ],
      [
        [22_016, 60],
        [96_000, 62],
      ],
    ]);
    // The first tick there had left already.
    const arpeggio = playedBy(true).notes();
    // Frames before 30,000 are passed over for the sake of that tick. From there on a 60 would
    // mean that the row that was switched off still feeds the arpeggio.
    expect(new Set(arpeggio.flatMap(([frame, pitch]) => (frame < 30_000 ? [] : [pitch])))).toEqual(new Set([62]));
  });

  test('a Stop just before another kit leaves instruments with the programs of the one that played, and a Play with its own', () => {
    const midi = { padType: 'midi' };
    const kits = { kit1: { pad1: midi }, kit2: { pad2: midi }, kit3: { pad3: midi } };
    const patterns = [
      { chainMode: 'chain', chainNext: 'pat2', patternBeats: 1 } as const,
      { kitId: 'kit2' } as const,
      { kitId: 'kit3' } as const,
    ];
    // Pad1 of the first kit is sent 300 ms, 14,400 frames, early. The first pattern lasts one
    // beat, so the second kit is due at 24,000.
    const make = (current: 'pat1' | 'pat3') => sent(project({ kits, patterns, current }), -300);
    const desk = new Desk(make('pat1'));
    const { transport } = desk.listener;
    // Sorted by frame, because a program told later may be due before one that has left already.
    const programs = () => {
      const patches = desk.left.flatMap(({ event }) => (event.kind === 'patch' ? [event] : []));
      return patches.toSorted((a, b) => a.frame - b.frame).map(({ kit }) => kit);
    };
    transport.play(false);
    desk.run(7000);
    transport.stop();
    desk.run(20_000);
    expect(programs()).toEqual(['kit1', 'kit2', 'kit1']);
    // Those of the second kit are still on their way.
    transport.stage(make('pat3'), 2);
    transport.play(false);
    desk.run(48_000);
    expect(programs()).toEqual(['kit1', 'kit2', 'kit1', 'kit3']);
  });

  // Once four times faster and once four times slower, with the change at frame 24,000.
  test.each([
    [60, 240],
    [240, 60],
  ])('from %i to %i each note comes once, in its order, and those behind the change on their frames', (from, to) => {
    const line = cells(16, Object.fromEntries(Array.from({ length: 16 }, (_, n) => [n, step([40 + n])])));
    const at = (bpm: number) => project({ ...keys, patterns: [{ bpm, tracks: { pad1: { cells: line } } }] });
    const desk = new Desk(at(from));
    desk.listener.transport.play(false);
    desk.run(24_000);
    // Taken before the run goes on: the expected frames are reckoned from the moment of the
    // change.
    const { now } = desk.listener.transport;
    desk.listener.transport.stage(at(to), 2);
    desk.run(120_000);
    const cell = (RATE * 15) / to;
    // Where the first note would have been, had the new tempo ruled from the start. From 60 to
    // 240: 24,000 - 24,000 * 60 / 240 = 18,000, and with cells of 3,000 note 2 falls on 24,000,
    // the change itself.
    const turned = now - (now * from) / to;
    const notes = desk.notes();
    expect(notes.map(([, note]) => note)).toEqual(notes.map((_, n) => 40 + (n % 16)));
    // Only the last five are measured, since notes that left before the change keep the frames of
    // the old tempo.
    const late = notes.map(([frame], n) => frame - turned - n * cell).slice(-5);
    expect(Math.max(...late.map(Math.abs))).toBeLessThan(1);
  });

  test('what was written ahead for the sake of an early track moves with the tempo, and the next row keeps its own', () => {
    const line = cells(16, Object.fromEntries(Array.from({ length: 16 }, (_, n) => [n, step([40 + n])])));
    const at = (bpm: number) => {
      const kits = { kit1: { pad1: { padType: 'midi' }, pad2: { padType: 'midi' } } };
      const patterns = [bpm, 150].map((tempo) => ({ bpm: tempo, tracks: { pad2: { cells: line } } }));
      // Pad1 has no notes but is sent 24,000 frames early; the notes looked at are those of pad2.
      return sent(project({ kits, patterns, song: [{}, { pattern: 'pat2' }] }), -500);
    };
    const desk = new Desk(at(240));
    const { transport } = desk.listener;
    transport.play(true);
    desk.run(36_000);
    const { now } = transport;
    transport.stage(at(60), 2);
    desk.run(260_000);
    const notes = desk.notes();
    expect(notes.map(([, pitch]) => pitch)).toEqual(notes.map((_, n) => 40 + (n % 16)));
    // Three beats at 240 have gone, and the fourth lasts a second. Of its notes the second has left by then.
    const slow = (frame: number) => now + (frame - now) * 4;
    // The second row stays at 150, where a cell is 48,000 * 15 / 150 = 4,800 frames; just its
    // beginning moves with the end of the first.
    const due = (n: number) => (n < 16 ? slow(n * 3000) : slow(48_000) + (n - 16) * 4800);
    // Begins with note 14, the first that had not left at the change, and ends with the second
    // row's last. Adding 14 turns the index in the slice back into the number of the note.
    const off = notes.slice(14, 32).map(([frame], n) => Math.abs(frame - due(n + 14)));
    expect(Math.max(...off)).toBeLessThan(1);
  });

  test.each([
    ['', 0, 0],
    [', and an edit there', 0, 120_000],
    [' on an early track, and an edit before it', -900, 90_000],
  ])('a note that is held into a slower row lasts its beats%s', (_, delay, edited) => {
    const held = { pad1: { cells: cells(16, { 12: step([note(60, { length: 8 })]) }) } };
    const song = [{}, { pattern: 'pat2' }] as const;
    const document = sent(project({ ...keys, patterns: [{ tracks: held }, { bpm: 60 }], song }), delay);
    const desk = new Desk(document);
    const { transport } = desk.listener;
    transport.play(true);
    // With 0 this does nothing, and the edit comes right after the Play.
    desk.run(edited);
    transport.stage({ ...document }, 2);
    desk.run(200_000);
    const early = delay * 48;
    expect(desk.notes()).toEqual([[12 * CELL + early, 60]]);
    // Four cells of the note lie in the first row at 6,000 frames, the other four in the second at
    // 60 beats a minute, twice as long: 96,000 + 48,000 = 144,000. At -900 ms both ends of the
    // note move by 43,200, to 28,800 and 100,800.
    expect(desk.notes('noteOff')).toEqual([[16 * CELL + 4 * 2 * CELL + early, 60]]);
  });

  test('an arpeggio goes on in time while a key joins it and leaves it, each tick once', () => {
    const arpeggio = { padType: 'midi', arpEnabled: true };
    const chord = { cells: cells(16, { 0: step([note(60, { length: 16 })]) }) };
    const desk = new Desk(project({ kits: { kit1: { pad1: arpeggio } }, patterns: [{ tracks: { pad1: chord } }] }));
    const { transport } = desk.listener;
    transport.play(false);
    for (let at = 20_000, number = 1; at < 190_000; at += 17_000, number++) {
      desk.run(at);
      const key = [-1, 'pad1', 0, -1, 1, 67, false, -1, 'pat1', -1] as const;
      // Odd rounds press the key and even ones let it go, ten in all, so it has been released when
      // the loop is over.
      apply(transport, number, number % 2 ? ['trigger', ...key] : ['noteOff', -1, 'pad1', 0, 67]);
    }
    desk.run(192_000);
    const frames = desk.notes().map(([frame]) => frame);
    // Two rounds of the pattern, one tick a cell. The cut drops ticks that have left for the time
    // after the run.
    expect(frames.slice(0, 32)).toEqual(Array.from({ length: 32 }, (_, n) => n * CELL));
    // Shows that the key did join the chord; without it the even ticks would prove little.
    expect(new Set(desk.notes().map(([, pitch]) => pitch))).toEqual(new Set([60, 67]));
  });

  test('an arpeggio on a beat of its own keeps it at any tempo, and is told in time', () => {
    // Ten ticks a second are 4,800 frames apart, whatever the beat does.
    const free = { padType: 'midi', arpEnabled: true, arpSync: 0, arpRateHz: 10 };
    const tracks = { pad1: { cells: cells(16, { 0: step([note(60, { length: 16 })]) }) } };
    const at = (bpm: number) => project({ kits: { kit1: { pad1: free } }, patterns: [{ bpm, tracks }] });
    const desk = new Desk(at(240));
    desk.listener.transport.play(false);
    desk.run(30_000);
    desk.listener.transport.stage(at(40), 2);
    desk.run(90_000);
    expect(desk.notes().map(([frame]) => frame)).toEqual(desk.notes().map((_, n) => n * 4800));
    // Slowing down must not hand a tick over when its frame has passed.
    expect(desk.left.every(({ event, at }) => event.frame >= at)).toBe(true);
  });

  test('a track set early or late is played early or late, and a Stop leaves nothing open', () => {
    const document = project({ ...keys, patterns: [{ tracks }] });
    // The shifts are 24,000 frames early and 9,600 late. An early first note thus carries a frame
    // before the Play.
    for (const delay of [-500, 200]) {
      const desk = new Desk(sent(document, delay));
      desk.listener.transport.play(false);
      desk.run(50_000);
      desk.listener.transport.stop();
      desk.run(120_000);
      const shift = delay * 48;
      // The Stop comes at 50,048. Sent early, the 64 of frame 48,000 has gone by then; sent late,
      // it is due at 57,600, further off than the lead, and never leaves.
      expect(desk.notes().map(([frame, note]) => [frame - shift, note])).toEqual([
        [0, 60],
        [24000, 62],
        ...(delay < 0 ? [[48000, 64]] : []),
      ]);
      // More ends than notes are accepted, fewer are not: a note without an end would go on
      // sounding.
      expect(desk.notes('noteOff').length).toBeGreaterThanOrEqual(desk.notes().length);
    }
  });

  test('devices get 24 clocks a beat, counted through odd lengths', () => {
    const desk = new Desk(project({ patterns: [{ patternBeats: 1.25 }] }));
    const { transport } = desk.listener;
    transport.midiOut = { ...transport.midiOut, clock: true };
    transport.play(false);
    desk.run(96_000);
    const clocks = desk.left.flatMap(({ event }) => (event.kind === 'clock' ? [event.frame] : []));
    // A beat of 24,000 frames makes a clock every 1,000. The pattern is 30 clocks long, so
    // starting the count anew at a beat or a round would show as a gap or a double. The 97th is
    // the one on frame 96,000.
    expect(clocks.slice(0, 97)).toEqual(Array.from({ length: 97 }, (_, n) => n * 1000));
  });
});

describe('another machine leads', () => {
  test('a song goes on where its Stop left it, and from a position it names', () => {
    const { transport } = new Desk(project({ patterns: [{}, {}], song: [{ repeats: 2 }, { pattern: 'pat2' }] }))
      .listener;
    // Unlike the run of a desk this takes a length, and it moves the transport alone, without the
    // scout.
    const run = (frames: number) => {
      for (const to = transport.now + frames; transport.now < to; ) transport.advance(64);
      return trailOf(transport);
    };
    transport.master.start(true);
    // Five beats at 120: positions are in hundredths of a beat, and four beats a round put this in
    // the second one, counted as 1.
    expect(run(120_000)).toMatchObject({ songRow: 'row1', repeat: 1, posCenti: 500 });
    transport.master.stop();
    run(10_000);
    transport.master.continue(true);
    expect(run(24_000).posCenti).toBeGreaterThanOrEqual(599);
    transport.master.stop();
    transport.master.position(9);
    // The first row fills eight beats with its two rounds, so beat 9 lies one beat into the
    // second. One more beat of playing then gives 1000.
    expect(trailOf(transport).pointer).toBe('row2');
    transport.master.continue(true);
    expect(run(24_000)).toMatchObject({ songRow: 'row2', posCenti: 1000 });
    transport.stop();
    // A start goes back to the top of the song, although the pointer was left on the second row.
    transport.master.start(true);
    expect(run(640)).toMatchObject({ songRow: 'row1', repeat: 0 });
  });

  test('without a clock it goes on from what was heard at its Stop, even before the row that had just begun', () => {
    const { transport } = new Listener(project({ patterns: [{}, {}], song: [{}, { pattern: 'pat2' }] }));
    const run = (frames: number) => {
      for (const to = transport.now + frames; transport.now < to; ) transport.advance(64);
      return trailOf(transport);
    };
    transport.master.start(true);
    expect(run(96_000 + 1920).posCenti).toBe(408);
    // The Stop takes back 3,840 frames, 0.16 of a beat: 408 becomes 392, still in the first row,
    // and a beat later it is 492. The second time 492 becomes 476, then 576.
    for (const reached of [492, 576]) {
      transport.master.stop(3840);
      run(9600);
      transport.master.continue(true);
      expect(run(24_000)).toMatchObject({ songRow: 'row2', posCenti: reached });
    }
  });

  test('a position it names is a place of the song, or of the pattern that plays without one', () => {
    for (const song of [true, false]) {
      const { transport } = new Listener(project({ song: [{ beats: 3 }, {}] }));
      transport.master.position(5);
      transport.master.continue(song);
      transport.advance(64);
      // With the song, beat 5 is 2 beats into the second row, as the first has 3. Without it, it
      // is beat 1 of the second round of four. The block just played adds less than 0.003.
      expect(transport.beat % 4).toBeCloseTo(song ? 2 : 1, 2);
    }
  });

  test.each([false, true])('its start changes nothing for whoever plays already, with a song: %s', (song) => {
    const { transport } = new Listener(project({ patterns: [{}, {}], song: [{}, { pattern: 'pat2' }] }));
    transport.setSongPointer('row2');
    transport.play(song);
    // 6,400 is a multiple of 64, so `now` meets it exactly and the start is given once.
    for (; transport.now < 30_000; transport.advance(64)) if (transport.now === 6400) transport.master.start(!song);
    expect(transport.beat).toBeCloseTo(30_000 / 24_000, 2);
    expect(trailOf(transport)).toMatchObject({ songRow: song ? 'row2' : null, pointer: 'row2', playing: 1 });
  });

  test('its clock sets the tempo and pulls the beat into place', () => {
    const { transport } = new Listener(project());
    transport.master.pulse(100, 0, 0);
    transport.master.start(false);
    // Sixteenths of a master at 100 that began 20 ms before.
    for (let n = 1; n < 64; n++) {
      // A sixteenth at 100 is 48,000 * 15 / 100 = 7,200 frames, and 20 ms are 960.
      const due = n * 7200 - 960;
      while (transport.now < due) transport.advance(64);
      // Blocks run past the moment a pulse was due, so the pulse tells how many frames ago that
      // was, at most 63.
      transport.master.pulse(100, transport.now - due, n);
    }
    const beats = (transport.now + 960) / 28_800;
    expect(transport.beat).toBeCloseTo(beats, 2);
  });

  test('a sixteenth that a break in the sound has cost is made up for, and a pause of its clock is not', () => {
    // Both in sixteenths: how much later than their number the pulses come, and how much of that
    // stays in the beat. Of 0.9 nothing stays; of 5.1 the five whole ones do and the rest is
    // pulled in.
    for (const [lost, left] of [
      [0.9, 0],
      [5.1, 5],
    ]) {
      const { transport } = new Listener(project());
      transport.master.pulse(120, 0, 0);
      transport.master.start(false);
      for (let n = 1; n < 160; n++) {
        const due = (n + lost) * CELL;
        while (transport.now < due) transport.advance(64);
        transport.master.pulse(120, transport.now - due, n);
      }
      // Times four turns beats into sixteenths, to be compared with the number of the last pulse.
      expect(transport.travelledAt((159 + lost) * CELL) * 4).toBeCloseTo(159 + left, 1);
    }
  });
});
