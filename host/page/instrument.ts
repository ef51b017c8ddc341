/**
 * A MIDI port to send to. What was handed to a port with a time cannot be taken back, so this remembers what is under way
 * and what is still up there: the page can let go of it when nobody else is left to, or when the instrument returns.
 */
import { type Raised, raisedBy } from '../../vocabulary';

type Bytes = readonly number[];

/** A note that has a key down, or will. */
interface Press {
  readonly raised: Raised;
  readonly at: number;
  /** When it lets go by itself; endless until that is known. */
  end: number;
}

const CLOCK = 0xf8;
const START = 0xfa;
const STOP = 0xfc;
/** Browsers time each message by itself, and two of one moment may change places. */
const HAIR_MS = 0.1;
/** The shortest note. */
const LEAST_MS = 1;

export class Instrument {
  /** By what it is: when it was last moved, and what brings it to rest unless it is there. */
  private readonly moved = new Map<string, { readonly at: number; readonly raised: Raised }>();
  /** The notes of each key in the order in which they are heard: each lasts until its end, or until the next begins. */
  private readonly keys = new Map<string, readonly Press[]>();
  /** Clocks that are still under way, by their time. */
  private clocks: readonly number[] = [];
  /** Those of a run that is over, which the instrument will count into the one that has begun. */
  private counted = 0;
  /** When it was last started or stopped. */
  private turnedAt = 0;
  /** When each channel is last given a kit's programs and knobs. */
  private readonly patchedAt = new Map<number, number>();
  /** All that was handed over has left by then. */
  quietAt = -1;

  constructor(private readonly port: Pick<MIDIOutput, 'send'>) {}

  /**
   * Messages that belong together leave as one: nothing falls between them. Times in ms of the page's clock; what is due
   * already goes at once.
   */
  send(messages: readonly Bytes[], due: number, now: number, raised = raisedBy(messages[0])): void {
    const [[status]] = messages;
    let at = Math.max(due, now);
    if (raised?.note !== undefined) {
      if (raised.up) this.press(messages, at, now, raised);
      else this.lift(at, now, raised);
      return;
    }
    // An end may be sent in haste, and still comes behind its beginning.
    if (raised) at = Math.max(at, (this.moved.get(raised.what)?.at ?? 0) + (raised.up ? HAIR_MS : LEAST_MS));
    // Sent with less delay than the last start or stop was, it would come before that: a clock would count for nothing, a
    // stop would stop nothing, and a start would be stopped.
    if (status >= CLOCK && status <= STOP) at = Math.max(at, this.turnedAt);
    if (status === CLOCK && this.counted > 0) {
      this.counted--;
      return;
    }
    // A kit's programs and knobs ahead of its notes. Those of one that will not play after all may still be under way, and
    // would have the last word.
    const channel = !raised && due > 0 && status < CLOCK ? status & 0x0f : null;
    const before = channel === null ? 0 : (this.patchedAt.get(channel) ?? 0);
    if (before > now) at = Math.max(at, before + HAIR_MS);
    if (!this.handOver(messages, at, now)) return;
    if (channel !== null) this.patchedAt.set(channel, at);
    if (raised) this.moved.set(raised.what, { at, raised });
    if (status === START || status === STOP) this.turnedAt = at;
    if (status === START) this.counted = this.clocks.filter((clock) => clock > at).length;
    if (status === CLOCK) this.clocks = [...this.clocks.filter((clock) => clock > now), at];
  }

  /** False when it has left this very moment. What it holds is still owed. */
  private handOver(messages: readonly Bytes[], at: number, now: number): boolean {
    try {
      this.port.send(messages.flat(), at > now ? at : undefined);
    } catch {
      return false;
    }
    this.quietAt = Math.max(this.quietAt, at);
    return true;
  }

  /** The notes of a key that are not over, each with the time at which the next one takes it. */
  private pressesOf(what: string, now: number): readonly (readonly [press: Press, until: number])[] {
    const presses = this.keys.get(what) ?? [];
    const lasting = presses.map((press, n) => [press, presses[n + 1]?.at ?? Number.POSITIVE_INFINITY] as const);
    return lasting.filter(([{ end }, until]) => Math.min(end, until) >= now);
  }

  /**
   * A hand may want a key for which steps are under way already, and does not wait for them: the key comes up just before
   * each of its notes, whoever has it down by then.
   */
  private press(messages: readonly Bytes[], due: number, now: number, raised: Raised): void {
    const others = this.pressesOf(raised.what, now);
    let at = due;
    let place = 0;
    for (const [{ at: start, end }, until] of others) {
      if (start > at + LEAST_MS) break;
      place++;
      at = Math.max(at, start + LEAST_MS);
      // An end that is under way would cut this note short. Behind it, more of it may be heard.
      if (end > at - HAIR_MS && until - end > end - at) at = end + HAIR_MS;
    }
    const before = others[place - 1]?.[0];
    const next = others[place]?.[0];
    if (before && before.end > at) {
      this.handOver(raised.rest, at, now);
      at += HAIR_MS;
    }
    if (!this.handOver(messages, at, now)) return;
    if (next) this.handOver(raised.rest, next.at - HAIR_MS, now);
    const presses = others.map(([press]) => press);
    presses.splice(place, 0, { raised, at, end: Number.POSITIVE_INFINITY });
    this.keys.set(raised.what, presses);
  }

  private lift(due: number, now: number, { what, note, rest }: Raised): void {
    // A new audio thread counts its notes anew.
    const isMine = ({ raised, end }: Press) => raised.note === note && end === Number.POSITIVE_INFINITY;
    const mine = this.pressesOf(what, now).findLast(([press]) => isMine(press));
    if (!mine) return;
    const [press, until] = mine;
    const end = Math.max(due, press.at + LEAST_MS);
    // Another note may have taken the key, or will just then.
    if (end >= until - HAIR_MS || this.handOver(rest, end, now)) press.end = end;
  }

  /** Brings everything to rest, what is still to begin included. Answers whether there was anything. */
  letGo(now: number): boolean {
    const pressed = [...this.keys.values()].flatMap((presses) => presses.slice(-1));
    const owed = [
      ...[...this.moved.values()].filter(({ raised }) => raised.up),
      ...pressed.filter(({ end }) => end === Number.POSITIVE_INFINITY),
    ];
    for (const { raised } of owed) this.send(raised.rest, now, now, { ...raised, up: false });
    return owed.length > 0;
  }
}
