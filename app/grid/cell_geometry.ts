// Where the entries of a track lie on the page shown, and where a finger would put them. Steps count from 0, columns of
// a drawn cell from 1, as the grid's styles do. An entry that runs past the track's end goes on at its start.

/** What geometry needs of a step. */
export interface Cell {
  readonly active: boolean;
  readonly span: number;
}

/** The window of a track that its row shows. */
export interface Page {
  /** The first step on the page. */
  readonly from: number;
  /** Columns, also where the track ends before them. */
  readonly size: number;
  /** Steps of the whole track. */
  readonly length: number;
}

export function lastPage(length: number, size: number): number {
  return Math.max(0, Math.ceil(length / size) - 1);
}

/** The first and the last step on the page. */
const ends = ({ from, size, length }: Page): readonly [number, number] => [from, Math.min(from + size, length) - 1];

const clamp = (value: number, low: number, high: number): number => Math.max(low, Math.min(value, high));

/** Over every entry of its row, whatever the track's length: each row stacks on its own. */
export const STEP_DRAG_Z = '2147483647';

/** A later start lies on top. What shows is what a finger reaches. */
export function entryStackZ(start: number, trackLen: number): number {
  return start + trackLen + 1;
}

/** The head of the entry that covers a step, in the order in which entries lie on each other; null for none. */
export function spanOwner(steps: readonly Cell[], step: number, length = steps.length): number | null {
  if (steps[step]?.active) return step;
  // The playhead may run on cells that the view has yet to hear of.
  for (let head = Math.min(step, steps.length) - 1; head >= 0; head--) {
    const { active, span } = steps[head];
    if (active && span > 1 && head + span > step) return head;
  }
  const end = Math.max(1, length);
  for (let head = end - 1; head > step; head--) {
    const cell = steps[head];
    if (cell?.active && cell.span > 1 && head + cell.span - end > step) return head;
  }
  return null;
}

/** One drawn cell of a row. */
export interface Piece {
  /** `tail`: of an entry from an earlier page. `wrapped`: of one from the track's end. `tile`: an empty step. */
  readonly kind: 'tail' | 'wrapped' | 'head' | 'tile';
  /** The first step of what is drawn. */
  readonly step: number;
  readonly column: number;
  readonly span: number;
  readonly z: number;
  /** More of the entry lies beyond this page. */
  readonly onward: boolean;
}

/** What a page shows over its empty cells, tails first. */
export function rowPieces(steps: readonly Cell[], page: Page): Piece[] {
  const { from, size, length } = page;
  const [, last] = ends(page);
  const pieces: Piece[] = [];
  let tailed = 0;
  const tail = (kind: Piece['kind'], step: number, end: number, start: number) => {
    const span = Math.min(end, last + 1) - from;
    if (span <= 0) return;
    pieces.push({ kind, step, column: 1, span, z: entryStackZ(start, length), onward: false });
    tailed = Math.max(tailed, span);
  };
  for (let step = 0; step < from; step++) {
    const { active, span } = steps[step];
    if (active && span > 1) tail('tail', step, step + span, step);
  }
  for (let step = 0; step < length && length > 1; step++) {
    const { active, span } = steps[step];
    // In this round the entry began before step 0.
    if (active && span > 1) tail('wrapped', step, step + span - length, step - length);
  }
  for (let step = from; step <= last; step++) {
    const { active, span: whole } = steps[step];
    const column = step - from + 1;
    if (!active && (column <= tailed || spanOwner(steps, step, length) !== null)) continue;
    const span = Math.min(whole || 1, size - column + 1, length - step);
    const z = active ? entryStackZ(step, length) : 0;
    pieces.push({ kind: active ? 'head' : 'tile', step, column, span, z, onward: whole > span });
  }
  return pieces;
}

/** What a drag does to an entry. */
export type DragMode = 'move' | 'resizeStart' | 'resizeEnd';
/** `edge`: the direction decides which end of a one-cell entry is dragged. */
export type PressMode = DragMode | 'edge';

/** The step of an entry that was pressed, counted on from its head; null on the part that goes on at the track's start. */
export function pressedStep(column: number, head: number, span: number, page: Page): number | null {
  const [first, last] = ends(page);
  const step = clamp(page.from + column, first, last);
  // There the head is still to come.
  if (step < head && head + span > page.length) return null;
  return clamp(step, Math.max(head, first), Math.max(head, Math.min(head + span - 1, last)));
}

/** The drag that a press arms. An entry whose head is on another page has only its end within reach. */
export function stepDragMode(span: number, head: number, pressed: number, headOnPage: boolean): PressMode | null {
  const onEnd = span > 1 && pressed === head + span - 1;
  if (!headOnPage) return onEnd ? 'resizeEnd' : null;
  if (span === 1) return 'edge';
  if (pressed === head) return 'resizeStart';
  return onEnd ? 'resizeEnd' : 'move';
}

/** The drag that a long press starts. Where an entry has no middle to grab, holding is how it moves. */
export function stepHoldMode(span: number, mode: PressMode | null, headOnPage: boolean): DragMode | null {
  if (span >= 3) return mode === 'edge' ? null : mode;
  return headOnPage ? 'move' : null;
}

/** The leftmost head that a start drag may reach: just after the entry before. */
export function minResizeStart(steps: readonly Cell[], head: number): number {
  for (let step = head - 1; step >= 0; step--) if (steps[step].active) return step + 1;
  return 0;
}

/** Length of an entry drawn from `step` to the finger; null before its cell, where the length stays. */
export function createdSpan(steps: readonly Cell[], step: number, column: number, page: Page): number | null {
  const [, last] = ends(page);
  const under = Math.min(page.from + column, last);
  if (under < step) return null;
  for (let next = step + 1; next <= under; next++) if (steps[next].active) return next - step;
  return under - step + 1;
}

/** The new head, with the grabbed cell kept under the finger and the head on the page. */
export function movedHead(column: number, grabOffset: number, page: Page): number {
  const [first, last] = ends(page);
  return clamp(page.from + column - grabOffset, first, last);
}

/** The new length, with the entry's last cell on the page and in the track. */
export function resizedSpan(column: number, head: number, page: Page): number {
  const [first, last] = ends(page);
  return clamp(page.from + column, Math.max(head, first), last) - head + 1;
}

/** The new head of an entry that ends at `end`, no further back than `min`. */
export function resizedStart(column: number, end: number, min: number, page: Page): number {
  const [first, last] = ends(page);
  return Math.max(Math.min(clamp(page.from + column, first, last), end), min);
}

/** Where the steps from `start` to `end` are drawn, as a column and a number of them. */
export function placeOnPage(start: number, end: number, page: Page): { column: number; span: number } {
  const [first, last] = ends(page);
  const from = clamp(start, first, last);
  return { column: from - page.from + 1, span: Math.max(1, Math.min(end, last) - from + 1) };
}
