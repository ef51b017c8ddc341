// The order of patterns and rows: how long a pass is, what follows it, and where a row lies in the arrangement. Each
// answer is read from the document as it stands at that moment.

import type { PatternHead, PatternId, Project, RowId, SongRow } from '../../../vocabulary/index';

/** Length of one run through a pattern: whole sixteenths, at least one. */
export function passBeats(beats: number): number {
  return Math.max(1, Math.floor(beats * 4 + 0.5)) / 4;
}

export function patternOf(project: Project | null, id: PatternId | null): PatternHead | null {
  return project?.patterns.find((pattern) => pattern.id === id) ?? null;
}

/** The document's current pattern, or the first one should it name none. */
export function viewedPattern(project: Project | null): PatternHead | null {
  return patternOf(project, project?.cursor.currentSongPattern ?? null) ?? project?.patterns[0] ?? null;
}

/** -1 for a row that is gone. */
export function placeOfRow(project: Project | null, id: RowId | null): number {
  return project && id ? project.song.findIndex((row) => row.id === id) : -1;
}

/** Where a row that is gone would stand now: behind the last of those before it that are left. */
export function placeOfRemoved(project: Project, song: readonly SongRow[], place: number): number {
  const earlier = song.slice(0, place).findLast(({ id }) => placeOfRow(project, id) >= 0);
  return earlier ? placeOfRow(project, earlier.id) + 1 : 0;
}

/** The document with a pattern that was deleted from it, as it was before. */
export function withPattern(project: Project, pattern: PatternHead, { cells, lanes }: Project): Project {
  const { id, kitId } = pattern;
  if (patternOf(project, id) || !project.kits[kitId]) return project;
  return {
    ...project,
    patterns: [...project.patterns, pattern],
    cells: { ...project.cells, [id]: cells[id] },
    lanes: { ...project.lanes, [id]: lanes[id] },
  };
}

function rowPassBeats(project: Project, row: SongRow): number {
  return passBeats(row.beats ?? patternOf(project, row.pattern)?.patternBeats ?? 4);
}

export function rowTempo(project: Project, row: SongRow): number {
  return row.bpm ?? patternOf(project, row.pattern)?.bpm ?? 120;
}

export type Follower =
  | { readonly kind: 'again' }
  | { readonly kind: 'pattern'; readonly pattern: PatternId }
  | { readonly kind: 'row'; readonly row: SongRow }
  | { readonly kind: 'stop' };

const AGAIN: Follower = { kind: 'again' };
const STOP: Follower = { kind: 'stop' };

/** What follows a pass of the pattern player after `passes` passes since the pattern was entered. */
export function afterPattern(project: Project, playing: PatternId, passes: number, cue: PatternId | null): Follower {
  if (cue && patternOf(project, cue)) return cue === playing ? AGAIN : { kind: 'pattern', pattern: cue };
  const pattern = patternOf(project, playing);
  if (!pattern) return STOP;
  if (pattern.chainMode !== 'chain' || passes < pattern.chainRepeat) return AGAIN;
  const next = pattern.chainNext === playing ? null : patternOf(project, pattern.chainNext);
  return next ? { kind: 'pattern', pattern: next.id } : STOP;
}

/** A song's place: its row, where that row last stood, and the passes it has played. */
export interface RowPlace {
  readonly row: RowId;
  readonly place: number;
  readonly passes: number;
}

/** What follows a pass of a song. When its row was removed, the row now standing in its place follows. */
export function afterRow(project: Project, at: RowPlace, queued: RowId | null): Follower {
  const jump = project.song[placeOfRow(project, queued)];
  if (jump) return { kind: 'row', row: jump };
  const place = placeOfRow(project, at.row);
  if (place >= 0 && at.passes < project.song[place].repeats) return AGAIN;
  const next = project.song[place >= 0 ? place + 1 : at.place];
  return next ? { kind: 'row', row: next } : STOP;
}

export interface SongPosition {
  readonly beats: number;
  readonly ms: number;
}

const TOP: SongPosition = { beats: 0, ms: 0 };
const starts = new WeakMap<Project, readonly SongPosition[]>();

/** Place of the row that plays so many quarter notes from the top of the arrangement; -1 without one. */
export function placeAt(project: Project, beats: number): number {
  return project.song.findLastIndex((_, place) => place === 0 || rowStart(project, place).beats <= beats);
}

/** Where a row begins, counted from the top of the arrangement, each row at its own tempo. */
export function rowStart(project: Project, place: number): SongPosition {
  let known = starts.get(project);
  if (!known) {
    let { beats, ms } = TOP;
    known = project.song.map((row) => {
      const start = { beats, ms };
      const length = row.repeats * rowPassBeats(project, row);
      beats += length;
      ms += (length * 60000) / rowTempo(project, row);
      return start;
    });
    starts.set(project, known);
  }
  return known[place] ?? TOP;
}
