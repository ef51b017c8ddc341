/** What the next start is told of the runs before it. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Start } from './life';

let cookies = new Map<string, string>();

beforeEach(() => {
  cookies = new Map();
  vi.stubGlobal('document', {
    get cookie() {
      return [...cookies].map((pair) => pair.join('=')).join('; ');
    },
    // Only the pair before the first semicolon is kept, as attributes never come back when cookies
    // are read.
    set cookie(text: string) {
      const [name, value] = text.split(';')[0].split('=');
      cookies.set(name, value);
    },
  });
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
});

/** One run of the app: how far its start came, whether it was looked at by then, and how it ended. */
type Run = readonly [reached: 'loading' | 'in' | 'atRest', shown: 'shown' | 'behind', end: 'left' | 'broke' | 'quit'];

function lived([reached, shown, end]: Run): void {
  const start = new Start();
  const { countStarts } = start.orders;
  start.goesOn();
  if (reached === 'in') countStarts(start.brokenStarts + 1);
  // A run counted before this has its number set back to 0. One that is counted only afterwards,
  // while hidden, writes nothing.
  if (shown === 'behind') start.ends();
  if (reached === 'loading') countStarts(start.brokenStarts + 1);
  if (reached === 'atRest') countStarts(0);
  if (end === 'left') start.ends();
  // Quitting takes the cookies but leaves local storage, so the count is gone and reads as 0.
  if (end === 'quit') cookies.clear();
}

const BREAKS: Run = ['in', 'shown', 'broke'];
const LEFT: Run = ['loading', 'shown', 'left'];

// Each run goes on from the cookie the one before it left. Three breaks write 1, 2 and 3, while a
// run that is left writes 2 and then 0, so the next begins at 1 again.
test.each<[string, Run[], number]>([
  ['that broke off', [BREAKS, BREAKS, BREAKS], 3],
  ['that were left, however long they took', [BREAKS, LEFT, LEFT], 0],
  ['that had come to rest', [BREAKS, ['atRest', 'shown', 'broke']], 0],
  ['whose page was ended while it was hidden', [BREAKS, ['in', 'behind', 'broke'], ['loading', 'behind', 'broke']], 0],
  ['whose browser was quit', [BREAKS, ['in', 'shown', 'quit']], 0],
])('starts %s', (_what, runs, broken) => {
  runs.forEach(lived);
  expect(new Start().brokenStarts).toBe(broken);
});

test('a page that is looked at again can break off after all', () => {
  const start = new Start();
  start.goesOn();
  start.orders.countStarts(1);
  start.ends();
  // Ending wrote 0 but the start still remembers its 1, which is written again here, and the mark
  // of a clean end is removed.
  start.goesOn();
  expect([new Start().brokenStarts, new Start().cleanEnd]).toEqual([1, false]);
});

test('a page whose project another tab has says nothing about how that one ends', () => {
  const start = new Start();
  start.goesOn();
  start.passesOn();
  // Must change nothing now: a mark written here would tell the next start of a clean end while
  // the other tab's run is still open.
  start.ends();
  expect(new Start().cleanEnd).toBe(false);
});
