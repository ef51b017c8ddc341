import { describe, expect, test } from 'vitest';
import type { ParamMap } from '../../../vocabulary/index';
import { EVENT, NOTE_FLAG } from '../events';
import { apply, type Command } from './commands';
import { CELL, cells, Listener, note, type ProjectSpec, project, RATE, step } from './fixture';

const press = (pitch: number, track = 'pad1' as const): Command => [
  'trigger',
  ...([-1, track, 0, -1, 1, pitch, false, -1, 'pat1', -1] as const),
];
const lift = (pitch: number): Command => ['noteOff', -1, 'pad1', 0, pitch];

function keys(params: ParamMap = { padType: 'poly' }, more: ProjectSpec = {}) {
  const listener = new Listener(project({ kits: { kit1: { pad1: params } }, ...more }));
  let number = 0;
  const send = (...commands: Command[]) => {
    for (const command of commands) apply(listener.transport, ++number, command);
  };
  const ends = () => listener.lengths().map(({ pitch, to }) => [pitch, to]);
  return { listener, send, ends };
}

describe('keys and latches', () => {
  test('a press whose end came before the first block is still heard', () => {
    const { send, ends } = keys();
    send(press(60), lift(60));
    expect(ends()).toEqual([[60, 4800]]);
  });

  test('a latched note outlives the mode and ends at its own next note-off', () => {
    const { listener, send, ends } = keys();
    send(['setKbHold', 1], press(60));
    listener.run(640);
    send(lift(60), ['setKbHold', 0]);
    listener.run(6400);
    expect(ends()).toEqual([[60, undefined]]);
    send(lift(60));
    expect(ends()).toEqual([[60, 6400]]);
  });

  test('on a mono track the latched note gives way to the next press, tied', () => {
    const { listener, send, ends } = keys({ padType: 'mono' });
    send(['setKbHold', 1], press(60), lift(60));
    listener.run(640);
    send(press(67));
    expect(ends()).toEqual([
      [60, 640],
      [67, undefined],
    ]);
    expect(listener.heard.filter(({ kind }) => kind === EVENT.noteOn)[1].args[4]).toBe(NOTE_FLAG.tied);
  });

  test('a key held over a handover does not ring for ever, and never ends a step', () => {
    const list = cells(16, { 0: step([note(60, { length: 8 })]) });
    const { listener, send } = keys({ padType: 'poly' }, { patterns: [{ tracks: { pad1: { cells: list } } }] });
    send(['transportPlay', 0, false]);
    listener.run(CELL);
    send(press(60));
    listener.run(2 * CELL);
    send(['handoverToKit', 'kit1']);
    listener.run(9 * CELL);
    expect(listener.lengths()).toEqual([
      { pitch: 60, from: 0, to: 8 * CELL },
      { pitch: 60, from: Math.ceil(CELL / 64) * 64, to: Math.ceil((2 * CELL) / 64) * 64 },
    ]);
  });

  test('a key held over a handover ends too where the view is ahead and the music has yet to begin', () => {
    const { listener, send, ends } = keys();
    send(press(60));
    listener.run(640);
    send(['handoverToKit', 'kit1']);
    expect(ends()).toEqual([[60, 640]]);
  });

  test('the note-off names the note as played, though the key was transposed and then moved', () => {
    const at = (transpose: number) =>
      project({ kits: { kit1: { pad1: { padType: 'poly', pitchMode: 'noteTranspose' } } }, patterns: [{ transpose }] });
    const { listener, send, ends } = keys();
    listener.transport.stage(at(5), 2);
    send(press(60));
    listener.run(640);
    listener.transport.stage(at(7), 3);
    send(lift(60));
    expect(ends()).toEqual([[65, 640]]);
  });

  test('all notes off reaches the kit on screen before anything has played', () => {
    const { listener, send } = keys();
    send(press(60), ['allNotesOff', 0, -1]);
    const releases = listener.heard.filter(({ kind }) => kind === EVENT.releaseAll);
    expect(releases.map(({ args }) => args.slice(0, 2))).toEqual([[1, 240]]);
  });

  test('notes begun on the kit on screen outlive the stop of another one', () => {
    const kits = { kit1: { pad1: {} }, kit2: { pad2: {} } };
    const spec = project({ kits, patterns: [{}, { kitId: 'kit2' }] });
    const listener = new Listener(spec);
    listener.transport.play(false);
    listener.transport.stage({ ...spec, cursor: { currentSongPattern: 'pat2', octave: 0 } }, 2);
    apply(listener.transport, 1, ['trigger', -1, 'pad2', 0, -1, 1, 60, false, -1, 'pat2', -1]);
    listener.run(640);
    apply(listener.transport, 2, ['transportStop']);
    apply(listener.transport, 3, ['allNotesOff', 0, -1]);
    const released = () => listener.heard.filter(({ kind }) => kind === EVENT.releaseAll).map(({ args }) => args[0]);
    expect(released()).toEqual([1]);
    expect(listener.lengths()[0].to).toBeUndefined();
    apply(listener.transport, 4, ['noteOff', -1, 'pad2', 0, 60]);
    expect(listener.lengths()[0].to).toBe(640);
  });

  test.each<[string, Command]>([
    ['a track that is gone', ['trigger', -1, 'pad9', 0, -1, 1, 60, false, -1, 'pat1', -1]],
    ['a pattern that does not exist', ['trigger', -1, 'pad1', 0, -1, 1, 60, false, -1, 'pat9', -1]],
  ])('%s is silent', (_, command) => {
    const { listener, send } = keys();
    send(command);
    expect(listener.starts()).toEqual([]);
  });
});

describe('the arpeggiator', () => {
  const chord = (params: ParamMap, cellsPlayed = 8) => {
    const list = cells(16, { 0: step([60, 64, 67].map((pitch) => note(pitch, { length: cellsPlayed }))) });
    const listener = new Listener(
      project({
        kits: { kit1: { pad1: { padType: 'poly', arpEnabled: true, ...params } } },
        patterns: [{ tracks: { pad1: { cells: list } } }],
      }),
    );
    listener.transport.play(false);
    return listener;
  };

  test.each<[string, ParamMap, number[]]>([
    ['up', { arpType: 0 }, [60, 64, 67, 60, 64, 67, 60, 64]],
    ['down', { arpType: 1 }, [67, 64, 60, 67, 64, 60, 67, 64]],
    ['up and down, ends once', { arpType: 2 }, [60, 64, 67, 64, 60, 64, 67, 64]],
    ['down and up', { arpType: 3 }, [67, 64, 60, 64, 67, 64, 60, 64]],
    ['two octaves', { arpOctave: 2 }, [60, 64, 67, 72, 76, 79, 60, 64]],
    ['starts later by a share of the order', { arpRotation: 0.4 }, [64, 67, 60, 64, 67, 60, 64, 67]],
    ['pulses leave ticks out and do not advance', { arpPulses: 2, arpLength: 4 }, [60, 64, 67, 60]],
    ['ratchets repeat each', { arpRatchet: 2, arpRate: 2 }, [60, 60, 64, 64, 67, 67, 60, 60]],
  ])('plays %s', (_, params, pitches) => {
    expect(
      chord(params)
        .run(12 * CELL)
        .map(([, pitch]) => pitch),
    ).toEqual(pitches);
  });

  test('ticks lie on the grid of the pattern, at three to two cells as well', () => {
    const frames = chord({ arpRate: 7 })
      .run(8 * CELL)
      .map(([frame]) => frame);
    expect(frames).toEqual(Array.from({ length: 12 }, (_, tick) => tick * 4000));
  });

  test.each([81, 86, 120])('a step a quarter of a tick behind one waits for the next in every loop at %i', (bpm) => {
    const tracks = { pad1: { cells: cells(16, { 1: step([note(60, { length: 8 })]) }) } };
    const kits = { kit1: { pad1: { padType: 'poly', arpEnabled: true, arpRate: 0 } } };
    const listener = new Listener(project({ kits, patterns: [{ bpm, tracks }] }));
    const begun = 128_384;
    listener.run(begun);
    listener.transport.play(false);
    const cell = (RATE * 15) / bpm;
    const played = listener.run(begun + 16 * 16 * cell - 64).map(([frame]) => Math.round((frame - begun) / cell) % 16);
    expect(played).toEqual(Array.from({ length: 16 }, () => [4, 8]).flat());
  });

  test('hold runs on after the notes until the next one', () => {
    expect(chord({ arpHold: true }, 1).run(16 * CELL - 64).length).toBe(16);
    expect(chord({ arpHold: false }, 1).run(16 * CELL - 64).length).toBe(1);
  });

  test('under keys that are held on a project just loaded it has the tempo on screen', () => {
    const params = { padType: 'poly', arpEnabled: true };
    const listener = new Listener(project({ kits: { kit1: { pad1: params } }, patterns: [{ bpm: 240 }] }));
    apply(listener.transport, 1, ['trigger', -1, 'pad1', 0, -1, 1, 60, false, -1, 'pat1', -1]);
    expect(listener.run(4 * CELL - 64).map(([frame]) => frame)).toEqual([0, 1, 2, 3, 4, 5, 6, 7].map((n) => n * 3000));
  });

  test('what it holds ends when the music goes on with another kit; a key that is down feeds it on, in time', () => {
    const arp = { padType: 'poly', arpEnabled: true, arpHold: true };
    const tracks = { pad1: { cells: cells(16, { 0: step([60]) }) } };
    const chain = { chainMode: 'chain', chainNext: 'pat2', bpm: 240 } as const;
    const listener = new Listener(
      project({
        kits: { kit1: { pad1: arp, pad2: arp }, kit2: { pad3: {} } },
        patterns: [
          { ...chain, tracks },
          { kitId: 'kit2', bpm: 180 },
        ],
      }),
    );
    listener.transport.play(false);
    apply(listener.transport, 1, ['trigger', -1, 'pad2', 0, -1, 1, 72, false, -1, 'pat1', -1]);
    expect(listener.run(8 * CELL - 64).length).toBe(32);
    const later = listener.run(16 * CELL);
    expect(new Set(later.map(([, pitch]) => pitch))).toEqual(new Set([72]));
    const apart = later.slice(2).map(([frame], n) => frame - later[n + 1][0]);
    expect(new Set(apart)).toEqual(new Set([4000]));
  });

  test('a new tempo ends the notes of steps after as many ticks', () => {
    const listener = chord({}, 4);
    const { transport } = listener;
    transport.advance(64);
    const { project } = transport;
    if (project) transport.stage({ ...project, patterns: [{ ...project.patterns[0], bpm: 480 }] }, 2);
    listener.run(4 * CELL - 64);
    expect(listener.starts().length).toBe(4);
  });

  test.each<[string, ParamMap, number[]]>([
    ['off', { arpEnabled: false }, []],
    ['to a rate of its own', { arpSync: 0, arpRateHz: 10 }, [12000, 16800, 21600]],
  ])('turned %s under a held key it obeys at once', (_, params, frames) => {
    const { listener, send } = keys({ padType: 'poly', arpEnabled: true });
    send(press(60));
    listener.run(7680);
    const turned = project({ kits: { kit1: { pad1: { padType: 'poly', arpEnabled: true, ...params } } } });
    listener.transport.stage(turned, 2);
    expect(listener.run(24000).map(([frame]) => frame)).toEqual(frames);
  });

  test('held keys run without the transport, and stop when they are let go', () => {
    const { listener, send } = keys({ padType: 'poly', arpEnabled: true, arpSync: 0, arpRateHz: 10 });
    send(press(60), press(67));
    listener.run(14400 - 64);
    send(lift(60), lift(67));
    listener.run(48000);
    expect(listener.starts()).toEqual([
      [0, 60],
      [4800, 67],
      [9600, 60],
    ]);
  });
});
