import { expect, test } from 'vitest';
import { Instrument } from './instrument';

test('a clock that leaves together with the next start, and before it, does not count for that run', () => {
  const sent: number[] = [];
  const instrument = new Instrument({ send: ([status]) => sent.push(status) });
  const [clock, start, stop] = [0xf8, 0xfa, 0xfc];
  instrument.send([start], 100, 0);
  instrument.send([clock], 90, 0);
  instrument.send([stop], 90, 0);
  instrument.send([start], 100, 0);
  instrument.send([clock], 120, 0);
  expect(sent).toEqual([start, clock, stop, start, clock]);
});
