/** Patterns on other kits: how a pattern's music is fitted to a kit, and which kit can stand in for a copied one. */
import {
  type KitBranch,
  type KitId,
  type Lane,
  type PatternId,
  type Project,
  type SongRow,
  type StepList,
  TRACK_ABSENT,
  type TrackId,
  type TrackTiming,
} from '../../../vocabulary';
import { byPlace, freshKit, type ModWay, pointedSteps, renumbered } from './copy';
import { Ids } from './ids';
import { rowRecord } from './records';
import { headOf, placeBefore, present, same, withHead, withKey, withMusic } from './tree';

export const newTiming: TrackTiming = {
  steps: TRACK_ABSENT.steps,
  beats: TRACK_ABSENT.beats,
  swing: TRACK_ABSENT.swing,
};

/** A pattern's music apart from the pattern, for the kit whose tracks it names. */
export interface Music {
  readonly order: readonly TrackId[];
  readonly tracks: { readonly [track: TrackId]: TrackTiming };
  readonly cells: { readonly [track: TrackId]: StepList };
  readonly lanes: { readonly [track: TrackId]: readonly Lane[] };
}

/** The same music for other tracks: each place goes to the track at that place, places without one are left out. */
export function fitted(music: Music, order: readonly TrackId[], mods?: ModWay): Music {
  const way = byPlace(music.order, order);
  const tracks: Record<TrackId, TrackTiming> = {};
  const cells: Record<TrackId, StepList> = {};
  const lanes: Record<TrackId, readonly Lane[]> = {};
  order.forEach((track, place) => {
    const from = music.order[place];
    tracks[track] = (from && music.tracks[from]) ?? newTiming;
    if (!from) return;
    if (music.cells[from]) cells[track] = pointedSteps(music.cells[from], way, mods);
    if (music.lanes[from]) lanes[track] = music.lanes[from];
  });
  return { order, tracks, cells, lanes };
}

export function musicOf(project: Project, pattern: PatternId): Music {
  const { tracks, kitId } = headOf(project, pattern);
  return { order: project.kits[kitId].order, tracks, cells: project.cells[pattern], lanes: project.lanes[pattern] };
}

/** Each row mutes the tracks that `way` leads to from those that it has muted until now. */
export function withMutesMoved(
  song: readonly SongRow[],
  way: (track: TrackId, row: SongRow) => TrackId | '',
): readonly SongRow[] {
  const next = song.map((row) => {
    if (!row.disabled) return row;
    return rowRecord({
      ...row,
      disabled: row.disabled.map((track) => way(track, row)).filter((track) => track !== ''),
    });
  });
  return same(next, song) ? song : next;
}

/** Puts the pattern on a kit. What its old kit had beyond the new one's tracks is gone with it. */
export function refitted(project: Project, pattern: PatternId, kitId: KitId, mods?: ModWay): Project {
  const kit = present(project.kits[kitId]);
  if (headOf(project, pattern).kitId === kitId) return project;
  const music = musicOf(project, pattern);
  const { tracks, cells, lanes } = fitted(music, kit.order, mods);
  const next = withMusic(withHead(project, pattern, { kitId, tracks }), pattern, { cells, lanes });
  const way = byPlace(music.order, kit.order);
  const song = withMutesMoved(project.song, (track, row) => {
    if (row.pattern !== pattern) return track;
    // What the row had muted of the new kit, with another pattern, nobody sees on it now.
    return music.order.includes(track) || kit.order.includes(track) ? way(track) : track;
  });
  return { ...next, song };
}

export function withNewKit(project: Project, id: KitId, name: string, kit: KitBranch, at: number): Project {
  return {
    ...project,
    kitIndex: project.kitIndex.toSpliced(at, 0, { id, name }),
    kits: withKey(project.kits, id, kit),
  };
}

/** A name without the number that tells it from its like. */
const stemOf = (name: string): string => name.replace(/(\S) \d{1,6}$/, '$1');

/** The name itself, or with the next number that is free: a kit that arrives by itself is no second "Drums". */
export function freeKitName({ kitIndex }: Project, name: string): string {
  const taken = new Set(kitIndex.map((kit) => kit.name));
  const stem = stemOf(name);
  let number = Number(name.slice(stem.length)) || 1;
  let free = name;
  while (taken.has(free)) free = `${stem} ${++number}`;
  return free;
}

/** A kit as it reads when nothing in it has a history: equal for kits that differ in nothing but ids and name. */
function imprint(kit: KitBranch): string {
  const ids = new Ids();
  const fresh = freshKit(kit, ids).kit;
  const pads = fresh.order.map((track) => ({ ...renumbered(fresh.pads[track], ids).pad, nextModId: 0 }));
  return JSON.stringify({ ...fresh, pads });
}

/**
 * The kit itself, when the project holds it or one that differs from it in nothing but ids; else a copy of it, added at
 * the end. `from` is asked first. A copy whose name was taken is known again by its number.
 */
export function settledKit(
  project: Project,
  name: string,
  kit: KitBranch,
  from: KitId | null,
  ids: Ids,
): { readonly project: Project; readonly kitId: KitId } {
  const print = imprint(kit);
  const free = freeKitName(project, name);
  const candidates = project.kitIndex.toSorted((one, other) => Number(other.id === from) - Number(one.id === from));
  const twins = candidates.filter(
    ({ id }) => project.kits[id].order.length === kit.order.length && imprint(project.kits[id]) === print,
  );
  const twin =
    twins.find((one) => one.name === name) ??
    (free === name ? undefined : twins.find((one) => stemOf(one.name) === stemOf(name)));
  if (twin) return { project, kitId: twin.id };
  const kitId = ids.mint('kit');
  const fresh = freshKit(kit, ids).kit;
  return { project: withNewKit(project, kitId, free, fresh, placeBefore(project.kitIndex, null)), kitId };
}
