/*
 * Checks the columns of a drawn waveform, the search for silent crossings and the finding of hits,
 * all on sounds computed here. The same samples go in twice for the columns, as a sound to prepare
 * the drawing from and as raw floats in a Blob. Work that comes as a generator is run to its end
 * in one go.
 */
import { expect, test } from 'vitest';
import { listening } from './onsets';
import { makeSound } from './samples';
import { columnsOf, crossingNear, drawing, MonoFrames } from './waveform';

const RATE = 44100;

/**
 * Drops what the generator yields on its way and hands back what it returns.
 */
function finished<T>(work: Generator<void, T>): T {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
  }
}

function seen(samples: Float32Array<ArrayBuffer>) {
  const shape = { rate: RATE, channels: 1, frames: samples.length, format: 'float32' } as const;
  return { sound: makeSound([samples], RATE), mono: new MonoFrames(shape, new Blob([samples])) };
}

/** Rough enough that every frame tells itself from its neighbours. */
const rough = Float32Array.from({ length: 300_000 }, (_, i) => Math.sin(i * 0.37) * Math.sin(i * 0.0011));

// The first three cases have columns of more than 4000 frames and go by steps of 64; the last two,
// with 2 and about 104 frames, count single ones.
test.each([
  ['the whole', 0, 300_000, 40],
  ['more than the whole', -70_000, 330_000, 64],
  ['a part in prepared stretches', 12_800, 232_064, 50],
  ['single frames', 65_500, 66_500, 500],
  ['an odd part', 1000.5, 9000.25, 77],
])('columns of %s hold its lowest and highest frames', async (_, a, b, count) => {
  const { sound, mono } = seen(rough);
  const columns = await columnsOf(finished(drawing(sound)), mono, a, b, count);
  const width = (b - a) / count;
  // Prepared stretches are taken by their beginnings.
  const step = width >= 256 ? 64 : 1;
  for (let i = 0; i < count; i++) {
    // Column 1 of the whole runs from 7500 to 15,000 and so holds frames 7552 to 15,039. Both ends
    // are rounded up alike, so neighbours share no frame.
    const first = Math.max(0, Math.ceil((a + i * width) / step) * step);
    const last = Math.min(rough.length, Math.ceil((a + (i + 1) * width) / step) * step);
    // Left of the sound `last` is negative, which `subarray` would count from the end; held to
    // `first`, the stretch is empty and [0, 0] is expected.
    const frames = rough.subarray(first, Math.max(first, last));
    expect([columns[2 * i], columns[2 * i + 1]]).toEqual(
      frames.length ? [Math.min(...frames), Math.max(...frames)] : [0, 0],
    );
  }
});

test('a column between two frames lies on the curve through them', async () => {
  const { sound, mono } = seen(Float32Array.from([0, 1, 2, 3, 4, 5]));
  const columns = await columnsOf(finished(drawing(sound)), mono, 2, 3, 4);
  // The first column holds frame 2 itself. The others hold none and show the curve at their
  // middle, such as 2.375 between 2.25 and 2.5.
  expect([...columns]).toEqual([2, 2, 2.375, 2.375, 2.625, 2.625, 2.875, 2.875]);
});

test('what is no number in a file is silence, near as from afar', async () => {
  const { sound, mono } = seen(Float32Array.from([0.5, Number.POSITIVE_INFINITY, Number.NaN, 0.5]));
  const columns = await columnsOf(finished(drawing(sound)), mono, 0, 4, 4);
  expect([...columns]).toEqual([0.5, 0.5, 0, 0, 0, 0, 0.5, 0.5]);
});

test('a crossing is the frame nearer zero, nearest to the place, and the ends are silent too', async () => {
  const { mono } = seen(Float32Array.from({ length: 20_000 }, (_, i) => (i < 5000 ? 0.3 : -0.1)));
  expect(await crossingNear(mono, 4000, 2000)).toBe(5000);
  // The only change of sign is 1000 frames away, out of reach for 900.
  expect(await crossingNear(mono, 4000, 900)).toBe(-1);
  expect(await crossingNear(mono, 3, 50)).toBe(0);
  expect(await crossingNear(mono, 19_000, 8000)).toBe(20_000);
});

test('each hit is found where it starts, however soft, and a steady sound has none after its start', () => {
  const hits = [4410, 13_000, 30_011, 61_234];
  const beats = new Float32Array(RATE * 2);
  hits.forEach((hit, k) => {
    for (let i = 0; i < 9000; i++) beats[hit + i] += (k % 2 ? 0.2 : 0.8) * Math.exp(-i / 1500) * Math.sin(i * 0.06);
  });
  const found = finished(listening(makeSound([beats], RATE)));
  // A find that is 130 frames or more from each hit would show up as -1, a hit found twice as a
  // repeated index.
  expect(found.map(([frame]) => hits.findIndex((hit) => Math.abs(hit - frame) < 130))).toEqual([0, 1, 2, 3]);
  expect(Math.max(...found.map(([, strength]) => strength))).toBe(1);
  for (const [frame] of found)
    expect(beats[frame] === 0 || beats[frame] * beats[frame + 1] <= 0 || beats[frame] * beats[frame - 1] <= 0).toBe(
      true,
    );

  // Starts at sin(1), about 0.84, so its beginning counts as a hit.
  const steady = Float32Array.from(beats, (_, i) => Math.sin(i * 0.05 + 1));
  expect(finished(listening(makeSound([steady], RATE)))).toEqual([[0, 1]]);
});
