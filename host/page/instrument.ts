/**
 * A MIDI port to send to. What was handed to a port with a time cannot be taken back, so this remembers what is under way
 * and what is still up there: the page can let go of it when nobody else is left to, or when the instrument returns.
 */
import { type Raised, raisedBy } from '../../vocabulary';

type Bytes = readonly number[];

const CLOCK = 0xf8;
const START = 0xfa;
const STOP = 0xfc;
/** Browsers time each message by itself, and two of one moment may change places. */
const HAIR_MS = 0.1;

export class Instrument {
  /** By what it is: when it was last moved, and what brings it to rest unless it is there. */
  private readonly moved = new Map<string, { readonly at: number; readonly raised: Raised }>();
  /** Clocks that are still under way, by their time. */
  private clocks: readonly number[] = [];
  /** Those of a run that is over, which the instrument will count into the one that has begun. */
  private counted = 0;
  /** When it was last started or stopped. */
  private turnedAt = 0;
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
    // An end may be sent in haste, and still comes behind its beginning; a key goes up before it comes down again.
    if (raised) at = Math.max(at, (this.moved.get(raised.what)?.at ?? 0) + (raised.up ? HAIR_MS : 1));
    // Sent with less delay than the last start or stop was, it would come before that: a clock would count for nothing, a
    // stop would stop nothing, and a start would be stopped.
    if (status >= CLOCK && status <= STOP) at = Math.max(at, this.turnedAt);
    if (status === CLOCK && this.counted > 0) {
      this.counted--;
      return;
    }
    try {
      this.port.send(messages.flat(), at > now ? at : undefined);
    } catch {
      // It has left this very moment. What it holds is still owed.
      return;
    }
    this.quietAt = Math.max(this.quietAt, at);
    if (raised) this.moved.set(raised.what, { at, raised });
    if (status === START || status === STOP) this.turnedAt = at;
    if (status === START) this.counted = this.clocks.filter((clock) => clock > at).length;
    if (status === CLOCK) this.clocks = [...this.clocks.filter((clock) => clock > now), at];
  }

  /** Brings everything to rest, what is still to begin included. Answers whether there was anything. */
  letGo(now: number): boolean {
    const owed = [...this.moved.values()].filter(({ raised }) => raised.up);
    for (const { raised } of owed) this.send(raised.rest, now, now, { ...raised, up: false });
    return owed.length > 0;
  }
}
