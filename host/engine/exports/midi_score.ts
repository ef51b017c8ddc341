/** What a piece plays, written for instruments: every track on a channel of its own, whatever it sounds like here. */
import {
  type KitId,
  PAD_MIDI_ABSENT,
  type Pad,
  type Project,
  type TrackId,
  UNNAMED_TRACK_PREFIX,
} from '../../../vocabulary';
import type { Played } from '../../sound/played';
import type { MidiOut } from '../../sound/transport/notes';
import { patternOf, viewedPattern } from '../../sound/transport/song';
import { trackPlay } from '../../sound/transport/track';
import type { Pass } from '../../sound/transport/transport';
import { controller, GLIDE, movedControl, noteOff, noteOn, PATCH_AHEAD, patchMessages } from '../midi/messages';
import { drumKey, hasPitches } from './drum_keys';
import { type MidiTrack, meter, midiFile, TICKS, type Timed, tempo } from './midi_file';
import type { Arming, Piece } from './take';

const DRUMS = 10;
const OTHERS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16];

interface Heard {
  readonly kit: KitId;
  readonly place: number;
  readonly pad: Pad;
  readonly isDrum: boolean;
  /** The channel of its instrument, null for a track that has none. */
  readonly wired: number | null;
  readonly events: readonly MidiOut[];
}

function passAt({ passes }: Played, frame: number): Pass | undefined {
  let low = 0;
  for (let high = passes.length; high - low > 1; ) {
    const middle = (low + high) >> 1;
    if (passes[middle].frame <= frame) low = middle;
    else high = middle;
  }
  return passes[low];
}

/** Ticks behind frames: rows and patterns have tempi of their own. */
function ticksOf(played: Played): (frame: number) => number {
  const { rate } = played;
  return (frame) => {
    const { frame: start, beat, bpm } = passAt(played, frame) ?? { frame: 0, beat: 0, bpm: 120 };
    return Math.max(0, Math.round((beat + ((frame - start) * bpm) / 60 / rate) * TICKS));
  };
}

/** Each note once. */
const notesOf = (played: readonly MidiOut[]): readonly number[] => [
  ...new Set(played.flatMap((event) => (event.kind === 'noteOn' ? event.note : []))),
];

/** A drum that plays a tune is an instrument like others; any other belongs into the drum kit. */
function isInDrumKit(pad: Pad, played: readonly MidiOut[]): boolean {
  return trackPlay(pad).machine === 'drum' && (notesOf(played).length < 2 || !hasPitches(pad));
}

/** All notes on one key: each hit ends the one before it, and those that fall together are one. */
function onKey(key: number, played: readonly MidiOut[]): MidiOut[] {
  let hit: (MidiOut & { kind: 'noteOn' | 'noteOff' }) | null = null;
  return played
    .toSorted((a, b) => a.frame - b.frame)
    .flatMap((event): MidiOut[] => {
      if (event.kind === 'noteOn') {
        if (event.frame === hit?.frame) return [];
        const before = hit;
        hit = { ...event, note: key };
        return before ? [{ ...before, kind: 'noteOff', frame: event.frame }, hit] : [hit];
      }
      if (event.kind !== 'noteOff') return [event];
      if (event.handle !== hit?.handle) return [];
      hit = null;
      return [{ ...event, note: key }];
    });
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

/** The ticks on which the instruments of each kit get ready, before the music changes to it and its lanes move them. */
function arrivals({ passes, rate }: Played, tickOf: (frame: number) => number): ReadonlyMap<KitId, readonly number[]> {
  const ticks = new Map<KitId, number[]>();
  for (const [at, { kit, frame }] of passes.entries()) {
    if (kit === passes[at - 1]?.kit) continue;
    ticks.set(kit, [...(ticks.get(kit) ?? []), tickOf(frame - (PATCH_AHEAD / 1000) * rate)]);
  }
  return ticks;
}

/** Tracks may share an instrument, and one lets go of a controller just as another takes it: the last word on a tick counts. */
function lastWords(heard: readonly Heard[], played: Played, tickOf: (frame: number) => number): ReadonlySet<MidiOut> {
  const channels = new Map(heard.map(({ pad, wired }) => [pad.id, wired]));
  const words = new Map<string, MidiOut>();
  for (const event of played.events) {
    if (event.kind !== 'control' || !channels.has(event.track)) continue;
    words.set(`${channels.get(event.track)} ${event.control} ${tickOf(event.frame)}`, event);
  }
  return new Set(words.values());
}

/** By track, where its instrument begins to glide and where it no longer does: all tracks of a channel have one switch. */
function glidesOf(heard: readonly Heard[], end: number, tickOf: (frame: number) => number) {
  const glides = new Map<TrackId, Timed[]>(heard.map(({ pad }) => [pad.id, []]));
  const gliding = new Map<number, TrackId>();
  const turn = (track: TrackId, tick: number, channel: number, on: boolean) => {
    glides.get(track)?.push([tick, controller(channel, GLIDE, on ? 127 : 0)]);
    if (on) gliding.set(channel, track);
    else gliding.delete(channel);
  };
  const notes = heard.flatMap(({ wired, events }) =>
    events.flatMap((event) => (event.kind === 'noteOn' && wired !== null ? [{ ...event, wired }] : [])),
  );
  for (const { track, frame, glide, wired } of notes.sort((a, b) => a.frame - b.frame)) {
    if (glide !== gliding.has(wired)) turn(track, tickOf(frame), wired, glide);
  }
  for (const [channel, track] of [...gliding]) turn(track, end, channel, false);
  return glides;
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
  const heard = kitsOf(project).flatMap((kit) => {
    const { order, pads } = project.kits[kit];
    return order.flatMap((track, place): Heard[] => {
      const events = byTrack.get(track);
      const pad: Pad = pads[track];
      if (!events) return [];
      const wired = trackPlay(pad).machine === 'midi' ? pad.midi?.channel || 1 : null;
      return [{ kit, place, pad, isDrum: isInDrumKit(pad, events), wired, events }];
    });
  });

  // An instrument's channel is its own as long as there are others: it has a program and controllers there.
  const instruments = new Set(heard.map(({ wired }) => wired ?? DRUMS));
  const free = OTHERS.filter((channel) => !instruments.has(channel));
  const others = free.length ? free : OTHERS;
  let turn = 0;
  const patched = arrivals(played, tickOf);
  const words = lastWords(heard, played, tickOf);
  const glides = glidesOf(heard, end, tickOf);
  const tracks = heard.map(({ kit, place, pad, isDrum, wired, events }): MidiTrack => {
    const channel = wired ?? (isDrum ? DRUMS : others[turn++ % others.length]);
    const patch =
      wired === null ? [] : patchMessages(channel, pad.midi ?? PAD_MIDI_ABSENT, pad.ccControls ?? []).flat();
    const patches = (patched.get(kit) ?? []).flatMap((tick) => patch.map((bytes): Timed => [tick, bytes]));
    const key = isDrum ? drumKey(pad, notesOf(events)) : null;
    const told = events.filter((event) => event.kind !== 'control' || words.has(event));
    return {
      name: pad.name?.trim() || UNNAMED_TRACK_PREFIX + (place + 1),
      events: [
        ...patches,
        ...(glides.get(pad.id) ?? []),
        ...eventsOf(key === null ? told : onKey(key, told), channel, tickOf),
      ],
    };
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
