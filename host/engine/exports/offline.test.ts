/*
 * Exports small songs through the offline engine and checks the bytes, counts and status codes
 * that come back. Each desk is handed the function that grants storage: with memoryScratch a file
 * can be written from what the listening put aside, while a null answer means rendering it again.
 * The cancel test drives the engine directly, and needs init before load and arm, which do nothing
 * without an engine. The last test replaces the global Worker to count how many run.
 */
import { expect, test, vi } from 'vitest';
import { desk, MOST, memoryScratch, RATE, song } from '../../../tests/fixtures/export_desk';
import type { Project, TrackId } from '../../../vocabulary';
import { MemoryWriter } from '../files/memory';
import { RenderLink } from '../render_link';
import { Crew } from './crew';

/**
 * A track missing from names gets undefined as its name. Kits and pads are copied, so the shared
 * song stays unchanged for other tests.
 */
const named = (names: { readonly [track: TrackId]: string }): Project => {
  const kits = Object.entries(song.kits).map(([id, kit]) => {
    const pads = Object.entries(kit.pads).map(([track, pad]) => [track, { ...pad, name: names[track as TrackId] }]);
    return [id, { ...kit, pads: Object.fromEntries(pads) }];
  });
  return { ...song, kits: Object.fromEntries(kits) };
};

/**
 * Samples of a float file begin at byte 58, which is no multiple of four, so a Float32Array cannot
 * view them in place; slice copies them to a buffer of their own.
 */
const floats = (bytes: Uint8Array<ArrayBuffer>) => new Float32Array(bytes.slice(58).buffer);

test('a file is the same whether the listening was kept or there was no room for it', async () => {
  const kept = await desk(memoryScratch).file(song, ['armSong']);
  const again = await desk(() => null).file(song, ['armSong']);
  expect(kept.codes).toEqual([0, 0, 0]);
  expect(kept.rings).toBeGreaterThan(RATE / 10);
  // Two channels of two bytes make 4 bytes a frame, after a head of 44.
  expect(kept.bytes.length).toBe(44 + 4 * (kept.body + kept.rings));
  expect(Buffer.from(kept.bytes).equals(Buffer.from(again.bytes))).toBe(true);
  const last = new Int16Array(kept.bytes.buffer).subarray(-2 * 32);
  expect(last.every((sample) => Math.abs(sample) <= 1)).toBe(true);

  // Without a tail the file is exactly four beats at 173 bpm, with 6 bytes a frame at 24 bits.
  const loop = await desk(memoryScratch).file(song, ['armPattern', 'pat2', null], { tail: false, bits: 24 });
  expect(loop.bytes.length).toBe(44 + 6 * Math.round((4 * 60 * RATE) / 173));
});

test.each([memoryScratch, () => null])(
  'what changes while a song is listened to comes with its next export',
  async (room) => {
    const { file } = desk(room);
    const faster = { ...song, patterns: song.patterns.map((head) => ({ ...head, bpm: head.bpm + 40 })) };
    const before = await file(song, ['armSong']);
    // Writing still uses the project that was heard; destroying that second engine clears it, so
    // the export after this one gets the faster song.
    expect(Buffer.compare((await file(song, ['armSong'], { later: faster })).bytes, before.bytes)).toBe(0);
    expect((await file(faster, ['armSong'])).body).toBeLessThan(before.body);
  },
);

test('what never falls silent ends at the limit, faded to nothing', async () => {
  const { kit1 } = song.kits;
  const endless = { ...song, kits: { ...song.kits, kit1: { ...kit1, fxParams: { delayFeedback: 1 } } } };
  const { rings, bytes } = await desk(memoryScratch).file(endless, ['armPattern', 'pat1', 'pad1'], { bits: 32 });
  const samples = floats(bytes);
  expect(rings).toBe(MOST);
  // On the last frame the fade's way reaches 1, and its gain 1 - 1 * 1 * (3 - 2) is exactly 0.
  expect(samples.slice(-2).every((sample) => sample === 0)).toBe(true);
  // Ten thousand stereo frames that end a second before the file does: still audible, so the
  // silence comes from the fade.
  const before = samples.slice(-2 * RATE - 20_000, -2 * RATE);
  expect(before.some((sample) => Math.abs(sample) > 1e-3)).toBe(true);
});

test('what was louder than its file can say is counted, and floats keep it', async () => {
  const { kit1 } = song.kits;
  const { pad2 } = kit1.pads;
  const clipped = async (gain: number, bits: number) => {
    const pads = { ...kit1.pads, pad2: { ...pad2, params: { ...pad2.params, gain } } };
    const { offline, file } = desk(memoryScratch);
    const document = { ...song, kits: { ...song.kits, kit1: { ...kit1, pads } } };
    await file(document, ['armPattern', 'pat1', 'pad2'], { bits, bypass: true });
    return offline.clipped;
  };
  expect(await clipped(4, 16)).toBeGreaterThan(10);
  expect([await clipped(4, 32), await clipped(0.1, 16)]).toEqual([0, 0]);
});

test.each([0, 2])(
  'stems of two kits have files of their own and add up to the mix, with %i helpers',
  async (helpers) => {
    // 'Kick#' and 'kick!' both become 'kick_' as file names, so the later one must name its kit.
    const document = named({ pad1: 'Kick#', pad2: 'Kick 2', pad3: 'kick!' });
    const { offline, file } = desk(memoryScratch, helpers);
    const mix = floats((await file(document, ['armSong'], { bits: 32, bypass: true })).bytes);
    const plan = offline.planStems(document, false);
    expect(plan).toEqual([
      { pad: 'pad1', label: 'Kick#' },
      { pad: 'pad2', label: 'Kick 2' },
      { pad: 'pad3', label: 'kick! - kit2' },
    ]);
    const sum = new Float32Array(mix.length);
    for (const { pad = null } of plan) {
      // Arming a stem swaps the loaded song for the planned project. Lane -1 matches how the
      // engine arms a stem without a lane, so takes made ahead are found.
      const stem = await file(song, ['armStem', pad, -1], { bits: 32, bypass: true });
      for (const [at, sample] of floats(stem.bytes).entries()) sum[at] += sample;
    }
    const peak = mix.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
    const apart = mix.reduce((most, sample, at) => Math.max(most, Math.abs(sample - sum[at])), 0);
    expect(peak).toBeGreaterThan(0.1);
    // The difference must stay 50 dB below the peak, a ratio of about 0.003.
    expect(apart / peak).toBeLessThan(10 ** (-50 / 20));

    // Lane 0 holds two differently named tracks and falls back to its number; lane 1 has one name
    // to use.
    expect(offline.planStems(document, true).map(({ lane, label }) => [lane, label])).toEqual([
      [0, 'Pad 1'],
      [1, 'Kick 2'],
    ]);
    offline.releaseStems();
  },
);

test('a cancel ends the listening and the writing, and leaves nothing put aside', async () => {
  let kept = 0;
  // Counts storage not yet dropped plus readers not yet closed.
  const { offline } = desk(() => {
    const scratch = memoryScratch();
    kept++;
    const reader = () => {
      kept++;
      return { ...scratch.reader(), close: () => void kept-- };
    };
    return { ...scratch, reader, drop: () => void kept-- };
  });
  const arm = () => {
    offline.init(RATE);
    offline.load(song);
    offline.arm(['armSong']);
  };
  arm();
  const listening = offline.tail(MOST);
  offline.cancel();
  // The cancel lands before the take receives its worker, so it answers 0 without rendering.
  expect(await listening).toBeLessThan(MOST);
  offline.destroy();
  arm();
  await offline.tail(MOST);
  offline.destroy();
  arm();
  // A finished listening survives destroy, hence the one scratch still held.
  expect([kept, await offline.open(new MemoryWriter(), RATE, RATE, 16)]).toEqual([1, 0]);
  const writing = offline.render(RATE);
  offline.cancel();
  expect([await writing, await offline.close()]).toEqual([3, 0]);
  offline.destroy();
  expect(kept).toBe(0);
  expect(await offline.open(new MemoryWriter(), RATE, RATE, 16)).toBe(2);
});

test('a render worker that has been dismissed is not started again by who still worked with it', async () => {
  let running = 0;
  class Idle {
    postMessage() {}
    terminate = () => running--;
    constructor() {
      running++;
    }
  }
  vi.stubGlobal('Worker', Idle);
  const crew = new Crew(() => new RenderLink(), 1);
  for (let round = 0; round < 2; round++) {
    const link = await crew.join();
    void link.ask('close');
    expect(running).toBe(1);
    crew.dismiss();
    // Neither a late question nor leaving may bring the worker back.
    void link.ask('close');
    crew.leave(link);
    expect(running).toBe(0);
  }
  vi.unstubAllGlobals();
});
