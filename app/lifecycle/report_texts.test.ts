/*
 * Pins down the wording built from failures, exit records, kept copies and lost content, mostly
 * with input that is damaged or at a limit. Nothing is shared between the tests: each hands plain
 * values to pure functions and compares the text that returns.
 */
import { expect, test } from 'vitest';
import {
  crashOfError,
  crashOfRejection,
  discardText,
  droppedText,
  exitLine,
  lostText,
  pinOrigin,
  pinsExplained,
  recoveredText,
} from './report_texts';

test('whatever was thrown becomes three texts', () => {
  // Reading `message` and turning the object into a string both throw, so each fallback must catch
  // on its own before the fixed text is reached.
  const hostile = {
    get message() {
      throw new Error('again');
    },
    toString() {
      throw new Error('and again');
    },
  };
  // Without a line and column both count as 0, hence `app.js:0:0`.
  expect(crashOfError({ error: { message: 'Broke', stack: 'at a' }, filename: 'app.js' })).toEqual([
    'Broke',
    'app.js:0:0',
    'at a',
  ]);
  // A thrown string has no `message`, so the string itself is used, ahead of the event's own
  // message.
  expect(crashOfError({ error: 'text', message: 'Uncaught text' })[0]).toBe('text');
  expect(crashOfError({ message: 'Script error.' })).toEqual(['Script error.', '', '']);
  expect(crashOfError({})[0]).toBe('unknown error');
  expect(crashOfError({ error: hostile })[0]).toBe('unknown error');
  for (const reason of [undefined, null, hostile]) {
    expect(crashOfRejection(reason)).toEqual(['unhandled rejection', '', '']);
  }
});

test('the end of the last run is told whatever its record holds', () => {
  const exit = (reason: number, timestamp?: unknown, description?: string) =>
    exitLine({ reason, reasonName: 'ANR', timestamp: timestamp as number, description });
  // Months count from 0 in `Date.UTC`, so 8 is September. Whether the exit was orderly goes by the
  // number, not the name: 6 is not in the list, 10 below is.
  expect(exit(6, Date.UTC(2026, 8, 4, 10, 15), 'froze')).toEqual({
    line: '[exit] previous run ended: ANR (2026-09-04T10:15:00.000Z) — froze',
    orderly: false,
  });
  // 1e300 is a finite number but beyond what a `Date` can hold, and `toISOString` would throw on
  // it.
  for (const odd of [undefined, Number.NaN, 1e300, 'soon']) {
    expect(exit(10, odd)).toEqual({ line: '[exit] previous run ended: ANR (at an unknown time)', orderly: true });
  }
});

// Status 9 matters only together with reason 2; with status 6 the same reason reads as a crash.
test.each([
  ['an app that was updated', { reason: 16 }, null],
  ['a kill by the system', { reason: 2, status: 9 }, 'Your changes were restored'],
  ['low memory', { reason: 3 }, 'Your changes were restored'],
  ['another signal', { reason: 2, status: 6 }, 'Recovered your last changes'],
  ['no record', null, 'Recovered your last changes'],
])('changes that came back after %s', (_, exit, title) => expect(recoveredText(2, exit)?.title ?? null).toBe(title));

test.each([
  [1, 'One change you had made since the last save has'],
  [4, '4 changes you had made since the last save have'],
])('%i that came back: "%s …"', (changes, counted) => {
  const [first] = recoveredText(changes, null)?.message.split('\n\n') ?? [];
  expect(first).toBe(`The app closed unexpectedly last time. ${counted} been restored.`);
});

test.each([
  [['recovery'], 'copies from before recovery — you won’t be able to go back to them.'],
  [['recovery', 'tab'], 'copies — you won’t be able to go back to them.'],
  [['unread'], 'copies — you won’t be able to go back to them.'],
] as const)('a discard of %j says what goes', (kinds, text) => {
  // The longer wording needs every copy to be of kind `recovery`; a single other one drops it.
  expect(discardText(kinds.map((kind) => ({ kind })))).toBe(`This permanently deletes the saved ${text}`);
});

test('a copy that only a newer version makes has its words too', () => {
  // The cast lets a kind through that the table of copies lacks, as a stored copy may have.
  const newer = { kind: 'to come' as 'tab' };
  expect([pinOrigin(newer), ...pinsExplained([newer])]).toEqual([
    'From a newer version',
    'A newer version of the app has kept this project aside.',
  ]);
});

test('what a file did not bring is listed, and a long list is cut', () => {
  const lines = (text: string) => text.split('\n').filter((line) => line.startsWith('•'));
  const keys = [...'abcdefghi'];
  // Nine keys give eight bullets and the ellipsis; exactly eight, as on the next line, give no
  // ellipsis.
  expect(lines(droppedText(keys))).toEqual([...keys.slice(0, 8).map((key) => `• ${key}`), '• …']);
  expect(lines(droppedText(keys.slice(1)))).toHaveLength(8);
  const lost = [
    { hash: '1', name: 'Kick', error: 'gone', message: 'It is not here.' },
    { hash: '2', name: '', error: 'gone', message: 'It is too long.' },
  ];
  expect(lines(lostText('load', lost))).toEqual(['• Kick — It is not here.', '• A sample — It is too long.']);
});
