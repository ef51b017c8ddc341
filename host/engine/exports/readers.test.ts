/** What the app exports, as other programs read it. `npm test` installs them where it may. */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { desk, song } from '../../../tests/fixtures/export_desk';
import { type KitId, PAD_MIDI_ABSENT, type TrackId } from '../../../vocabulary';
import { cells, note, project, step } from '../../sound/transport/fixture';

/**
 * One folder serves the whole run; a file stored under a name used before replaces the earlier
 * one.
 */
const folder = mkdtempSync(join(tmpdir(), 'export-'));
afterAll(() => rmSync(folder, { recursive: true }));

function stored(name: string, bytes: Uint8Array): string {
  const file = join(folder, name);
  writeFileSync(file, bytes);
  return file;
}

/** Null where the program is not installed. */
function told(program: string, ...args: string[]): { said: string; warned: string; status: number | null } | null {
  // A program that cannot be started sets error, whereas one that merely fails still returns its
  // status. Output beyond maxBuffer sets error too, so the limit is raised to 64 MiB to keep a
  // long dump from passing for a missing program.
  const { error, stdout, stderr, status } = spawnSync(program, args, { encoding: 'utf8', maxBuffer: 2 ** 26 });
  return error ? null : { said: stdout.trim(), warned: stderr.trim(), status };
}

/**
 * Runs while the tests are being collected, because skipIf needs its answer then. The exit status
 * of --version does not matter, only whether the program starts.
 */
const lacks = (program: string) => {
  const missing = told(program, '--version') === null;
  if (missing) console.log(`${program} is not installed: nobody else reads these files here.`);
  return missing;
};

test.skipIf(lacks('sox'))('sox reads files of every rate and depth to their last frame', async () => {
  const written = [];
  for (const rate of [44100, 48000, 96000]) {
    for (const bits of [16, 24, 32]) {
      // With the tail left out, body is the full number of frames that the file should hold.
      const { body, bytes } = await desk(() => null).file(song, ['armPattern', 'pat1', 'pad1'], {
        rate,
        bits,
        tail: false,
      });
      const coded = bits === 32 ? 'Floating Point PCM' : 'Signed Integer PCM';
      // The order of these facts has to follow the order of the soxi flags below: rate, bits,
      // channels, frames, encoding.
      written.push({ file: stored(`${rate}-${bits}.wav`, bytes), facts: [rate, bits, 2, body, coded].join() });
    }
  }
  const files = written.map(({ file }) => file);
  // Given several files, soxi prints one line for each, so this is a table by flag and then by
  // file; the comparison turns it round to one row per file.
  const facts = ['-r', '-b', '-c', '-s', '-e'].map((flag) => told('soxi', flag, ...files)?.said.split('\n') ?? []);
  expect(files.map((_, at) => facts.map((one) => one[at]).join())).toEqual(written.map(({ facts }) => facts));
  // Output to -n makes sox decode the whole file without writing anything, and a file that ends
  // early would show up as a warning.
  for (const file of files) expect(told('sox', '-V2', file, '-n')).toEqual({ said: '', warned: '', status: 0 });
});

/** Each line: track, tick, kind, channel, number, value. */
function lines(bytes: Uint8Array): string[][] {
  const dump = told('midicsv', stored('notes.mid', bytes));
  // A warning from midicsv fails the test even where it could still print the events.
  expect(dump).toMatchObject({ status: 0, warned: '' });
  return dump?.said.split('\n').map((line) => line.split(', ')) ?? [];
}

test.skipIf(lacks('midicsv'))('a MIDI file holds the notes of the grid', async () => {
  const document = project({
    kits: {
      kit1: {
        pad1: { padType: 'drum' },
        pad2: { padType: 'poly', pitchMode: 'noteTranspose' },
        pad3: { padType: 'midi' },
      },
    },
    patterns: [
      {
        bpm: 130,
        tracks: {
          pad1: { cells: cells(16, { 0: step([36]), 6: step([36]) }) },
          pad2: { steps: 12, cells: cells(12, { 3: step([60, 64].map((pitch) => note(pitch, { length: 2 }))) }) },
          pad3: { cells: cells(16, { 15: step([note(50, { length: 4 })]) }) },
        },
      },
    ],
    song: [{ repeats: 2 }, { transpose: 5, bpm: 87.5, beats: 2 }],
  });
  const { code, bytes } = await desk(() => null).midi(document, ['armSong']);
  const read = lines(bytes);
  expect(code).toBe(0);
  // Format 1 with four tracks, the first without notes and one for each pad after it, at 960 ticks
  // a beat. Pads therefore start at track 2.
  expect(read[0]).toEqual(['0', '0', 'Header', '1', '4', '960']);
  // Sorted as text, like the expected lines, so only the set of events counts here and not their
  // order within a tick.
  const notes = (track: number) =>
    read
      .filter(([of, , kind]) => kind.startsWith('Note_') && Number(of) === track)
      .map(([, tick, kind, channel, pitch]) => `${tick} ${kind === 'Note_on_c' ? '+' : '-'}${pitch} on ${channel}`)
      .sort();
  const beat = 960;
  // A cell is a sixteenth, 240 ticks; lengths in other grids are given as a multiple of it.
  const played = (channel: number, cells: number, notes: readonly (readonly [at: number, pitch: number])[]) =>
    notes
      .flatMap(([at, pitch]) => [`${at * beat} +${pitch}`, `${at * beat + cells * 240} -${pitch}`])
      .map((line) => `${line} on ${channel}`)
      .sort();
  // Cells 0 and 6 lie at beats 0 and 1.5. The first row plays twice and the second starts at beat
  // 8, whose transposition leaves the drum on key 36.
  expect(notes(2)).toEqual(
    played(
      9,
      1,
      [0, 1.5, 4, 5.5, 8, 9.5].map((at) => [at, 36]),
    ),
  );
  // Twelve cells in four beats, and a row that lies five semitones higher.
  const chords = [
    [1, 60],
    [1, 64],
    [5, 60],
    [5, 64],
    [9, 65],
    [9, 69],
  ] as const;
  // Each of the twelve cells takes 320 ticks, so a length of two is 640, or 8/3 sixteenths.
  expect(notes(3)).toEqual(played(1, 8 / 3, chords));
  // The last one would ring into the row that cuts it short.
  expect(notes(4)).toEqual(
    played(0, 4, [
      [3.75, 50],
      [7.75, 50],
    ]),
  );
  // Microseconds per beat: 60,000,000 / 130 gives 461538 and 60,000,000 / 87.5 gives 685714. The
  // repeat at beat 4 adds no tempo event.
  expect(read.filter(([, , kind]) => kind === 'Tempo').map(([, tick, , micros]) => [tick, micros])).toEqual([
    ['0', '461538'],
    [`${8 * beat}`, '685714'],
  ]);
  // Every track ends at beat 10, after 4 + 4 + 2, however early its last note stops.
  const ends = read.filter(([, , kind]) => kind === 'End_track').map(([, tick]) => tick);
  expect(new Set(ends)).toEqual(new Set([`${10 * beat}`]));
});

test.skipIf(lacks('midicsv'))(
  'in a MIDI file each instrument has its program, and then its lanes, before its kit begins, and is left at rest',
  async () => {
    const hit = { cells: cells(16, { 0: step([60]) }) };
    const points = [{ t: 0, v: 1, b: 0 }];
    const lanes = [
      { id: 'lane1', target: 'cc:74', stepCount: 16, lengthBeats: 4, snapToSteps: false, points },
    ] as const;
    const plain = project({
      kits: {
        kit1: { pad1: { padType: 'midi' }, pad2: { padType: 'poly' }, pad3: { padType: 'drum' } },
        kit2: { pad4: { padType: 'midi' } },
      },
      patterns: [
        { tracks: { pad1: hit, pad2: hit, pad3: hit } },
        { kitId: 'kit2', tracks: { pad4: { ...hit, lanes } } },
      ],
      song: [{}, { pattern: 'pat2' }, {}],
    });
    const set = (kit: KitId, pad: TrackId, fields: object) => Object.assign(plain.kits[kit].pads[pad], fields);
    // Channel 1 of the project is channel 0 in the dump, which counts from zero.
    set('kit1', 'pad1', { midi: { ...PAD_MIDI_ABSENT, channel: 1, program: 48 } });
    // The value that controller 74 has at rest in kit2, while the lane holds it at 127.
    const ccControls = [{ id: 'ctrl1', ccNum: 74, value: 9 }];
    set('kit2', 'pad4', { midi: { ...PAD_MIDI_ABSENT, channel: 1, program: 16 }, ccControls });
    set('kit1', 'pad3', { name: 'Snare' });
    const { bytes } = await desk(() => null).midi(plain, ['armSong']);
    // Ticks become beats with two decimals, and the velocity is cut from notes alone. Sorting is
    // by text, so at one beat C precedes P whatever their order in the file.
    const told = lines(bytes)
      .filter(([, , kind]) => /^(Program|Control|Note_on)_c$/.test(kind))
      .map(([, tick, kind, channel, ...values]) =>
        [(Number(tick) / 960).toFixed(2), kind[0], channel, ...values].join(' '),
      )
      .map((line) => line.replace(/(N.*) \d+$/, '$1'))
      .sort();
    const first = (beat: string) => [`${beat} N 0 60`, `${beat} N 1 60`, `${beat} N 9 38`];
    // The second kit starts at beat 4: its program and resting value come at 3.96, its lane's
    // first value at 3.98, then the note. Before beat 8 the first program returns and the
    // controller goes back to 9.
    expect(told).toEqual([
      ...first('0.00'),
      '0.00 P 0 48',
      ...['3.96 C 0 74 9', '3.96 P 0 16', '3.98 C 0 74 127', '4.00 N 0 60'],
      ...['7.96 P 0 48', '7.98 C 0 74 9'],
      ...first('8.00'),
    ]);
  },
);

test.skipIf(lacks('midicsv'))(
  'in a MIDI file kits on one channel leave each other the controllers, and the glide',
  async () => {
    // A lane of one point holds its value throughout: for the bend 0 is the lowest and 1 is 16383,
    // for a controller 1 is 127.
    const lane = (target: string, v: number) =>
      ({
        id: 'lane1',
        target,
        stepCount: 16,
        lengthBeats: 4,
        snapToSteps: false,
        points: [{ t: 0, v, b: 0 }],
      }) as const;
    const hit = { cells: cells(16, { 0: step([60]) }) };
    const slide = { cells: cells(16, { 0: step([60], { portamento: true }) }) };
    const document = project({
      kits: { kit1: { pad1: { padType: 'midi' } }, kit2: { pad2: { padType: 'midi' } } },
      patterns: [
        { tracks: { pad1: { ...slide, lanes: [lane('pb', 0), lane('cc:74', 1)] } } },
        { kitId: 'kit2', tracks: { pad2: { ...hit, lanes: [lane('pb', 1)] } } },
      ],
      song: [{}, { pattern: 'pat2' }, {}],
    });
    const ccControls = [{ id: 'ctrl1', ccNum: 74, value: 9 }];
    Object.assign(document.kits.kit2.pads.pad2, { ccControls });
    const { bytes } = await desk(() => null).midi(document, ['armSong']);
    const state = new Map<string, string>();
    const heard: string[][] = [];
    // Plays the events back as a receiver would take them, by tick and then by track; the sort is
    // stable, so events of one track at one tick keep their file order.
    for (const [, , kind, , ...values] of lines(bytes).sort(([a, one], [b, two]) => +one - +two || +a - +b)) {
      if (kind === 'Note_on_c') heard.push([...state.values()]);
      else if (kind === 'Pitch_bend_c') state.set('pb', values[0]);
      else if (kind === 'Control_c') state.set(values[0], values[1]);
    }
    // Each row is the state at a note: glide, bend, controller 74. A Map keeps the place of a key
    // when its value changes, so the columns stay put.
    expect(heard).toEqual([
      ['127', '0', '127'],
      ['0', '16383', '9'],
      ['127', '0', '127'],
    ]);
    // At the end the glide is off and the bend centred at 8192; controller 74 keeps 127, as kit1
    // states no resting value for it.
    expect([...state.values()]).toEqual(['0', '8192', '127']);
  },
);

test.skipIf(lacks('midicsv'))('a MIDI file has a drum on the key of its kind, unless it plays a tune', async () => {
  // A note of three cells overlaps a chord on cell 2, which tells a held melody from a drum struck
  // again on one key.
  const tune = { cells: cells(16, { 0: step([note(60, { length: 3 })]), 2: step([62, 64]) }) };
  const pitched = { osc1FixedPitch: false };
  const document = project({
    kits: { kit1: { pad1: {}, pad2: pitched, pad3: { ...pitched, pitchMode: 'fixed' }, pad4: {} } },
    patterns: [{ tracks: { pad1: tune, pad2: tune, pad3: tune, pad4: tune } }],
  });
  const { pads } = document.kits.kit1;
  for (const track of ['pad1', 'pad2', 'pad3'] as const) Object.assign(pads[track], { name: 'Kick' });
  const { bytes } = await desk(() => null).midi(document, ['armPattern', 'pat1', null]);
  const notes = (track: number) =>
    lines(bytes)
      .filter(([of, , kind]) => kind.startsWith('Note_') && Number(of) === track)
      .map(([, tick, kind, channel, key]) => `${tick} ${kind === 'Note_on_c' ? '+' : '-'}${key} on ${channel}`);
  // Left unsorted when compared: the first hit is cut from 720 to 480 ticks, and its end must
  // precede the new start, or it would silence that one. The chord becomes a single hit.
  const kick = ['0 +36 on 9', '480 -36 on 9', '480 +36 on 9', '720 -36 on 9'];
  const played = (channel: number) =>
    ['0 +60', '480 +62', '480 +64', '720 -60', '720 -62', '720 -64'].map((line) => `${line} on ${channel}`);
  // The pads stand on tracks 2 to 5. A fixed pitchMode puts pad3 back on the kick's key, while
  // pad4, not named here, keeps the written pitches on the drum channel.
  expect([notes(2), notes(3).sort(), notes(4), notes(5).sort()]).toEqual([kick, played(0), kick, played(9)]);
});
