/*
 * Plays keys on an arpeggiated track through a whole transport and checks which pitches sound and
 * on which frames. A player feeds commands and documents to its transport under one rising number
 * and runs it up to a given frame, which yields the notes begun on the way. The tests change
 * something beneath keys that are down: the document, the pattern on screen, the music's start or
 * the cells of the grid. The first compares a player with a random past to a new one; the others
 * expect pitches, frames or distances worked out beforehand.
 */
import { expect, test } from 'vitest';
import type { PatternId, Project } from '../../../vocabulary/index';
import { hash32 } from '../maths';
import { apply, type Command } from './commands';
import { CELL, cells, Listener, note, type PatternSpec, project, RATE, step } from './fixture';

const BAR = 16 * CELL;

/** A player, and a hand on the keys of its one arpeggiated track. */
class Player extends Listener {
  /**
   * Commands and documents share it, so whatever comes later has the higher number; the first sent
   * gets 2.
   */
  private count = 1;

  send(...commands: Command[]): void {
    for (const command of commands) apply(this.transport, ++this.count, command);
  }

  take(document: Project, replaced = false): void {
    this.transport.stage(document, ++this.count, replaced);
  }

  press(pattern: PatternId, pitch = 61): void {
    this.send(['trigger', -1, 'pad1', 0, -1, 1, pitch, false, -1, pattern, -1]);
  }

  lift(pitch = 61): void {
    this.send(['noteOff', -1, 'pad1', 0, pitch]);
  }

  /** What sounds in the next frames, inside and at its instrument. */
  hear(frames: number): unknown {
    // The frame is read before the run moves it on. Starts are given relative to it, as two
    // players compared here stand at different times.
    const { now, outlet } = this.transport;
    outlet.midi.length = 0;
    const inside = this.run(now + frames).map(([frame, pitch]) => [frame - now, pitch]);
    // Of outside notes only the number counts, not their frames or pitches.
    return { inside, outside: outlet.midi.filter(({ kind }) => kind === 'noteOn').length };
  }
}

test('whatever was before, keys on an arpeggiated track sound as in a player that has just begun', () => {
  for (let seed = 1; seed <= 150; seed++) {
    let draws = 0;
    // Choices hang on the seed and on how many were made before, so a failing seed can be repeated
    // alone. One more draw anywhere changes all that follow it in that seed.
    const one = <T>(from: readonly T[]): T => from[hash32(seed, ++draws, 0, 0) % from.length];
    const line = { cells: cells(16, { 2: step([note(40, { length: 3 })]) }) };
    // Each call draws a new document. The third pattern lies in a kit without the arpeggiated
    // track, so going there takes the track from under its keys.
    const scene = (current: PatternId, arpEnabled: boolean): Project => {
      const pattern = (kitId: 'kit1' | 'kit2'): PatternSpec => ({
        kitId,
        tracks: one([true, false]) && kitId === 'kit1' ? { pad1: line } : {},
        bpm: one([120, 240]),
        transpose: one([0, 5, -7]),
        scale: one(['chromatic', 'major'] as const),
        root: one([0, 3]),
      });
      const pad1 = {
        padType: one(['midi', 'poly', 'mono', 'drum']),
        pitchMode: one(['note', 'noteTranspose']),
        arpEnabled,
        arpRate: one([3, 5, 7]),
        arpOctave: one([1, 2]),
        arpSync: one([1, 1, 0]),
        arpHold: one([false, true]),
      };
      const patterns = [pattern('kit1'), pattern('kit1'), pattern('kit2')];
      return project({ kits: { kit1: { pad1 }, kit2: { pad2: {} } }, patterns, current });
    };
    const shown = (): PatternId => one(['pat1', 'pat2']);

    const old = new Player(scene(shown(), true));
    // Twelve random acts make the past. They are functions, so that only the chosen one runs and
    // draws; the stretch after it may be no frames at all.
    for (let n = 0; n < 12; n++) {
      one([
        () => old.press(shown(), one([61, 65])),
        () => old.lift(one([61, 65])),
        () => old.take(scene(one(['pat1', 'pat2', 'pat3']), one([true, true, false])), one([false, false, true])),
        () => old.send(one<Command>([['transportPlay', 0, false], ['transportStop']])),
      ])();
      old.run(old.transport.now + one([0, 64, 6400, 32_000]));
    }
    // Either key may still be down, so both are lifted. Then comes a stop and a second of rest.
    old.lift(61);
    old.lift(65);
    old.send(['transportStop']);
    old.run(old.transport.now + RATE);

    // The music may play another pattern than the one on screen, in another kit perhaps.
    const last = scene(one(['pat1', 'pat2', 'pat3']), true);
    // Drawn once, before the two players part, or they would be given different tasks.
    const plays = one([true, false]);
    const view = shown();
    const [after, fresh] = [old, new Player(last)].map((player) => {
      player.take(last);
      if (plays) player.send(['transportPlay', 0, false]);
      player.run(player.transport.now + 640);
      player.take({ ...last, cursor: { ...last.cursor, currentSongPattern: view } });
      player.press(view);
      return player.hear(RATE);
    });
    expect(after, `seed ${seed}`).toEqual(fresh);
  }
});

// Transposes of the two patterns before and after the change, then the pitches heard from key 60.
// In the last case the music's 7 never counts: the key belongs to the second pattern, which goes
// from 0 to 5, hence 60 and 65.
test.each<[string, playing: boolean, before: readonly number[], after: readonly number[], heard: readonly number[]]>([
  ['at rest', false, [0, 0], [5, 0], [60, 65]],
  ['with the music', true, [0, 0], [5, 0], [60, 65]],
  ['beside music in another key, which it has no part in', true, [7, 0], [7, 0], [60]],
  ['beside music, in its own pattern', true, [7, 0], [7, 5], [60, 65]],
])('a held arpeggio follows its pattern %s', (_, playing, before, after, heard) => {
  const scene = ([one, other]: readonly number[], current: PatternId) =>
    project({
      kits: { kit1: { pad1: { padType: 'poly', pitchMode: 'noteTranspose', arpEnabled: true } } },
      patterns: [{ transpose: one }, { transpose: other }],
      current,
    });
  const player = new Player(scene(before, 'pat1'));
  if (playing) player.send(['transportPlay', 0, false]);
  player.run(640);
  // The key is pressed in the pattern whose transpose is 0 at first. Where that is the second, the
  // music stays in the first.
  const shown = before[0] === 0 ? 'pat1' : 'pat2';
  player.take(scene(before, shown));
  player.press(shown, 60);
  player.run(RATE);
  player.take(scene(after, shown));
  player.run(2 * RATE);
  expect([...new Set(player.starts().map(([, pitch]) => pitch))]).toEqual(heard);
});

test.each([true, false])(
  'a held arpeggio stays in its key when a pattern of another kit comes, playing: %s',
  (playing) => {
    const kits = {
      kit1: { pad1: { padType: 'poly', pitchMode: 'noteTranspose', arpEnabled: true } },
      kit2: { pad2: {} },
    };
    const scene = (current: PatternId) =>
      project({
        kits,
        patterns: [
          { transpose: 3, chainMode: 'chain', chainNext: 'pat2' },
          { kitId: 'kit2', transpose: 7 },
        ],
        current,
      });
    const player = new Player(scene('pat1'));
    if (playing) player.send(['transportPlay', 0, false]);
    player.run(640);
    player.press('pat1', 60);
    player.run(BAR);
    player.take(scene('pat2'));
    player.run(2 * BAR);
    // The key keeps the pattern it was pressed in: 60 + 3 = 63. Taking on the second pattern's
    // transpose would give 67.
    expect([...new Set(player.starts().map(([, pitch]) => pitch))]).toEqual([63]);
  },
);

test('keys play through a count-in, and join the music where it begins', () => {
  const player = new Player(project({ kits: { kit1: { pad1: { padType: 'poly', arpEnabled: true } } } }));
  player.transport.metronome.leading = true;
  player.transport.recorder.armed = true;
  player.send(['transportPlay', 0, false]);
  player.run(64_000);
  player.press('pat1');
  const frames = player.run(BAR + 2 * CELL).map(([frame]) => frame);
  // Before the music the beat is the key's own: every 6,000 frames from the press at 64,000, up to
  // 94,000. At the bar the track gets its grid, and the tick due at 100,000 gives way to one on
  // the bar itself.
  expect(frames).toEqual([64_000, 70_000, 76_000, 82_000, 88_000, 94_000, BAR, BAR + CELL, BAR + 2 * CELL]);
});

test('an arpeggio goes on when its track gets other cells, and repeats no tick', () => {
  const spec = (steps: number) =>
    project({
      kits: { kit1: { pad1: { padType: 'poly', arpEnabled: true } } },
      patterns: [{ tracks: { pad1: { steps } } }],
    });
  // The cells change at sixteen points of a cell, as a tick found on the new grid still sounds
  // late within its first quarter, but is waited for after that.
  for (let at = 0; at < CELL; at += CELL / 16) {
    const player = new Player(spec(16));
    player.send(['transportPlay', 0, false]);
    player.press('pat1');
    const [[before]] = player.run(8.5 * BAR + at).slice(-1);
    player.take(spec(8));
    const frames = [before, ...player.run(9.5 * BAR).map(([frame]) => frame)];
    // Without hits the least distance would be infinite, and the check below would pass on
    // silence.
    expect(frames.length).toBeGreaterThan(6);
    // The slice shifts the index by one, so each frame is measured against the one before, the
    // first against the last hit on the old cells.
    expect(Math.min(...frames.slice(1).map((frame, n) => frame - frames[n]))).toBeGreaterThanOrEqual(CELL);
  }
});
