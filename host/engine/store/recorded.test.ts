import { expect, test } from 'vitest';
import { chance } from '../../../tests/fixtures/random_edits';
import type { KitId, Project, TrackId } from '../../../vocabulary';
import { apply, type Command } from '../../sound/transport/commands';
import {
  Listener,
  type PatternSpec,
  type ProjectSpec,
  project,
  RATE,
  type TrackSpec,
} from '../../sound/transport/fixture';
import { type TakeStore, Takes } from '../../sound/transport/take';
import { Ids } from './ids';
import { withPlayedLength, withPlayedNote } from './recorded';

const SONGS = Number(process.env.TAKES ?? 150);
const SEED = Number(process.env.SEED ?? 1);

interface Key {
  readonly pitch: number;
  readonly track: TrackId;
  readonly from: number;
  readonly to: number;
}

/** Patterns that follow one another, on kits and at tempi of their own; some come round before they go on. */
function chained(pick: (most: number) => number): Project {
  const kits: NonNullable<ProjectSpec['kits']> = { kit1: { pad1: {}, pad2: {} }, kit2: { pad3: {} } };
  const count = 2 + pick(3);
  const patterns = Array.from({ length: count }, (_, at): PatternSpec => {
    const kitId: KitId = pick(3) ? 'kit1' : 'kit2';
    const patternBeats = 1 + pick(4);
    const tracks = Object.keys(kits[kitId]).map((track): [string, TrackSpec] => {
      const beats = pick(4) ? patternBeats : 1 + pick(4);
      return [track, { beats, steps: beats * (1 + pick(4)), swing: pick(3) ? 0 : pick(5) / 10 }];
    });
    const next = at + 1 < count ? (`pat${at + 2}` as const) : null;
    const chain = { chainMode: 'chain', chainRepeat: 1 + pick(2), chainNext: next } as const;
    return { kitId, patternBeats, bpm: 70 + pick(120), ...chain, tracks: Object.fromEntries(tracks) };
  });
  return project({ kits, patterns });
}

/** Plays the keys into the project, and answers it with what was written. */
function taken(document: Project, keys: readonly Key[], latency: number): Project {
  const listener = new Listener(document);
  let number = 0;
  const send = (...command: Command) => apply(listener.transport, ++number, command);
  send('setUiSelection', '', -1, true);
  send('setOutputLatency', latency);
  send('transportPlay', 0, false);
  const moves = keys.flatMap(({ from, to, track, pitch }) => [
    { at: from + latency, command: ['recordNoteOn', track, pitch, 1, 0] as Command },
    { at: to + latency, command: ['recordNoteOff', track, pitch] as Command },
  ]);
  for (const { at, command } of moves.sort((one, other) => one.at - other.at)) {
    listener.run(at);
    send(...command);
  }
  while (listener.transport.playing) listener.run(listener.transport.now + 64);
  const desk = { ids: new Ids(), clipboards: {}, lastNotes: new Map() };
  let written = document;
  const store: TakeStore = {
    recordNote(pattern, track, cell, played) {
      const id = desk.ids.mint('note');
      written = withPlayedNote(written, { pattern, track, cell }, { ...played, id }, desk);
      return id;
    },
    recordNoteLength(...change) {
      written = withPlayedLength(written, ...change);
      return 1;
    },
    recordLanePoints: () => 0,
  };
  new Takes().drain(listener.transport.recorder.placed, store);
  return written;
}

/** The note of that pitch, with the length of a cell in frames and what else its track counts by. */
function noteOf({ patterns, cells }: Project, track: TrackId, pitch: number) {
  for (const { id, bpm, tracks } of patterns) {
    for (const step of cells[id][track] ?? []) {
      const found = step?.notes.find(({ noteNum }) => noteNum === pitch);
      const { beats, steps, swing } = tracks[track];
      if (found) return { length: found.length, cell: ((60 * RATE) / bpm) * (beats / steps), steps, swing };
    }
  }
  throw new Error(`${pitch} was not written`);
}

test('whatever is played over patterns that follow one another is heard again where it was played', () => {
  for (let song = 0; song < SONGS; song++) {
    const random = chance(SEED * 10000 + song);
    const pick = (most: number) => Math.floor(random() * most);
    const document = chained(pick);
    const plain = new Listener(document);
    apply(plain.transport, 1, ['transportPlay', 0, false]);
    // Where each pattern is entered, and what it is.
    const turns: { frame: number; pattern: string }[] = [];
    while (plain.transport.playing) {
      const pattern = plain.transport.playingPattern!;
      if (turns.at(-1)?.pattern !== pattern.id) turns.push({ frame: plain.transport.now, pattern: pattern.id });
      plain.run(plain.transport.now + 64);
    }
    const end = plain.transport.now;
    const latency = pick(3) ? 64 * pick(80) : 0;
    const keys = Array.from({ length: 12 }, (_, n): Key => {
      // Many a little before a change, where everything is difficult.
      const near = turns[pick(turns.length)].frame - 64 * pick(40);
      const wish = pick(2) && near > 0 ? near : 64 * pick((end - latency) / 64 - 1);
      // In the very block of a change it is anybody's guess on which side of it a key falls.
      const from = wish - (turns.some(({ frame }) => frame > 0 && Math.abs(frame - wish) < 128) ? 256 : 0);
      const pattern = document.patterns.find(
        ({ id }) => id === turns.filter(({ frame }) => frame <= from).at(-1)!.pattern,
      )!;
      const tracks = document.kits[pattern.kitId].order;
      return { pitch: 40 + n, track: tracks[pick(tracks.length)], from, to: from + 64 * (10 + pick(800)) };
    });
    const written = taken(document, keys, latency);
    const again = new Listener(written);
    apply(again.transport, 1, ['transportPlay', 0, false]);
    again.run(end + 64);
    const heard = again.lengths();
    for (const { pitch, track, from, to } of keys) {
      const turn = turns.find(({ frame }) => frame > from)?.frame ?? end;
      const off = Math.min(...heard.filter((one) => one.pitch === pitch).map((one) => Math.abs(one.from - from)));
      // Just before a change it sounds with the change.
      const early = turn - from < RATE / 4 ? turn - from + 64 : 0;
      const which = `song ${song}: ${pitch} on ${track} at ${from}, turn ${turn}`;
      expect(off, which).toBeLessThanOrEqual(Math.max(2, early));
      // However far it was held, it lasts as long as it did, at the tempo of where it began.
      const { length, cell, steps, swing } = noteOf(written, track, pitch);
      if (swing > 0) continue;
      const held = Math.min(steps, (Math.min(to, end - latency) - from) / cell);
      expect(Math.abs(length - held) * cell, `${which}, held ${held} cells`).toBeLessThanOrEqual(Math.max(65, early));
    }
  }
});
