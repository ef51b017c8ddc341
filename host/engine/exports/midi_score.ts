/** What a piece plays, written for instruments: every track on a channel of its own, whatever it sounds like here. */
import { type KitId, PAD_MIDI_ABSENT, type Pad, type Project, type TrackId } from '../../../vocabulary';
import type { Played } from '../../sound/played';
import type { MidiOut } from '../../sound/transport/notes';
import { patternOf, viewedPattern } from '../../sound/transport/song';
import { trackPlay } from '../../sound/transport/track';
import { movedControl, noteOff, noteOn, PATCH_AHEAD, patchMessages } from '../midi/messages';
import { type MidiTrack, meter, midiFile, TICKS, type Timed, tempo } from './midi_file';
import type { Arming, Piece } from './take';

const DRUMS = 10;
const OTHERS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16];

/** What a drum is called, and the key on which a drum kit has it: the first that fits. */
const DRUM_KEYS: readonly (readonly [called: RegExp, key: number])[] = [
  [/\bconga/i, 63],
  [/\bkick|\bbass ?drum/i, 36],
  [/\brim|\bside ?stick/i, 37],
  [/\bsnare/i, 38],
  [/\bclap|\bsnap/i, 39],
  [/\bopen\b|\bwide hat/i, 46],
  [/\bhat|\bhi-?hat/i, 42],
  [/\b(low|floor|deep)\b.*\btom|\btom\b.*\blow/i, 41],
  [/\btom/i, 47],
  [/\bcrash|\bcymbal/i, 49],
  [/\bride/i, 51],
  [/\btambourine/i, 54],
  [/\bcow ?bell/i, 56],
  [/\bshaker/i, 70],
  [/\bwood/i, 76],
];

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

/** A drum that always plays the same note has the key of its kind: anywhere else that note is some other drum. */
function drumKey({ name = '', voiceName = '' }: Pad, played: readonly MidiOut[]): number | null {
  const notes = new Set(played.map((event) => (event.kind === 'noteOn' ? event.note : null)));
  notes.delete(null);
  if (notes.size > 1) return null;
  const find = (words: string) => DRUM_KEYS.find(([called]) => called.test(words))?.[1];
  return find(voiceName) ?? find(name) ?? null;
}

/** Notes end before others begin, and none is shorter than a tick. */
function eventsOf(
  played: readonly MidiOut[],
  channel: number,
  key: number | null,
  tickOf: (frame: number) => number,
): Timed[] {
  const starts: Timed[] = [];
  const ends: Timed[] = [];
  const open = new Map<number, number>();
  for (const event of played) {
    if (event.kind === 'control') {
      for (const bytes of movedControl(channel, event.control, event.value)) starts.push([tickOf(event.frame), bytes]);
    } else if (event.kind === 'noteOn') {
      const tick = tickOf(event.frame);
      open.set(event.note, tick);
      starts.push([tick, noteOn(channel, key ?? event.note, event.velocity)]);
    } else if (event.kind === 'noteOff') {
      ends.push([Math.max(tickOf(event.frame), (open.get(event.note) ?? 0) + 1), noteOff(channel, key ?? event.note)]);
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
    return order.flatMap((track, place) => {
      const events = byTrack.get(track);
      const pad: Pad = pads[track];
      const { machine } = trackPlay(pad);
      return events ? [{ kit, place, pad, machine, midi: pad.midi ?? PAD_MIDI_ABSENT, events }] : [];
    });
  });

  // An instrument's channel is its own as long as there are others: it has a program and controllers there.
  const instruments = new Set(heard.map(({ machine, midi }) => (machine === 'midi' ? midi.channel || 1 : DRUMS)));
  const free = OTHERS.filter((channel) => !instruments.has(channel));
  const others = free.length ? free : OTHERS;
  let turn = 0;
  const patched = arrivals(played, tickOf);
  const tracks = heard.map(({ kit, place, pad, machine, midi, events }): MidiTrack => {
    const isMidi = machine === 'midi';
    const isDrum = machine === 'drum';
    const channel = isMidi ? midi.channel || 1 : isDrum ? DRUMS : others[turn++ % others.length];
    const patch = isMidi ? patchMessages(channel, midi, pad.ccControls ?? []) : [];
    const patches = (patched.get(kit) ?? []).flatMap((tick) => patch.map((bytes): Timed => [tick, bytes]));
    const key = isDrum ? drumKey(pad, events) : null;
    return {
      name: pad.name?.trim() || `Pad ${place + 1}`,
      events: [...patches, ...eventsOf(events, channel, key, tickOf)],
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
