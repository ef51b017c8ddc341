// What instruments have to be told waits here for its time, and moves with the music when the tempo does. What has left
// cannot be taken back: what belongs before it by then comes behind it, and catches up.

import type { TrackId } from '../../../vocabulary/index';
import type { MidiOut } from './notes';

export type NoteOn = Extract<MidiOut, { readonly kind: 'noteOn' }>;
type NoteOff = Extract<MidiOut, { readonly kind: 'noteOff' }>;

interface Letter {
  readonly event: MidiOut;
  /** The frame to which it belongs. */
  at: number;
  /** Frames by which it comes later than that, and by which it leaves sooner than others. */
  readonly late: number;
  readonly early: number;
}

/** The last that has left of those that leave as early: where it belongs by now, and by how much it has come later. */
interface Last {
  at: number;
  lag: number;
}

interface SentNote {
  readonly event: NoteOn;
  readonly late: number;
}

export class Outbox {
  private letters: Letter[] = [];
  /** Ends on their frames. One that has left would cut a key that a hand plays before it, or make that wait: so these do. */
  private ends: NoteOff[] = [];
  private readonly last = new Map<number, Last>();
  /** Notes that have left without their ends, by handle. */
  private readonly sounding = new Map<number, SentNote>();
  /** Those that would have left, but for their track's mute. It may be heard again before the music is there. */
  private readonly muted = new Map<number, SentNote>();

  constructor(
    /** Frames before its time at which each leaves. */
    private readonly ahead: number,
    /** Asked when it would leave, and again until the music is there. */
    private readonly isHeard: (event: NoteOn) => boolean,
    /** Whether a hand plays along on a track. */
    private readonly isPlayed: (track: TrackId) => boolean,
  ) {}

  put(event: MidiOut, late: number, early = 0): void {
    let at = event.frame;
    if (event.kind === 'noteOff') {
      const isBegin = ({ event: one }: Letter) => one.kind === 'noteOn' && one.handle === event.handle;
      at = Math.max(at, (this.letters.find(isBegin)?.at ?? at - 1) + 1);
    }
    this.letters.push({ event, at, late, early });
  }

  /** What lies behind the moment `now` belongs elsewhere. */
  retime(now: number, move: (frame: number) => number): void {
    for (const letter of this.letters) if (letter.at > now) letter.at = move(letter.at);
    for (const last of this.last.values()) {
      if (last.at <= now) continue;
      const at = move(last.at);
      last.lag += last.at - at;
      last.at = at;
    }
  }

  /** The music has stopped: what belongs behind that frame and has not left never will, but for the ends of what has. */
  recall(frame: number): void {
    this.letters = this.letters.filter(({ event, at }) => at <= frame || event.kind === 'noteOff');
    this.muted.clear();
    this.last.clear();
  }

  /** Adds to `leaving` what is to go by now, each on the frame at which it is due. */
  empty(now: number, leaving: MidiOut[]): void {
    this.unmute(now, leaving);
    let kept = 0;
    for (const letter of this.letters) {
      const { event, at, late, early } = letter;
      const last = this.last.get(late - early);
      // After a leap of the tempo it catches up at twice the pace.
      const lag = last ? Math.max(0, last.lag - Math.max(0, at - last.at) / 2) : 0;
      const due = at + late + lag;
      if (due >= now + this.ahead + early) {
        this.letters[kept++] = letter;
        continue;
      }
      if (event.kind === 'noteOff') this.ends.push({ ...event, frame: due });
      else if (event.kind === 'noteOn' && !this.isHeard(event)) {
        this.muted.set(event.handle, { event: { ...event, frame: due }, late });
      } else this.leave({ ...event, frame: due }, late, leaving);
      if (!last || at > last.at) this.last.set(late - early, { at, lag });
    }
    this.letters.length = kept;
    // What is still muted may be heard again, and wants its end then.
    const waits = ({ track, handle }: NoteOff) => this.muted.has(handle) || this.isPlayed(track);
    this.end((end) => end.frame < now || !waits(end), leaving);
  }

  /** However late a track is sent, it is back where the music is. */
  private unmute(now: number, leaving: MidiOut[]): void {
    for (const { event, late } of this.muted.values()) {
      const isHeard = this.isHeard(event);
      if (!isHeard && event.frame - Math.max(0, late) >= now) continue;
      this.muted.delete(event.handle);
      if (isHeard) this.leave(event, late, leaving);
    }
  }

  private leave(event: MidiOut, late: number, leaving: MidiOut[]): void {
    if (event.kind === 'noteOn') {
      // On a busy page the end of the note before might come behind this one, and tie the two. The same key comes up at the
      // port before it is pressed again.
      const { track, note, frame } = event;
      this.end((end) => end.track === track && end.note !== note && end.frame <= frame, leaving);
      this.sounding.set(event.handle, { event, late });
    }
    leaving.push(event);
  }

  private end(isDue: (end: NoteOff) => boolean, leaving: MidiOut[]): void {
    if (!this.ends.some(isDue)) return;
    for (const end of this.ends) {
      if (!isDue(end)) continue;
      this.sounding.delete(end.handle);
      this.muted.delete(end.handle);
      leaving.push(end);
    }
    this.ends = this.ends.filter((end) => !isDue(end));
  }

  /** Ends what is not to be heard any more. Its own end will find nothing to do. */
  hush(now: number, leaving: MidiOut[]): void {
    for (const { event, late } of this.sounding.values()) {
      if (this.isHeard(event)) continue;
      this.sounding.delete(event.handle);
      leaving.push({ ...event, kind: 'noteOff', frame: Math.max(now + late, event.frame + 1) });
    }
  }
}
