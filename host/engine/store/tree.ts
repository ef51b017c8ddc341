/**
 * The project's tree as the operations read and write it. A write answers a tree that shares all it did not touch, and
 * the very same tree when it says nothing new: views, history, the saved mark and the log all compare by identity.
 */
import type {
  Kit,
  KitBranch,
  KitId,
  Lane,
  Pad,
  PatternHead,
  PatternId,
  Project,
  Step,
  StepList,
  TrackId,
  TrackTiming,
} from '../../../vocabulary';
import { BASE_TUNING, STEPS_PER_PAGE, TIME_SIG } from '../../../vocabulary';

/** An edit that cannot be taken. It is caught where operations are run and nowhere else. */
export class Refusal extends Error {}
const refusal = new Refusal('refused');

/** Leaves an operation: the project stays as it is. */
export function refuse(): never {
  throw refusal;
}

/** The item that an edit names, or the way out when it is gone. */
export function present<T>(item: T | null | undefined): T {
  return item ?? refuse();
}

/** What the store holds before the first project is installed. */
export const NO_PROJECT: Project = {
  cursor: { currentSongPattern: 'pat0', octave: 4 },
  info: {
    name: '',
    description: '',
    baseTuning: BASE_TUNING.default,
    timeSigNum: TIME_SIG.defaultNum,
    timeSigDen: TIME_SIG.defaultDen,
    stepsPerPage: STEPS_PER_PAGE.default,
  },
  patterns: [],
  cells: {},
  lanes: {},
  kitIndex: [],
  kits: {},
  song: [],
  samples: [],
  perTrackMidi: { in: false, out: false },
};

/** Equal in all they hold. Shared parts cost nothing. */
export function same(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false;
  if (Array.isArray(one)) {
    return Array.isArray(other) && one.length === other.length && one.every((item, i) => same(item, other[i]));
  }
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => Object.hasOwn(other, name) && same(one[name as never], other[name as never]))
  );
}

/** The record with these fields changed. */
export function withFields<T extends object>(record: T, changes: Partial<T>): T {
  for (const name in changes) if (!same(record[name], changes[name])) return { ...record, ...changes };
  return record;
}

/** The map with this entry, or without it for undefined. */
export function withKey<M extends object, K extends keyof M>(map: M, key: K, value: M[K] | undefined): M {
  if (value === undefined) return Object.hasOwn(map, key) ? withoutKeys(map, [key]) : map;
  return Object.hasOwn(map, key) && same(map[key], value) ? map : { ...map, [key]: value };
}

export function withoutKeys<M extends object>(map: M, keys: readonly PropertyKey[]): M {
  return Object.fromEntries(Object.entries(map).filter(([key]) => !keys.includes(key))) as M;
}

/** The list with the item at `at` replaced. */
export function withItem<T>(list: readonly T[], at: number, item: T): readonly T[] {
  return same(list[at], item) ? list : list.with(at, item);
}

/** The list with `item` before the one that `before` finds, or at the end for null. */
export function moved<T extends { readonly id: string }>(
  list: readonly T[],
  id: string,
  before: string | null,
): readonly T[] {
  const item = present(list.find((one) => one.id === id));
  if (before === id) return list;
  const rest = list.filter((one) => one !== item);
  const at = placeBefore(rest, before);
  const next = rest.toSpliced(at, 0, item);
  return next.every((one, i) => one === list[i]) ? list : next;
}

export function placeBefore(list: readonly { readonly id: string }[], before: string | null): number {
  if (before === null) return list.length;
  const at = list.findIndex((one) => one.id === before);
  return at < 0 ? refuse() : at;
}

export function highest(numbers: Iterable<number>): number {
  let most = 0;
  for (const number of numbers) if (number > most) most = number;
  return most;
}

export function headOf(project: Project, pattern: PatternId): PatternHead {
  return present(project.patterns.find((head) => head.id === pattern));
}

export function withHead(project: Project, pattern: PatternId, changes: Partial<PatternHead>): Project {
  const at = project.patterns.findIndex((head) => head.id === pattern);
  if (at < 0) refuse();
  return withFields(project, {
    patterns: withItem(project.patterns, at, withFields(project.patterns[at], changes)),
  });
}

/** The kit that holds the track. */
export function homeOf(project: Project, track: TrackId): KitId | undefined {
  return project.kitIndex.find(({ id }) => Object.hasOwn(project.kits[id].pads, track))?.id;
}

/** Null for a track that is in no kit. */
export function findPad(project: Project, track: TrackId): Pad | null {
  const kit = homeOf(project, track);
  return kit ? project.kits[kit].pads[track] : null;
}

export function padOf(project: Project, track: TrackId): Pad {
  return present(findPad(project, track));
}

export function allPads({ kits }: Project): Pad[] {
  return Object.values(kits).flatMap(({ pads }) => Object.values<Pad>(pads));
}

export function kitNamed(project: Project, kit: KitId): string {
  return present(project.kitIndex.find(({ id }) => id === kit)).name;
}

export function withKit(project: Project, kit: KitId, changes: Partial<KitBranch>): Project {
  const branch = withFields(present(project.kits[kit]), changes);
  return branch === project.kits[kit] ? project : { ...project, kits: { ...project.kits, [kit]: branch } };
}

export function withPad(project: Project, track: TrackId, pad: Pad): Project {
  const kit = present(homeOf(project, track));
  return withKit(project, kit, { pads: withKey(project.kits[kit].pads, track, pad) });
}

/** The track's cells, lanes and timing in the pattern, whose kit must hold it. */
export interface Part {
  readonly head: PatternHead;
  readonly timing: TrackTiming;
  readonly steps: StepList;
  readonly lanes: readonly Lane[];
}

const NOTHING: readonly never[] = [];

export function partOf(project: Project, pattern: PatternId, track: TrackId): Part {
  const head = headOf(project, pattern);
  return {
    head,
    timing: present(head.tracks[track]),
    steps: project.cells[pattern][track] ?? NOTHING,
    lanes: project.lanes[pattern][track] ?? NOTHING,
  };
}

/** A step list ends in a cell that holds something, and a track without any has no list. */
function trimmedSteps(steps: StepList): StepList | undefined {
  let length = steps.length;
  while (length > 0 && !steps[length - 1]) length--;
  if (!length) return undefined;
  return length === steps.length ? steps : steps.slice(0, length);
}

/** The list with the cell at `at` changed, as long as that takes. */
export function withCell(steps: StepList, at: number, step: Step | null): StepList {
  const long = at < steps.length ? steps : [...steps, ...new Array<null>(at + 1 - steps.length).fill(null)];
  return withItem(long, at, step);
}

export function withSteps(project: Project, pattern: PatternId, track: TrackId, steps: StepList): Project {
  const cells = withKey(project.cells[pattern], track, trimmedSteps(steps));
  return cells === project.cells[pattern] ? project : { ...project, cells: { ...project.cells, [pattern]: cells } };
}

export function withLanes(project: Project, pattern: PatternId, track: TrackId, list: readonly Lane[]): Project {
  const lanes = withKey(project.lanes[pattern], track, list.length ? list : undefined);
  return lanes === project.lanes[pattern] ? project : { ...project, lanes: { ...project.lanes, [pattern]: lanes } };
}

export function withTiming(
  project: Project,
  pattern: PatternId,
  track: TrackId,
  changes: Partial<TrackTiming>,
): Project {
  const { head, timing } = partOf(project, pattern, track);
  return withHead(project, pattern, { tracks: withKey(head.tracks, track, withFields(timing, changes)) });
}

/** Puts the cells, lanes and timing of a whole pattern in place at once. */
export function withMusic(
  project: Project,
  pattern: PatternId,
  music: {
    readonly cells: { readonly [track: TrackId]: StepList };
    readonly lanes: { readonly [track: TrackId]: readonly Lane[] };
  },
): Project {
  const cells: { [track: TrackId]: StepList } = {};
  const lanes: { [track: TrackId]: readonly Lane[] } = {};
  for (const track in music.cells) {
    const steps = trimmedSteps(music.cells[track as TrackId]);
    if (steps) cells[track as TrackId] = steps;
  }
  for (const track in music.lanes) {
    if (music.lanes[track as TrackId].length) lanes[track as TrackId] = music.lanes[track as TrackId];
  }
  return {
    ...project,
    cells: withKey(project.cells, pattern, cells),
    lanes: withKey(project.lanes, pattern, lanes),
  };
}

/** A kit as documents and views carry it. */
export function kitRecord(id: KitId, name: string, branch: KitBranch): Kit {
  const { order, pads, fxParams, inChannel, inDeviceId, ccMap } = branch;
  return {
    id,
    name,
    pads: order.map((track) => pads[track]),
    fxParams,
    ...(inChannel ? { inChannel } : null),
    ...(inDeviceId ? { inDeviceId } : null),
    ...(Object.keys(ccMap).length ? { ccMap } : null),
  };
}
