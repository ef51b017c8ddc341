/*
 * Checks the launch speed taken from a recorded drag and the slowing of the fling that follows.
 * `dragged` builds its samples through `noteDrag`, so the forgetting of old samples is tested
 * together with the speed.
 */
import { expect, test } from 'vitest';
import { type DragSample, launchSpeed, noteDrag, slowedBy } from './fling';

/** A drag upwards: `[pixels, milliseconds]` from each move to the next. */
function dragged(...moves: readonly [number, number][]): DragSample[] {
  const samples: DragSample[] = [{ t: 1000, y: 500 }];
  for (const [px, ms] of moves) {
    const { t, y } = samples[samples.length - 1];
    noteDrag(samples, { t: t + ms, y: y - px });
  }
  return samples;
}
const crawl = Array.from({ length: 20 }, () => [1, 20] as [number, number]);
const flick = Array.from({ length: 5 }, () => [30, 20] as [number, number]);

// Speed is pixels over milliseconds: 30 / 20 = 1.5 for the flick. A rest of 121 ms is just past
// the limit of 120, and 0.1 / 20 = 0.005 falls below the minimum of 0.01.
test.each([
  ['a flick', dragged(...flick), 10, 1.5],
  ['a crawl that ends in a flick', dragged(...crawl, ...flick), 10, 1.5],
  ['a flick downwards', dragged([-40, 20]), 10, -2],
  ['a finger that rested', dragged(...flick), 121, 0],
  ['no drag', dragged(), 10, 0],
  ['two moves at one time', dragged([40, 0]), 10, 0],
  ['hardly a move', dragged([0.1, 20]), 10, 0],
])('%s', (_, samples, restedMs, speed) => {
  expect(launchSpeed(samples, samples[samples.length - 1].t + restedMs)).toBeCloseTo(speed, 5);
  // At 20 ms a move, five samples lie within 90 ms and one older stays, so even 25 moves leave
  // six.
  expect(samples.length).toBeLessThan(8);
});

test('a fling goes as far at any frame rate', () => {
  const travel = (frameMs: number) => {
    let sum = 0;
    for (let speed = 2; speed !== 0; speed = slowedBy(speed, frameMs)) sum += speed * frameMs;
    return sum;
  };
  // Each frame runs at its opening speed, so long frames overshoot the ideal 2 * 325 = 650
  // slightly; the tolerance of one decimal allows for it.
  expect(travel(16) / travel(33)).toBeCloseTo(1, 1);
  expect(travel(16)).toBeGreaterThan(600);
  expect(travel(16)).toBeLessThan(700);
});
