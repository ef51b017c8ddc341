// Everything that is played by hand beside the sequencer: presses and their ends as the page names them, latches, and the
// phrase that lets a sound be heard.

import {
  idToWire,
  type KitId,
  type PatternHead,
  type PatternId,
  type Project,
  type TrackId,
  type VoiceOverride,
} from '../../../vocabulary/index';
import { EVENT } from '../events';
import { LiveNotes } from './live';
import { Notes } from './notes';
import { overrideOf } from './score';
import { patternOf } from './song';
import { lensOf, stepPlay, type TrackPlay } from './track';
import type { Transport } from './transport';

/** A trigger as it crosses the bridge, but for its deck: the track decides. */
export interface Trigger {
  readonly track: TrackId;
  /** Frames; 0 for now, and for the end -1 until the key is let go. */
  readonly at: number;
  readonly until: number;
  readonly velocity: number;
  readonly note: number;
  readonly glide: boolean;
  readonly from: number;
  /** The pattern on screen, "" for the document's current one, and a step of it whose sound the press plays, or -1. */
  readonly pattern: PatternId | '';
  readonly step: number;
  /** Of a MIDI track: its device has played the note already. */
  readonly known?: boolean;
}

/** Start and length in seconds, note, velocity. */
type PhraseNote = readonly [start: number, length: number, note: number, velocity: number];
const DRUM: readonly PhraseNote[] = [
  [0, 0.1, 60, 0.8],
  [0.25, 0.1, 60, 0.5],
  [0.5, 0.1, 60, 0.8],
  [0.625, 0.1, 60, 0.6],
];
const MONO: readonly PhraseNote[] = [
  [0, 0.25, 48, 0.8],
  [0.25, 0.25, 55, 0.8],
  [0.5, 0.25, 60, 0.8],
  [0.75, 0.75, 63, 0.8],
];
const POLY: readonly PhraseNote[] = [
  [0, 0.6, 60, 0.8],
  [0, 0.6, 64, 0.8],
  [0, 0.6, 67, 0.8],
  [0.75, 0.75, 72, 0.7],
];
const PHRASES = { drum: DRUM, mono: MONO, poly: POLY, midi: POLY };

interface Phrase {
  readonly track: TrackPlay;
  readonly override: VoiceOverride | null;
  readonly from: number;
  readonly left: PhraseNote[];
}

export class Hands {
  readonly live: LiveNotes;
  private readonly phraseNotes: Notes;
  private phrase: Phrase | null = null;

  constructor(private readonly transport: Transport) {
    const { outlet, sequencer, recorder } = transport;
    this.phraseNotes = new Notes(outlet);
    this.live = new LiveNotes(
      outlet,
      (pad) => sequencer.arpFor(pad),
      (track, note) => recorder.noteOff(track, note, transport.now),
    );
  }

  /** Null for a track that is gone. */
  kitOf(track: TrackId): KitId | null {
    const { project } = this.transport;
    const kits = Object.keys(project?.kits ?? {}) as KitId[];
    return kits.find((kit) => Object.hasOwn(project!.kits[kit].pads, track)) ?? null;
  }

  private overrideAt(pattern: PatternHead, track: TrackId, step: number): VoiceOverride | null {
    return overrideOf(this.transport.project?.cells[pattern.id]?.[track]?.[step]);
  }

  /** A press for a pattern or a track that does not exist is dropped. */
  trigger(press: Trigger): void {
    const { project, viewed, now, playingPattern } = this.transport;
    const kit = this.kitOf(press.track);
    const pattern = press.pattern === '' ? viewed : patternOf(project, press.pattern);
    if (!kit || !pattern) return;
    this.transport.wake();
    const pad = project!.kits[kit].pads[press.track];
    this.live.press(
      {
        pad,
        kit,
        note: press.note < 0 ? 60 : press.note,
        velocity: Math.min(1, Math.max(0, press.velocity)),
        until: press.until,
        glide: press.glide,
        from: press.from,
        override: press.pattern !== '' && press.step >= 0 ? this.overrideAt(pattern, press.track, press.step) : null,
        lens: lensOf(pad, pattern, this.transport.course.rowTranspose(pattern.id)),
        pattern: pattern.id === (playingPattern ?? viewed)?.id ? null : pattern.id,
        aside: playingPattern !== null && playingPattern.kitId !== kit,
        known: press.known,
      },
      Math.max(now, press.at),
    );
  }

  noteOff(track: TrackId, note: number, at: number): void {
    this.live.lift(track, note < 0 ? 60 : note, Math.max(this.transport.now, at));
  }

  /** Releases every voice on a deck; tails ring on. `release` in frames, -1 for a short fade, 0 for each voice's own. */
  allNotesOff(deck: number, release: number): void {
    const { transport } = this;
    const { now, rate, notes, sequencer, outlet, viewed, project } = transport;
    const fade = release < 0 ? Math.floor(0.005 * rate) : release;
    const here = deck !== 2 && !transport.playing && viewed ? [viewed.kitId] : [];
    const kits = new Set([...transport.kitsOn(deck), ...here]);
    // Notes begun on the viewed kit while another one played are not the transport's to end.
    this.live.releaseKits(kits, deck === 2, now);
    if (deck !== 2) sequencer.clearArps(true);
    for (const kit of kits) {
      for (const track of project?.kits[kit]?.order ?? []) notes.release(idToWire(track), now);
      if (!this.live.holds(kit)) outlet.sink.post(now, EVENT.releaseAll, idToWire(kit), fade);
    }
  }

  /** A fixed phrase on the track, beside the transport. It ends the one before. */
  audition(track: TrackId, step: number): void {
    const { project, now, viewed } = this.transport;
    const kit = this.kitOf(track);
    if (!kit || !viewed) return;
    this.endPhrase();
    this.transport.wake();
    const override = step >= 0 ? this.overrideAt(viewed, track, step) : null;
    const play = stepPlay(project!.kits[kit].pads[track], override);
    this.phrase = { track: play, override, from: now, left: [...PHRASES[play.machine]] };
  }

  private endPhrase(): void {
    this.phrase = null;
    this.phraseNotes.release(0, this.transport.now);
  }

  advance(edge: number): void {
    const { phrase } = this;
    const { rate, now } = this.transport;
    while (phrase && phrase.left.length > 0) {
      const [start, length, note, velocity] = phrase.left[0];
      const from = phrase.from + start * rate;
      if (from >= edge) break;
      phrase.left.shift();
      this.phraseNotes.play(phrase.track, note, velocity, from, from + length * rate, 0, phrase.override);
    }
    if (phrase) this.phraseNotes.flush(Math.max(now, Math.floor(edge + 0.5)));
  }

  staged(project: Project): void {
    this.live.staged(project, this.transport.now);
  }

  /** Stop ends latches and phrases; a key still under a finger is the page's to end. */
  stopped(): void {
    this.live.releaseLatched(this.transport.now);
    this.endPhrase();
  }

  releaseAll(): void {
    this.live.releaseAll(this.transport.now);
    this.endPhrase();
  }
}
