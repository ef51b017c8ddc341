import { expect, test } from 'vitest';
import { Instrument } from './instrument';

test('a clock that leaves together with the next start, and before it, does not count for that run', () => {
  const sent: number[] = [];
  const instrument = new Instrument({ send: ([status]) => sent.push(status) });
  const [clock, start, stop] = [0xf8, 0xfa, 0xfc];
  instrument.send([[start]], 100, 0);
  instrument.send([[clock]], 90, 0);
  instrument.send([[stop]], 90, 0);
  instrument.send([[start]], 100, 0);
  instrument.send([[clock]], 120, 0);
  expect(sent).toEqual([start, clock, stop, start, clock]);
});

test('nothing falls between the number of a parameter and its value, also when they are brought to rest', () => {
  const sent: { readonly due: number; readonly bytes: readonly number[] }[] = [];
  const instrument = new Instrument({ send: (bytes, due = 0) => sent.push({ due, bytes: [...bytes] }) });
  const set = (number: number, value: number) => [
    [0xb0, 98, number],
    [0xb0, 6, value],
  ];
  const turn = (number: number, value: number, due: number) =>
    instrument.send(set(number, value), due, 0, { what: `${number}`, up: value > 0, rest: set(number, 0) });
  for (const value of [9, 0, 8]) for (const number of [1, 2]) turn(number, value, 10);
  instrument.letGo(0);
  const heard = sent.toSorted((a, b) => a.due - b.due).map(({ bytes }) => bytes);
  expect(heard).toEqual([9, 0, 8, 0].flatMap((value) => [1, 2].map((number) => set(number, value).flat())));
});

test('a key goes up before it comes down again, and down before it goes up, however late it is', () => {
  const sent: (readonly [due: number, status: number])[] = [];
  const instrument = new Instrument({ send: ([status], due = 0) => sent.push([due, status]) });
  const key = (status: number, due: number) => instrument.send([[status, 60, 9]], due, 0);
  key(0x90, 10);
  key(0x80, 20);
  key(0x90, 20);
  key(0x80, 5);
  expect(sent.toSorted(([a], [b]) => a - b).map(([, status]) => status)).toEqual([0x90, 0x80, 0x90, 0x80]);
  expect(new Set(sent.map(([due]) => due)).size).toBe(4);
});
