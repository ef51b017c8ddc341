/** What a piece plays, written for instruments: every track on a channel of its own, whatever it sounds like here. */
import { type KitId, PAD_MIDI_ABSENT, type Pad, type Project, type TrackId } from '../../../vocabulary';
import type { Played } from '../../sound/played';
import type { MidiOut } from '../../sound/transport/notes';
import { patternOf, viewedPattern } from '../../sound/transport/song';
import { trackPlay } from '../../sound/transport/track';
import { movedControl, noteOff, noteOn, patchMessages } from '../midi/messages';
import { type MidiTrack, meter, midiFile, TICKS, type Timed, tempo } from './midi_file';
import type { Arming, Piece } from './take';

const DRUMS = 10;
const OTHERS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16];

/** Ticks behind frames: rows and patterns have tempi of their own. */
function ticksOf({ passes, rate }: Played): (frame: number) => number {
  return (frame) => {
    let low = 0;
    for (let high = passes.length; high - low > 1; ) {
      const middle = (low + high) >> 1;
      if (passes[middle].frame <= frame) low = middle;
      else high = middle;
    }
    const { frame: start, beat, bpm } = passes[low] ?? { frame: 0, beat: 0, bpm: 120 };
    return Math.max(0, Math.round((beat + ((frame - start) * bpm) / 60 / rate) * TICKS));
  };
}

/** Notes end before others begin, and none is shorter than a tick. */
function eventsOf(played: readonly MidiOut[], channel: number, tickOf: (frame: number) => number): Timed[] {
  const starts: Timed[] = [];
  const ends: Timed[] = [];
  const open = new Map<number, number>();
  for (const event of played) {
    if (event.kind === 'control') {
      for (const bytes of movedControl(channel, event.control, event.value)) starts.push([tickOf(event.frame), bytes]);
    } else if (event.kind === 'noteOn') {
      const tick = tickOf(event.frame);
      open.set(event.note, tick);
      starts.push([tick, noteOn(channel, event.note, event.velocity)]);
    } else if (event.kind === 'noteOff') {
      ends.push([Math.max(tickOf(event.frame), (open.get(event.note) ?? 0) + 1), noteOff(channel, event.note)]);
    }
  }
  return [...ends, ...starts];
}

/** Kits in the order in which the song comes to them. */
function kitsOf(project: Project): KitId[] {
  const played = project.song.flatMap(
    (row) => (patternOf(project, row.pattern) ?? viewedPattern(project))?.kitId ?? [],
  );
  return [...new Set([...played, ...(Object.keys(project.kits) as KitId[])])];
}

/** The scope's name stands over the first track; a track alone is heard alone. */
export function midiScore({ project, arming }: Piece, played: Played): Uint8Array<ArrayBuffer> {
  const tickOf = ticksOf(played);
  const end = tickOf(played.passes.at(-1)?.end ?? 0);
  const alone = arming[0] === 'armPattern' ? arming[2] : null;
  const byTrack = new Map<TrackId, MidiOut[]>();
  for (const event of played.events) {
    if (!('track' in event) || (alone && event.track !== alone)) continue;
    const events = byTrack.get(event.track);
    if (events) events.push(event);
    else byTrack.set(event.track, [event]);
  }

  let others = 0;
  const tracks = kitsOf(project).flatMap((id) => {
    const { order, pads } = project.kits[id];
    return order.flatMap((track, place): MidiTrack[] => {
      const events = byTrack.get(track);
      if (!events) return [];
      const pad: Pad = pads[track];
      const { machine } = trackPlay(pad);
      const midi = pad.midi ?? PAD_MIDI_ABSENT;
      const channel =
        machine === 'midi' ? midi.channel || 1 : machine === 'drum' ? DRUMS : OTHERS[others++ % OTHERS.length];
      const patch = machine === 'midi' ? patchMessages(channel, midi, pad.ccControls ?? []) : [];
      const timed = [...patch.map((bytes): Timed => [0, bytes]), ...eventsOf(events, channel, tickOf)];
      return [{ name: pad.name?.trim() || `Pad ${place + 1}`, events: timed }];
    });
  });
  const { timeSigNum, timeSigDen } = project.info;
  const tempi = played.passes
    .filter(({ bpm }, at, passes) => bpm !== passes[at - 1]?.bpm)
    .map(({ beat, bpm }): Timed => [Math.round(beat * TICKS), tempo(bpm)]);
  const head = { name: nameOf(project, arming), events: [[0, meter(timeSigNum, timeSigDen)] as Timed, ...tempi] };
  return midiFile([head, ...tracks], end);
}

function nameOf(project: Project, arming: Arming): string {
  if (arming[0] !== 'armPattern') return project.info.name || 'Song';
  const place = project.patterns.findIndex(({ id }) => id === arming[1]);
  return project.patterns[place]?.name || `Pattern ${place + 1}`;
}
