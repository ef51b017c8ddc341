/*
 * Drives the transport block by block through a Listener and compares the notes, events and
 * playhead trail it yields with exact frames. The first tests ask the pure follower functions what
 * comes after a pass, and the others run a whole transport through play, cues, songs, edits and a
 * resumed stream. The number given to `run` is a frame of the stream and not a duration, so
 * successive calls in a test go forward to later places. Projects come from partial specs, and at
 * the tempo of 120 that holds where none is given, a quarter note is four cells.
 */
import { describe, expect, test } from 'vitest';
import type { PatternId, RowId } from '../../../vocabulary/index';
import { EVENT } from '../events';
import { apply } from './commands';
import { CELL, cells, Listener, note, type PatternSpec, project, step } from './fixture';
import { playheadOf, trailOf } from './playhead';
import { afterPattern, afterRow, type Follower } from './song';

/**
 * Four quarter notes: at 120 beats a minute and 48000 frames a second, a cell is 6000 frames and a
 * bar 96000.
 */
const BAR = 16 * CELL;
const trail = ({ transport }: Listener) => trailOf(transport);
/**
 * Reduces a follower to one string, so that a table can name an id or simply 'again' or 'stop'.
 */
const named = (next: Follower) =>
  next.kind === 'pattern' ? next.pattern : next.kind === 'row' ? next.row.id : next.kind;

describe('what follows a pass', () => {
  const chain = { chainMode: 'chain', chainRepeat: 2, chainNext: 'pat2' } as const;
  // `passes` counts the pass that is just ending, as the transport hands over its finished passes
  // plus one. With chainRepeat 2, a count of 1 therefore still gives 'again' and 2 gives the next
  // pattern.
  test.each<[string, PatternSpec, number, PatternId | null, string]>([
    ['repeat goes on', {}, 9, null, 'again'],
    ['a cue comes before a chain with passes left', chain, 1, 'pat3', 'pat3'],
    ['a cue for the pattern that plays is spent', chain, 2, 'pat1', 'again'],
    ['a cue for a pattern that is gone counts for nothing', {}, 1, 'pat9', 'again'],
    ['a chain plays its passes', chain, 1, null, 'again'],
    ['and moves on', chain, 2, null, 'pat2'],
    ['a chain to nowhere stops', { ...chain, chainNext: null }, 2, null, 'stop'],
    ['a chain to itself stops', { ...chain, chainNext: 'pat1' }, 2, null, 'stop'],
  ])('%s', (_, pattern, passes, cue, next) => {
    expect(named(afterPattern(project({ patterns: [pattern, {}, {}] }), 'pat1', passes, cue))).toBe(next);
  });

  // `place` is the index at which the row last stood and matters once its id is gone: row9 at
  // place 1 gives way to row2, while place 3 lies behind the last of three rows and ends the song.
  test.each<[string, RowId, number, number, RowId | null, string]>([
    ['a row plays its passes', 'row1', 0, 1, null, 'again'],
    ['then the next row', 'row1', 0, 2, null, 'row2'],
    ['a queued row comes before passes left', 'row1', 0, 1, 'row3', 'row3'],
    ['the last row ends the song', 'row3', 2, 1, null, 'stop'],
    ['a row that was removed gives way to the one in its place', 'row9', 1, 1, null, 'row2'],
    ['or ends the song', 'row9', 3, 1, null, 'stop'],
  ])('%s', (_, row, place, passes, queued, next) => {
    const song = project({ song: [{ repeats: 2 }, {}, {}] });
    expect(named(afterRow(song, { row, place, passes }, queued))).toBe(next);
  });
});

describe('frames', () => {
  // Nothing calls `run` here, so the trail has to be right from state alone. The pointer is kept
  // by row id across the newer document. Row 2 begins after two passes of four beats, which is 800
  // hundredths of a beat and 4000 ms at 120; its own tempo of 60 does not count yet.
  test('a stopped transport follows every edit and command without rendering', () => {
    const listener = new Listener(project({ song: [{ repeats: 2 }, { bpm: 60 }] }));
    apply(listener.transport, 7, ['transportSetSongPointer', 'row2']);
    listener.transport.stage(project({ song: [{ repeats: 2 }, { bpm: 60 }] }), 12);
    expect(trail(listener)).toMatchObject({
      playing: 0,
      fence: 7,
      gen: 12,
      pointer: 'row2',
      posCenti: 800,
      posMs: 4000,
    });
  });

  // An empty song is told by -1 and not by 0, because 0 is the valid position of the first row.
  test('without an arrangement there is no position', () => {
    expect(trail(new Listener(project()))).toMatchObject({ posCenti: -1, posMs: -1, pointer: null, repeat: -1 });
  });

  // `play` clears the confirmed flag and `advance` sets it at the end of a block, hence 0 before
  // the first 64 frames and 1 after them. The note on frame 0 must be part of that first block.
  test('Play counts as playing only once a block has sounded, and its first cell is not skipped', () => {
    const listener = new Listener(
      project({ patterns: [{ tracks: { pad1: { cells: cells(16, { 0: step([60]) }) } } }] }),
    );
    listener.transport.play(false);
    expect(trail(listener).playing).toBe(0);
    expect(listener.run(64)).toEqual([[0, 60]]);
    expect(trail(listener)).toMatchObject({ playing: 1, pattern: 'pat1' });
  });

  // The second value of the playhead is the cell. Swing delays the second cell, which without it
  // would begin at 1.0: at 1.4 cells the first one is still current, at 1.6 the second.
  test('the cell under the playhead follows swing', () => {
    const listener = new Listener(project({ patterns: [{ tracks: { pad1: { swing: 0.5 } } }] }));
    listener.transport.play(false);
    listener.run(1.4 * CELL);
    expect(playheadOf(listener.transport).slice(0, 2)).toEqual([1, 0]);
    listener.run(1.6 * CELL);
    expect(playheadOf(listener.transport).slice(0, 2)).toEqual([1, 1]);
  });

  test('a cue and the pattern it becomes change in one frame', () => {
    const chained = { chainMode: 'chain', chainNext: 'pat3' } as const;
    const listener = new Listener(project({ patterns: [chained, {}, {}] }));
    listener.transport.play(false);
    listener.transport.queuePattern('pat2');
    const seen = new Set<string>();
    // Looks after every single block, so that a state lasting only one of them would show up in
    // the set. Two entries mean that the cue is cleared in the same block in which pat2 takes
    // over, and that it wins over the chain to pat3.
    while (listener.transport.now < BAR + 640) {
      listener.transport.advance(64);
      const { pattern, pendingPattern, playing } = trail(listener);
      seen.add(`${pattern} ${pendingPattern} ${playing}`);
    }
    expect([...seen]).toEqual(['pat1 pat2 1', 'pat2 null 1']);
  });
});

describe('a song', () => {
  // Row 1 lasts two passes of three beats, so row 2 begins at beat 6. Its offset of 10 beats wraps
  // to 2 in a pattern of four. Row 2 plays four beats at 100, overruling the 90 of its pattern.
  const song = project({
    patterns: [{ tracks: { pad1: { cells: cells(16, { 0: step([60]), 8: step([68]) }) } } }, { bpm: 90 }],
    song: [
      { repeats: 2, beats: 3, offset: 10 },
      { pattern: 'pat2', bpm: 100 },
    ],
  });

  // Each pass starts at beat 2 of the pattern and is cut after three beats. Pitch 68 thus falls on
  // beats 0 and 3 of the song, and pitch 60 two beats after each of them.
  test('a row turns its pattern by the offset and never gets longer', () => {
    const listener = new Listener(song);
    listener.transport.play(true);
    // Two beats into a pattern of four: the third beat sounds first, the first one two beats later.
    expect(listener.run(6 * 4 * CELL)).toEqual([0, 2, 3, 5].map((beat, i) => [beat * 4 * CELL, i % 2 ? 60 : 68]));
  });

  // One beat at 100 takes 28800 frames, or 600 ms. Added to six beats at 120, that gives position
  // 700 and 3000 + 600 = 3600 ms.
  test('positions and the end are exact, each row at its own tempo', () => {
    const listener = new Listener(song);
    listener.transport.play(true);
    const secondRow = 6 * 4 * CELL;
    listener.run(secondRow + 28800);
    expect(trail(listener)).toMatchObject({ songRow: 'row2', pointer: 'row2', repeat: 0, posCenti: 700, posMs: 3600 });
    // Four beats of 28800 frames behind frame 144000 make 259200. One block before it the song
    // must still play, one block after it must be over, with the pointer back at the top.
    const end = secondRow + (4 * 48000 * 60) / 100;
    listener.run(end - 64);
    expect(trail(listener).playing).toBe(1);
    listener.run(end + 64);
    expect(trail(listener)).toMatchObject({ playing: 0, songRow: null, pointer: 'row1' });
  });

  // The first stop stores the id of the playing row as the pointer. `stopToTop` works at rest as
  // well: it clears the pointer, which the trail then reports as the first row, and sends the
  // panic event.
  test('Stop parks the pointer on the row that played, a second one on the first', () => {
    const listener = new Listener(song);
    listener.transport.setSongPointer('row2');
    listener.transport.play(true);
    listener.run(640);
    listener.transport.stop();
    expect(trail(listener)).toMatchObject({ playing: 0, pointer: 'row2' });
    listener.transport.stopToTop();
    expect(trail(listener)).toMatchObject({ playing: 0, pointer: 'row1' });
    expect(listener.heard.some(({ kind }) => kind === EVENT.panic)).toBe(true);
  });

  // Beat 7 would lie one beat inside row 2. Naming the row afterwards drops the master's position,
  // so the jump at the end of the three-beat pass lands on 600, the row's top, although row 1 had
  // a pass left.
  test('a row that is queued after a position from outside starts at its top', () => {
    const listener = new Listener(song);
    listener.transport.play(true);
    listener.run(640);
    listener.transport.master.position(7);
    expect(trail(listener)).toMatchObject({ locate: 700, pending: 'row2' });
    listener.transport.setSongPointer('row2');
    listener.run(3 * 4 * CELL + 64);
    expect(trail(listener)).toMatchObject({ locate: -1, songRow: 'row2', posCenti: 600 });
  });

  // One beat of three has been played when the master says 5. By the end of the pass it will have
  // moved two beats on, to 7, which is one beat into row 2.
  test('a master that has named a place is met where it has come to by the end of the pass', () => {
    const listener = new Listener(song);
    listener.transport.play(true);
    listener.run(4 * CELL);
    listener.transport.master.position(5);
    expect(trail(listener)).toMatchObject({ locate: 500, pending: 'row2' });
    listener.run(3 * 4 * CELL + 64);
    expect(trail(listener)).toMatchObject({ locate: -1, songRow: 'row2', posCenti: 700 });
  });

  // `beats` is where the master will be when the pass ends at cell 16. Six wraps to beat 2 of the
  // pattern, a real jump; four wraps to 0, where the music arrives anyway and no jump is made.
  test.each([
    ['jumps there, and leaves out what leads elsewhere', 6, [[16, 68]]],
    ['plays on when the music comes there by itself', 4, [[15.75, 60]]],
  ])('behind a master that names a place it %s', (_, beats, expected) => {
    // Notes a quarter of a cell early belong to a place that lies across the boundary. On a jump
    // the early 60 at 15.75 must be dropped, since its beat never comes, and the 68 sounds at 16
    // instead of before the jump.
    const early = (pitch: number) => step([pitch], { notes: [note(pitch, { position: -0.25 })] });
    const listener = new Listener(
      project({ patterns: [{ tracks: { pad1: { cells: cells(16, { 0: early(60), 8: early(68) }) } } }] }),
    );
    listener.transport.play(false);
    listener.run(12 * CELL);
    // Three beats have been played, and one is left.
    listener.transport.master.position(beats - 1);
    expect(listener.run(20 * CELL).map(([frame, pitch]) => [frame / CELL, pitch])).toEqual(expected);
  });

  test('what is in step with patterns swings on where a master jumps', () => {
    const listener = new Listener(project({ patterns: [{}] }));
    listener.transport.play(false);
    listener.run(4 * CELL);
    listener.transport.master.position(2);
    listener.run(17 * CELL);
    // Only position events of playing music carry 1 here; those for a kit at rest do not. Argument
    // 1 is the beat in the pattern and argument 5 what has to be added to it to get the beats of
    // the run.
    const told = listener.heard.filter(({ kind, args }) => kind === EVENT.position && args[3] === 1);
    const last = told[told.length - 1];
    // Three beats of the pass were left when the master stood at the third: one beat into the next pass.
    expect([last.frame / CELL, last.args[1] % 4, last.args[1] + last.args[5]]).toEqual([16, 1, 4]);
  });

  // After one beat the turned pattern stands at its beat 3, so pitch 60 is due one beat later, at
  // beat 2 of the run. Leaving the row must not shift that.
  test('leaving song mode plays on from the same place without what the row laid over it', () => {
    const listener = new Listener(song);
    listener.transport.play(true);
    listener.run(4 * CELL);
    listener.transport.leaveSongMode();
    expect(trail(listener)).toMatchObject({ playing: 0 + 1, songRow: null, pattern: 'pat1', repeat: -1 });
    expect(listener.run(12 * CELL)).toEqual([[2 * 4 * CELL, 60]]);
  });
});

describe('edits while playing', () => {
  const at = (bpm: number, patternBeats = 4) =>
    project({
      patterns: [{ bpm, patternBeats, tracks: { pad1: { cells: cells(16, { 0: step([60]), 8: step([68]) }) } } }],
    });

  // Row 2 was entered after one beat. Giving row 1 three passes would put its start at beat 3, yet
  // the lead told to the core has to stay 1, or whatever is in step with the song would jump.
  test('what is in step with the song stays where it is when the rows before change', () => {
    const song = (repeats: number) => project({ patterns: [{ patternBeats: 1 }], song: [{ repeats }, { repeats: 8 }] });
    const listener = new Listener(song(1));
    const { transport } = listener;
    transport.play(true);
    listener.run(6 * CELL);
    transport.stage(song(3), 2);
    // A change of tempo makes the transport tell its position again, so there is an event from
    // after the edit to look at.
    apply(transport, 3, ['masterClock', 90, 0, 1]);
    listener.run(7 * CELL);
    const told = listener.heard.filter(({ kind, args }) => kind === EVENT.position && args[3] === 1);
    expect(told.map(({ args }) => args[5])).toEqual([0, ...told.slice(1).map(() => 1)]);
    expect(told.length).toBeGreaterThan(2);
  });

  // Kit 1 is on screen and kit 2 plays from the second beat on. Kit 1 follows the music through 80
  // and 90, keeps 90 after Stop though the document now says 100, and takes the 120 of its own
  // pattern when a key is triggered.
  test('a kit on screen keeps the tempo of the music, whatever is edited, until keys play it at rest', () => {
    const kits = { kit1: { pad1: {} }, kit2: { pad2: {} } };
    const chain = (bpm: number) =>
      project({
        kits,
        patterns: [
          { chainMode: 'chain', chainNext: 'pat2', patternBeats: 1 },
          { kitId: 'kit2', bpm },
        ],
      });
    const listener = new Listener(chain(80));
    const { transport, heard } = listener;
    // Argument 0 is the number of the kit and argument 2 the tempo, so this is the tempo that kit
    // 1 was told last.
    const tempo = () => heard.findLast(({ kind, args }) => kind === EVENT.position && args[0] === 1)?.args[2];
    transport.play(false);
    transport.stage(chain(80), 2);
    listener.run(5 * CELL);
    const tempi = [tempo()];
    for (const [at, bpm] of [80, 90].entries()) {
      transport.stage(chain(bpm), 3 + at);
      tempi.push(tempo());
    }
    transport.stop();
    transport.stage(chain(100), 5);
    tempi.push(tempo());
    apply(transport, 1, ['trigger', -1, 'pad1', 0, -1, 1, 60, false, -1, 'pat1', -1]);
    expect([...tempi, tempo()]).toEqual([80, 80, 90, 90, 120]);
  });

  // At 120 the second note would be four cells away. At half the tempo the same beat takes eight,
  // which puts it at cell 12; the four cells already played are not rescaled.
  test('a tempo is heard at once and loses no time before it', () => {
    const listener = new Listener(at(120));
    listener.transport.play(false);
    listener.run(4 * CELL);
    listener.transport.stage(at(60), 2);
    expect(listener.run(20 * CELL)).toEqual([[4 * CELL + 4 * 2 * CELL, 68]]);
  });

  test('a pattern of another length is heard, and ends, as if it had been so from the start', () => {
    const pad2 = { cells: cells(16, { 0: step([72]) }) };
    const spec = (patternBeats: number, chainRepeat: number) =>
      project({
        patterns: [
          { ...at(120).patterns[0], patternBeats, chainMode: 'chain', chainRepeat, chainNext: 'pat2' },
          { tracks: { pad2 } },
        ],
      });
    // Length before, length after and passes of the chain. By the later length the chain is due to
    // end at beats 8, 12, 12 and 16, and the edit falls at beat 5.375.
    for (const [before, after, repeats] of [
      [8, 4, 2],
      [4, 3, 4],
      [3, 4, 3],
      [4, 8, 2],
    ]) {
      const [fresh, changed] = [new Listener(spec(after, repeats)), new Listener(spec(before, repeats))];
      for (const { transport } of [fresh, changed]) transport.play(false);
      changed.run(21.5 * CELL);
      changed.transport.stage(spec(after, repeats), 2);
      expect(changed.run(80 * CELL), `${before} to ${after} beats`).toEqual(fresh.run(80 * CELL));
    }
  });

  // With the pattern cut to four beats, two passes make eight beats or 32 cells. The blocks on
  // both sides of that frame must show the old and the new pattern.
  test('a row with an offset lasts as long as it says when its pattern gets another length', () => {
    const spec = (patternBeats: number) =>
      project({ patterns: [{ patternBeats }, {}], song: [{ offset: 6, repeats: 2 }, { pattern: 'pat2' }] });
    const listener = new Listener(spec(8));
    listener.transport.play(true);
    listener.run(4 * CELL);
    listener.transport.stage(spec(4), 2);
    listener.run(32 * CELL - 64);
    expect(trail(listener).pattern).toBe('pat1');
    listener.run(32 * CELL + 64);
    expect(trail(listener).pattern).toBe('pat2');
  });

  // Outside a song nothing keeps a deleted pattern alive. The pattern on screen is entered at the
  // very frame of the edit, 640, and not at the next bar line.
  test('the playing pattern is deleted: the current one plays from its top, and a cue for a gone one is dropped', () => {
    const full = project({ patterns: [{}, { tracks: { pad1: { cells: cells(16, { 0: step([72]) }) } } }, {}] });
    const listener = new Listener(full);
    listener.transport.play(false);
    listener.transport.queuePattern('pat3');
    listener.run(640);
    const left = { ...full, patterns: [full.patterns[1]], cursor: { currentSongPattern: 'pat2' as const, octave: 0 } };
    listener.transport.stage(left, 2);
    expect(listener.run(704)).toEqual([[640, 72]]);
    expect(trail(listener)).toMatchObject({ playing: 1, pattern: 'pat2', pendingPattern: null });
  });

  test('a deleted pattern plays its pass of a song to the end; then comes what stood behind it, or the end', () => {
    const music = (pitch: number) => ({
      tracks: { pad1: { cells: cells(16, { 0: step([pitch]), 8: step([pitch]) }) } },
    });
    const rows = (...patterns: PatternId[]) =>
      patterns.map((pattern, at) => ({ id: `row${at + 1}` as const, pattern }));
    const heard = (...song: PatternId[]) => {
      const full = project({ patterns: [music(60), music(62)], song: rows(...song) });
      const listener = new Listener(full);
      const playing = song.lastIndexOf('pat2');
      listener.transport.play(true);
      listener.run((playing + 0.2) * BAR);
      // The ids of the remaining rows stay as they were, so in the longer song row4 moves up to
      // index 1, the place at which the removed rows stood.
      const left = { ...full, patterns: [full.patterns[0]], song: full.song.filter((row) => row.pattern === 'pat1') };
      const { pat1 } = full.cells;
      // The newer document has no cells or lanes for pat2. The 62 still heard at half a bar
      // depends on the transport carrying the pattern over from the document before, and doing so
      // again at the second edit.
      listener.transport.stage({ ...left, cells: { pat1 }, lanes: { pat1: {} } }, 2);
      // Any later edit comes by the same way.
      listener.transport.stage({ ...left, cells: { pat1 }, lanes: { pat1: {} } }, 3);
      // Times are in bars from the start of the pass during which pat2 was deleted.
      const notes = listener.run((playing + 3) * BAR).map(([frame, pitch]) => [frame / BAR - playing, pitch]);
      return [notes, listener.transport.playing];
    };
    expect(heard('pat1', 'pat2')).toEqual([[[0.5, 62]], false]);
    expect(heard('pat1', 'pat2', 'pat2', 'pat1')).toEqual([
      [
        [0.5, 62],
        [1, 60],
        [1.5, 60],
      ],
      false,
    ]);
  });

  // The edit falls between the two notes, at cell 1. The long note began on track 1 and must still
  // end at cell 4, while the note at cell 2 already goes to track 2 of the new kit. The deck
  // number flips with the change.
  test('another kit takes over at the same place; sounding notes keep their ends', () => {
    const kits = { kit1: { pad1: {} }, kit2: { pad2: {} } };
    const list = cells(16, {
      0: step([60], { notes: step([60]).notes.map((one) => ({ ...one, length: 4 })) }),
      2: step([62]),
    });
    const on = (kitId: 'kit1' | 'kit2') =>
      project({ kits, patterns: [{ kitId, tracks: { [kitId === 'kit1' ? 'pad1' : 'pad2']: { cells: list } } }] });
    const listener = new Listener(on('kit1'));
    listener.transport.play(false);
    listener.run(CELL);
    listener.transport.stage(on('kit2'), 2);
    listener.run(5 * CELL);
    const notes = listener.heard.filter(({ kind }) => kind === EVENT.noteOn);
    expect(notes.map(({ frame, args }) => [frame, args[0]])).toEqual([
      [0, 1],
      [2 * CELL, 2],
    ]);
    expect(listener.lengths()[0].to).toBe(4 * CELL);
    expect(trail(listener).deck).toBe(1);
  });
});

describe('count-in and a rebuilt stream', () => {
  test('one bar of clicks leads in, at the slowest tempo too, and says that it plays', () => {
    // The longest lead-in of the test: 32 quarter notes at 20 beats a minute, each 144000 frames.
    // During it the cell reads -1 and the position stays 0.
    const listener = new Listener(
      project({ patterns: [{ bpm: 20 }], song: [{}], info: { timeSigNum: 32, timeSigDen: 4 } }),
    );
    // A count-in needs both a metronome that leads in and an armed recorder; these two commands
    // provide them.
    apply(listener.transport, 1, ['setMetronomeConfig', false, true, 1, true]);
    apply(listener.transport, 2, ['setUiSelection', '', -1, true]);
    listener.transport.play(true);
    listener.run(48000);
    expect(trail(listener)).toMatchObject({ playing: 1, songRow: 'row1', posCenti: 0 });
    expect(playheadOf(listener.transport)[1]).toBe(-1);
    listener.run(32 * 144000 + 64);
    expect(playheadOf(listener.transport)[1]).toBe(0);
  });

  // Clicks are counted from where the pattern was entered and not from the edit. At cell 33, or
  // beat 8.25, the next quarter is cell 36 and the next eighth cell 34, so the grid stays put when
  // the meter changes.
  test('clicks go on at once, each in its time, when the meter gets other beats', () => {
    const spec = (timeSigDen: number) => project({ info: { timeSigNum: 4, timeSigDen } });
    for (const [before, after, heard] of [
      [8, 4, [36, 40, 44]],
      [4, 8, [34, 36, 38, 40, 42, 44]],
    ] as const) {
      const listener = new Listener(spec(before));
      const { transport } = listener;
      apply(transport, 1, ['setMetronomeConfig', true, false, 1, true]);
      apply(transport, 2, ['setUiSelection', '', -1, true]);
      transport.play(false);
      listener.run(33 * CELL);
      const clicks: number[] = [];
      // Replaced only after the first 33 cells, so that just the clicks behind the edit are
      // collected.
      transport.metronome.click = (frame) => clicks.push(frame / CELL);
      transport.stage(spec(after), 3);
      listener.run(45 * CELL);
      expect(clicks).toEqual(heard);
    }
  });

  test('the transport goes on in another audio thread, its cue kept, and never says that it stopped', () => {
    const two = project({ patterns: [{}, {}] });
    const old = new Listener(two);
    apply(old.transport, 41, ['transportPlay', 0, false]);
    apply(old.transport, 42, ['transportQueuePattern', 'pat2']);
    old.run(3 * CELL);
    const fresh = new Listener(two, 44100);
    // No block is run after this. `resume` counts the run as confirmed itself, since the music was
    // already heard elsewhere; otherwise the trail would report a stop until the first block.
    fresh.transport.resume(trail(old));
    expect(trail(fresh)).toMatchObject({ playing: 1, pattern: 'pat1', pendingPattern: 'pat2', fence: 42 });
  });

  test('another project stops everything and takes the pointer to its first row', () => {
    const listener = new Listener(project({ song: [{}, {}] }));
    listener.transport.setSongPointer('row2');
    listener.transport.play(true);
    listener.run(64);
    // Both projects use the same row ids, so the pointer would survive an ordinary edit on row2.
    // The last argument marks a different project, which halts the music and clears the pointer.
    listener.transport.stage(project({ song: [{}, {}] }), 2, true);
    expect(trail(listener)).toMatchObject({ playing: 0, pointer: 'row1', songRow: null });
  });
});
