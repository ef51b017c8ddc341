/** What the next start is told of the runs before it. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Start } from './life';

let cookies = new Map<string, string>();

beforeEach(() => {
  vi.useFakeTimers();
  cookies = new Map();
  vi.stubGlobal('document', {
    get cookie() {
      return [...cookies].map((pair) => pair.join('=')).join('; ');
    },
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
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** One run of the app: how far its start came, in how many seconds, and whether the page was left, broke off, or went with its browser. */
type Run = readonly [phase: 'begun' | 'in' | 'atRest' | 'elsewhere', seconds: number, end: 'left' | 'broke' | 'quit'];

function lived([phase, seconds, end]: Run): void {
  const start = new Start();
  const { startIs } = start.orders as { startIs(phase: string): void };
  const phases = ['begun', 'in', 'atRest'];
  for (const reached of phases.slice(0, phases.indexOf(phase) + 1)) startIs(reached);
  vi.advanceTimersByTime(seconds * 1000);
  if (end === 'left') start.ends();
  if (end === 'quit') cookies.clear();
}

const BREAKS: Run = ['in', 5, 'broke'];
const BESIDE: Run = ['elsewhere', 5, 'broke'];

test.each<[string, Run[], number]>([
  ['that broke off soon after the project had come', [BREAKS, BREAKS], 2],
  ['that were left before anybody had to wait', [BREAKS, ['begun', 1, 'left'], ['begun', 1, 'left']], 0],
  ['that were given up, with no project to be seen', [BREAKS, ['begun', 20, 'left']], 2],
  ['that had come to rest', [BREAKS, ['atRest', 5, 'broke']], 0],
  [
    'whose browser was quit',
    [
      ['in', 5, 'quit'],
      ['in', 5, 'quit'],
    ],
    0,
  ],
  ['beside a tab that has the project', [BREAKS, BESIDE], 1],
  ['that were left while another tab was open', [['in', 5, 'left'], BESIDE, ['in', 5, 'left'], BESIDE], 0],
  ['behind one that has put the project aside', [BREAKS, BREAKS, BREAKS], 1],
])('starts %s', (_what, runs, broken) => {
  runs.forEach(lived);
  expect(new Start().brokenStarts).toBe(broken);
});
