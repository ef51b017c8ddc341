/** Which stems a song has, and what their files are called. */
import {
  type Project,
  type SongRow,
  type Stem,
  TRACK_ABSENT,
  type TrackId,
  UNNAMED_TRACK_PREFIX,
} from '../../../vocabulary';
import { scoreOf } from '../../sound/transport/score';
import { patternOf, viewedPattern } from '../../sound/transport/song';
import { trackPlay } from '../../sound/transport/track';

/** Tracks that are heard on a row. What drives a device makes no sound here. */
function soundingOn(project: Project, row: SongRow): TrackId[] {
  const pattern = patternOf(project, row.pattern) ?? viewedPattern(project);
  const kit = pattern && project.kits[pattern.kitId];
  if (!pattern || !kit) return [];
  const soloed = kit.order.some((id) => trackPlay(kit.pads[id]).soloed);
  return kit.order.filter((id) => {
    const track = trackPlay(kit.pads[id]);
    if (track.machine === 'midi' || track.muted || (soloed && !track.soloed) || row.disabled?.includes(id))
      return false;
    const steps = project.cells[pattern.id]?.[id];
    return steps && scoreOf(steps, pattern.tracks[id] ?? TRACK_ABSENT).hits.length > 0;
  });
}

/** Kit by kit, in the order of their tracks, or place by place. */
export function stemsOf(project: Project, byPlace: boolean): Stem[] {
  const sounding = new Set(project.song.flatMap((row) => soundingOn(project, row)));
  const tracks = project.kitIndex.flatMap((kit) => {
    const { order, pads } = project.kits[kit.id];
    return order.flatMap((pad, lane) =>
      sounding.has(pad) ? [{ pad, lane, name: pads[pad].name?.trim() ?? '', kit: kit.name }] : [],
    );
  });
  const distinct = distinctNames();
  if (!byPlace)
    return tracks.map(({ pad, lane, name, kit }) => ({
      pad,
      label: distinct(name || UNNAMED_TRACK_PREFIX + (lane + 1), kit),
    }));
  const lanes = [...new Set(tracks.map(({ lane }) => lane))].sort((a, b) => a - b);
  return lanes.map((lane) => {
    const names = new Set(tracks.filter((track) => track.lane === lane).map(({ name }) => name));
    const [shared] = names;
    return { lane, label: distinct((names.size === 1 && shared) || UNNAMED_TRACK_PREFIX + (lane + 1)) };
  });
}

/**
 * What would be called the same as a file names its kit, or has a number within one. As a file most signs are one, and
 * capitals make no difference.
 */
function distinctNames(): (name: string, kit?: string) => string {
  const taken = new Map<string, string>();
  const asFile = (name: string) => name.replace(/[^A-Za-z0-9 _-]/g, '_').toLowerCase();
  return (name, kit = '') => {
    const earlier = taken.get(asFile(name)) ?? kit;
    const full = earlier === kit ? name : `${name} - ${kit}`;
    let label = full;
    for (let number = 2; taken.has(asFile(label)); number++) label = `${full} ${number}`;
    taken.set(asFile(label), kit);
    return label;
  };
}
