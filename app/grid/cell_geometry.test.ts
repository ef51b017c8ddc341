/*
 * Checks the cell geometry as plain arithmetic, with no DOM and no app. Tracks are built from head
 * and span pairs, a page stands for the visible window, and the tables pair a finger position or a
 * step with the result expected. The row cases print drawn columns, which count from 1, while
 * finger columns count from 0, so finger column 4 on the first page is step 4.
 */
import { describe, expect, test } from 'vitest';
import {
  type Cell,
  createdSpan,
  minResizeStart,
  movedHead,
  type Page,
  pressedStep,
  resizedSpan,
  resizedStart,
  rowPieces,
  spanOwner,
  stepDragMode,
  stepHoldMode,
} from './cell_geometry';

/** Entries as head and span, in a track padded as the store pads it. */
const track = (...entries: [head: number, span: number][]): Cell[] => {
  const spans = new Map(entries);
  // There are 128 cells whatever length the page states, so the end of a track comes from the page
  // or from the length passed along, not from the array.
  return Array.from({ length: 128 }, (_, i) => ({ active: spans.has(i), span: spans.get(i) ?? 1 }));
};
/**
 * Pages count from 0: page(1, 32) starts at step 16. A length below the size, as in page(0, 12),
 * leaves columns with no step behind them.
 */
const page = (number: number, length: number, size = 16): Page => ({ from: number * size, size, length });
/** Kind, step, columns; `>` where more lies beyond. Tiles are what is left. */
const drawn = (steps: Cell[], at: Page) =>
  rowPieces(steps, at)
    .filter(({ kind }) => kind !== 'tile')
    .map(
      ({ kind, step, column, span, onward }) => `${kind} ${step}: ${column}-${column + span - 1}${onward ? '>' : ''}`,
    );

describe('what a page shows', () => {
  // Entry 30 with span 20 in 32 steps ends 18 steps into the next round. Page 1 starts at step 16,
  // so 18 - 16 leaves two wrapped columns there, ahead of the head's own two.
  test.each([
    ['an entry over the edge of its page', [[14, 5]], page(0, 32), ['head 14: 15-16>']],
    ['its tail on the next', [[14, 5]], page(1, 32), ['tail 14: 1-3']],
    ['an entry round the end of the track, twice', [[14, 4]], page(0, 16), ['wrapped 14: 1-2', 'head 14: 15-16>']],
    ['one that comes round past the first page', [[30, 20]], page(1, 32), ['wrapped 30: 1-2', 'head 30: 15-16>']],
    [
      'an entry inside a longer one',
      [
        [4, 8],
        [6, 1],
      ],
      page(0, 16),
      ['head 4: 5-12', 'head 6: 7-7'],
    ],
    ['a track that ends before its page', [[10, 8]], page(0, 12), ['wrapped 10: 1-6', 'head 10: 11-12>']],
  ] as [string, [number, number][], Page, string[]][])('%s', (_, entries, at, expected) => {
    expect(drawn(track(...entries), at)).toEqual(expected);
  });

  test('empty steps have a tile each, but not under an entry nor past the end', () => {
    // The second entry runs to 14 in a track of 12 and so covers steps 0 and 1 again; the first
    // covers 2 to 4. That leaves 5 to 9.
    const tiles = rowPieces(track([2, 3], [10, 4]), page(0, 12)).filter(({ kind }) => kind === 'tile');
    expect(tiles.map(({ step }) => step)).toEqual([5, 6, 7, 8, 9]);
  });

  test('the later start lies on top, one that came round the end at the bottom', () => {
    const order = rowPieces(track([14, 9], [2, 6], [4, 1]), page(0, 16)).filter(({ kind }) => kind !== 'tile');
    // The wrapped piece stacks as if it began at 14 - 16 = -2, which gives z 15 against 19, 21 and
    // 31 for the heads. The sort works in place, and the check after it relies on that to find the
    // lowest piece first.
    expect(order.sort((a, b) => a.z - b.z).map(({ kind, step }) => [kind, step])).toEqual([
      ['wrapped', 14],
      ['head', 2],
      ['head', 4],
      ['head', 14],
    ]);
    expect(order[0].z).toBeGreaterThan(0);
  });
});

// Step 10 belongs to 5, since 5 + 6 reaches past it and the one-cell entry at 8 does not. With
// length 4096 the search also meets indexes that have no cell.
test.each([
  [
    [
      [5, 6],
      [8, 1],
    ],
    16,
    [4, null],
    [5, 5],
    [8, 8],
    [10, 5],
    [11, null],
  ],
  [[[14, 4]], 16, [0, 14], [1, 14], [2, null], [15, 14]],
  // Beyond the cells that have landed.
  [[[120, 4]], 4096, [123, 120], [200, null]],
] as [entries: [number, number][], length: number, ...owners: [number, number | null][]][])(
  '%j: each step belongs to the entry drawn on top',
  (entries, length, ...owners) => {
    const steps = track(...entries);
    expect(owners.map(([step]) => [step, spanOwner(steps, step, length)])).toEqual(owners);
  },
);

test.each([
  // span, head, column, page | what was pressed, what travel drags, what holding does
  [1, 4, 4, page(0, 16), 4, 'edge', 'move'],
  [2, 4, 4, page(0, 16), 4, 'resizeStart', 'move'],
  [2, 4, 5, page(0, 16), 5, 'resizeEnd', 'move'],
  [2, 15, 0, page(1, 32), 16, 'resizeEnd', null],
  [4, 4, 4, page(0, 16), 4, 'resizeStart', 'resizeStart'],
  [4, 4, 5, page(0, 16), 5, 'move', 'move'],
  [4, 4, 7, page(0, 16), 7, 'resizeEnd', 'resizeEnd'],
  [5, 14, 2, page(1, 32), 18, 'resizeEnd', 'resizeEnd'],
  [5, 14, 0, page(1, 32), 16, null, null],
  [4, 14, 15, page(0, 16), 15, 'move', 'move'],
  [4, 14, 0, page(0, 16), null, null, null],
  [4, 30, 1, page(0, 32), null, null, null],
] as const)('an entry of %i at step %i, pressed on column %i', (span, head, column, at, pressed, drag, hold) => {
  const step = pressedStep(column, head, span, at);
  const headOnPage = head >= at.from && head < at.from + at.size;
  const mode = step === null ? null : stepDragMode(span, head, step, headOnPage);
  // A null step must not reach the hold rule: for an entry shorter than three cells with its head
  // on the page, that rule answers 'move' without looking at the mode.
  expect([step, mode, step === null ? null : stepHoldMode(span, mode, headOnPage)]).toEqual([pressed, drag, hold]);
});

describe('under the finger', () => {
  const steps = track([2, 1], [9, 2]);
  test.each([
    ['forward', 7, 3],
    ['into the next entry', 12, 4],
    ['back behind the pressed cell', 3, null],
  ])('a new entry from step 5 goes %s', (_, column, span) => {
    // Column 12 gives 4, not 8, because the entry at step 9 stops the new one: 9 - 5.
    expect(createdSpan(steps, 5, column, page(0, 16))).toBe(span);
  });
  test('a new entry ends with its page, and with its track', () => {
    expect(createdSpan(steps, 12, 40, page(0, 32))).toBe(4);
    expect(createdSpan(steps, 12, 40, page(0, 14))).toBe(2);
  });
  test.each([
    [6, 1, page(0, 16), 5],
    [-3, 0, page(0, 16), 0],
    [15, 0, page(0, 12), 11],
    [0, 3, page(1, 32), 16],
  ])('column %i, grabbed %i cells in: a moved head stays on the page and in the track', (column, grab, at, head) => {
    expect(movedHead(column, grab, at)).toBe(head);
  });
  test.each([
    [8, 4, page(0, 16), 5],
    [1, 4, page(0, 16), 1],
    [20, 4, page(0, 12), 8],
    [-2, 14, page(1, 32), 3],
  ])('column %i: the end of an entry at step %i', (column, head, at, span) => {
    // In the last row the finger is at step 14, before the page. It is clamped to 16, so the entry
    // from 14 keeps 16 - 14 + 1 = 3 cells.
    expect(resizedSpan(column, head, at)).toBe(span);
  });
  test('the start of an entry stays behind the one before, before its own end, and in the track', () => {
    const min = minResizeStart(steps, 9);
    expect([min, minResizeStart(steps, 2)]).toEqual([3, 0]);
    // Column 0 is held at the minimum 3, and column 15 at the entry's last step 10, which leaves
    // one cell.
    expect([0, 6, 15].map((column) => resizedStart(column, 10, min, page(0, 16)))).toEqual([3, 6, 10]);
    // An end of 17 lies past a track of 14 steps, so the last step, 13, is the limit here.
    expect(resizedStart(15, 17, 0, page(0, 14))).toBe(13);
  });
});
