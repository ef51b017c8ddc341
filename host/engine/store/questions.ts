/** Questions about the whole project, for a page that holds the cells of one pattern only. */
import type { Content, ContentPlace, PatternId, Project, TrackId, TransposeRange } from '../../../vocabulary';

/** Where active steps and lanes are. A delete asks first when there are any, so cells beyond a track's end count. */
export function content(project: Project, pattern: PatternId | null, track: TrackId | null): Content {
  const steps: ContentPlace[] = [];
  const lanes: ContentPlace[] = [];
  for (const head of project.patterns) {
    if (pattern && head.id !== pattern) continue;
    for (const id of Object.keys(head.tracks) as TrackId[]) {
      if (track && id !== track) continue;
      const place = { pattern: head.id, track: id };
      if (project.cells[head.id][id]?.some((step) => step?.active)) steps.push(place);
      if (project.lanes[head.id][id]) lanes.push(place);
    }
  }
  return { steps, lanes };
}

/** How far the track's notes can move before one leaves the keyboard; null when there are none. */
export function transposeRange(project: Project, pattern: PatternId, track: TrackId): TransposeRange | null {
  const steps = project.cells[pattern]?.[track] ?? [];
  const pitches = steps.flatMap((step) => step?.notes.map(({ noteNum }) => noteNum) ?? []);
  if (!pitches.length) return null;
  const lowest = pitches.reduce((one, other) => Math.min(one, other));
  const highest = pitches.reduce((one, other) => Math.max(one, other));
  return { down: lowest ? -lowest : 0, up: 127 - highest };
}
