/*
 * Drives an Instrument with fake ports that list what they are handed, using times that collide or
 * run backwards. The `due` and `now` values are plain numbers of ms, so no real time passes. Apart
 * from the first test, which looks at the order of handing over, the lists are sorted by due time
 * before they are compared. That sort is stable, so messages of one moment stay in the order in
 * which they were sent.
 */
import { expect, test } from 'vitest';
import { chance } from '../../tests/fixtures/random_edits';
import { Instrument } from './instrument';

test('a clock that leaves together with the next start, and before it, does not count for that run', () => {
  const sent: number[] = [];
  const instrument = new Instrument({ send: ([status]) => sent.push(status) });
  const [clock, start, stop] = [0xf8, 0xfa, 0xfc];
  instrument.send([[start]], 100, 0);
  instrument.send([[clock]], 90, 0);
  instrument.send([[stop]], 90, 0);
  // The clock and the stop, due at 90, were both moved to 100, where the first start is. Only
  // clocks later than a start are counted against its run, and 100 is not later than 100, so the
  // clock at 120 must still go out.
  instrument.send([[start]], 100, 0);
  instrument.send([[clock]], 120, 0);
  expect(sent).toEqual([start, clock, stop, start, clock]);
});

test('the program of a kit that will not play after all is taken back, however early the other kit is sent', () => {
  const sent: { readonly due: number; readonly bytes: readonly number[] }[] = [];
  const instrument = new Instrument({ send: (bytes, due = 0) => sent.push({ due, bytes: [...bytes] }) });
  instrument.send([[0xc0, 2]], 100, 0);
  const back = [
    [0xc0, 1],
    [0xb0, 74, 5],
    [0xc1, 3],
  ];
  // Channel 0 has a program under way for 100, so its two messages go to 100.1 and 100.2 instead
  // of 20. Channel 1 has nothing under way and keeps 20.
  for (const message of back) instrument.send([message], 20, 10);
  const heard = sent.toSorted((a, b) => a.due - b.due).map(({ bytes }) => bytes);
  expect(heard).toEqual([
    [0xc1, 3],
    [0xc0, 2],
    [0xc0, 1],
    [0xb0, 74, 5],
  ]);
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
  // For each parameter 9 leaves at 10, 0 at 11 and 8 at 11.1, so the rest sent here must wait
  // until 12.1 although now is 0.
  instrument.letGo(0);
  const heard = sent.toSorted((a, b) => a.due - b.due).map(({ bytes }) => bytes);
  expect(heard).toEqual([9, 0, 8, 0].flatMap((value) => [1, 2].map((number) => set(number, value).flat())));
});

test('steps that are told ahead and hands that want the same key: each note has its beginning, its length and its end', () => {
  const LEAD = 140;
  const random = chance(Number(process.env.FROM ?? 1));
  const some = (from: number, to: number) => from + random() * (to - from);
  for (let n = 0; n < 1000; n++) {
    const notes: { readonly step: boolean; readonly from: number; readonly to: number }[] = [];
    const hear = (step: boolean, at: number, length: number) => notes.push({ step, from: at, to: at + length });
    const gap = some(30, 300);
    const gate = random() < 0.3 ? 1 : some(0.1, 1);
    /** An end leaves when its time has come in the engine, or before that with the next step on another key. */
    const endLead = random() < 0.5 ? 40 : some(40, LEAD);
    for (let at = 200; at < 2000; at += gap) if (random() < 0.8) hear(true, at, gap * gate);
    // Hands are at least 60 apart and at most 55 long, so they overlap steps but never one
    // another.
    for (let at = some(0, 300); at < 2000; at += some(60, 500)) hear(false, at, some(5, 55));

    const sent: { readonly due: number; readonly bytes: readonly number[] }[] = [];
    let now = 0;
    // The instrument gives no time for what is due already, which then counts as sent now.
    const instrument = new Instrument({ send: (bytes, due = now) => sent.push({ due, bytes: [...bytes] }) });
    const orders = notes.flatMap(({ step, from, to }, note) => {
      const raised = { what: 'key', rest: [[0x80, 60, 0]], note };
      return [
        { when: step ? from - LEAD : from, due: from, raised: { ...raised, up: true } },
        { when: step ? Math.max(from - LEAD, to - endLead) : to, due: to, raised: { ...raised, up: false } },
      ];
    });
    for (const { when, due, raised } of orders.toSorted((a, b) => a.when - b.when)) {
      now = when;
      // The velocity carries the note's index, by which its beginning is found again below.
      instrument.send(raised.up ? [[0x90, 60, 1 + raised.note]] : raised.rest, due, now, raised);
    }

    const heard = sent.toSorted((a, b) => a.due - b.due);
    const begins = notes.map((_, note) => heard.findIndex(({ bytes }) => bytes[0] === 0x90 && bytes[2] === 1 + note));
    for (const [note, { step, from, to }] of notes.entries()) {
      const { due } = heard[begins[note]];
      expect(due - from).toBeGreaterThanOrEqual(0);
      // A hand may have to wait for an end that is already under way, and that was sent at most
      // `endLead` ahead.
      expect(due - from).toBeLessThan(step ? 3 : endLead + 3);
      const end = heard.find((one) => one.due > due);
      const next = heard.find(({ bytes, due: at }) => bytes[0] === 0x90 && at > due)?.due ?? Number.POSITIVE_INFINITY;
      expect(end?.bytes[0]).toBe(0x80);
      const late = (end?.due ?? 0) - Math.max(due, Math.min(to, next));
      expect(late).toBeLessThan(3);
      // An end under way may also cut a hand's note short, if waiting would leave less of it. With
      // an end at 100, the next step at 110 and a hand at 80, the hand plays at once and stops at
      // 100.
      expect(late).toBeGreaterThan(-endLead - 3);
    }
  }
});

test('a note that has the number of one before ends too', () => {
  const sent: (readonly [due: number, status: number])[] = [];
  const instrument = new Instrument({ send: ([status], due = 0) => sent.push([due, status]) });
  const raised = { what: 'key', rest: [[0x80, 60, 0]], note: 1 };
  for (const [up, due] of [
    [true, 10],
    [false, 50],
    [true, 50],
    [false, 20],
  ] as const) {
    // The last end is due at 20, before its own beginning at 50.1. It belongs to the latest press
    // still without an end, so it goes out at 51.1 and the first note keeps its end at 50.
    instrument.send(up ? [[0x90, 60, 9]] : raised.rest, due, 0, { ...raised, up });
  }
  expect(sent.toSorted(([a], [b]) => a - b).map(([, status]) => status)).toEqual([0x90, 0x80, 0x90, 0x80]);
});
