/**
 * What a change has moved, as one row of the live file's log: the branches that are other objects than before, down to
 * one track's sound or one track's cells. Any change is written and replayed alike, whatever made it.
 */
import type { Project } from '../../../vocabulary';
import type { Counters } from './ids';
import { isRecord } from './reader';

type Path = readonly (string | number)[];
/** A path and what stands there now; nothing stands there any more without a second member. */
type Move = readonly [path: Path, value: unknown] | readonly [path: Path];

export interface BranchRow {
  readonly moves: readonly Move[];
  readonly counters: Counters;
}

/** Looking at another pattern or octave is no change that anybody would miss. Each such row says all of it. */
export const isFollow = ({ moves }: BranchRow): boolean => moves.every(([path]) => path[0] === 'cursor');

/** How far down each branch is told apart. */
const DEPTHS: { readonly [B in keyof Project]: number } = {
  cursor: 0,
  info: 1,
  patterns: 2,
  cells: 2,
  lanes: 2,
  kitIndex: 0,
  kits: 3,
  song: 0,
  samples: 0,
  perTrackMidi: 0,
};

function gather(before: unknown, after: unknown, path: Path, depth: number, moves: Move[]): void {
  if (before === after) return;
  const lists = Array.isArray(before) && Array.isArray(after) && before.length === after.length;
  if (!depth || !(lists || (isRecord(before) && isRecord(after)))) {
    moves.push([path, after]);
    return;
  }
  const [was, is] = [before as Record<string, unknown>, after as Record<string, unknown>];
  for (const name in is) gather(was[name], is[name], [...path, lists ? Number(name) : name], depth - 1, moves);
  for (const name in was) if (!Object.hasOwn(is, name)) moves.push([[...path, name]]);
}

export function changedBranches(before: Project, after: Project, counters: Counters): BranchRow {
  const moves: Move[] = [];
  for (const branch of Object.keys(DEPTHS) as (keyof Project)[]) {
    gather(before[branch], after[branch], [branch], DEPTHS[branch], moves);
  }
  return { moves, counters };
}

const MISFIT = Symbol('misfit');

function withMove(value: unknown, path: Path, move: Move): unknown {
  if (!path.length) return move[1];
  const [name, ...rest] = path;
  if (Array.isArray(value)) {
    if (typeof name !== 'number' || !(name in value)) return MISFIT;
    const item = withMove(value[name], rest, move);
    return item === MISFIT ? MISFIT : value.with(name, item);
  }
  if (!isRecord(value) || typeof name !== 'string' || name === '__proto__') return MISFIT;
  if (!rest.length && move.length === 1) {
    return Object.fromEntries(Object.entries(value).filter(([key]) => key !== name));
  }
  const item = withMove(value[name], rest, move);
  return item === MISFIT ? MISFIT : { ...value, [name]: item };
}

/** The project after the row's change; null when the row does not fit it. */
export function withBranches(project: Project, row: BranchRow): Project | null {
  let next: unknown = project;
  for (const move of row.moves) {
    const [branch] = move[0];
    next = Object.hasOwn(DEPTHS, branch ?? '') ? withMove(next, move[0], move) : MISFIT;
    if (next === MISFIT) return null;
  }
  return next as Project;
}
