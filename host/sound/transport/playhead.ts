// What the page is told of the music: where it is, what is asked of it, and which documents and commands it knows.

import { type PlayheadTrail, playheadFrame, type TrackId } from '../../../vocabulary/index';
import { placeOfRow, rowStart, rowTempo } from './song';
import type { Transport } from './transport';

export function trailOf(transport: Transport): PlayheadTrail {
  const { project, clock, now } = transport;
  const { place, cue, located } = transport.course;
  const first = project?.song[0]?.id ?? null;
  // The row that plays comes before the pointer, and the pointer before the song's first row.
  const pointer = place?.row?.id ?? transport.pointer ?? first;
  const songPlace = place?.row ? place.rowPlace : Math.max(0, placeOfRow(project, pointer));
  // Stays so without a song, and leaves as -1 in both units: floor(-0.01 * 100 + 1e-6) is -1.
  const position = { beats: -0.01, ms: -1 };
  if (project && first) {
    const start = rowStart(project, songPlace);
    Object.assign(position, start);
    if (place?.row) {
      // Passes done, plus the way into this one; a clock still before the pass counts as its
      // start. Two beats at 120 bpm add 1000 ms.
      const beats = place.played + Math.max(0, clock.beatAt(now) - place.from);
      position.beats += beats;
      position.ms += (beats * 60000) / rowTempo(project, place.row);
    }
  }
  // The floors get a hair more, since 0.29 * 100 falls just short of 29 and would come out as 28.
  return {
    pattern: place?.pattern.id ?? null,
    deck: transport.decks.number,
    songRow: place?.row?.id ?? null,
    playing: place && transport.confirmed ? 1 : 0,
    pending: transport.queued,
    repeat: place?.row ? place.passes : -1,
    posCenti: Math.floor(position.beats * 100 + 1e-6),
    posMs: Math.floor(position.ms + 1e-6),
    locate: located ? Math.floor(located.beats * 100 + 1e-6) : -1,
    pointer: first && pointer,
    pendingPattern: cue,
    gen: transport.gen,
    fence: transport.fence,
  };
}

/** The cell under the playhead of every track, then the trail. */
export function playheadOf(transport: Transport): number[] {
  const { sequencer, clock, now, project, viewed } = transport;
  const { place, starting } = transport.course;
  // -1 stands for no cell: for all lines while `starting` is set, and for the viewed kit's tracks
  // while nothing plays.
  const band: [TrackId, number][] = place
    ? sequencer.lines.map((line) => [
        line.track.id,
        starting ? -1 : sequencer.cellAt(line, Math.max(place.from, clock.beatAt(now))),
      ])
    : (project?.kits[viewed?.kitId ?? 'kit0']?.order ?? []).map((track) => [track, -1]);
  return playheadFrame(band, trailOf(transport));
}
