/** The clock of another machine: 24 pulses a quarter note, each a little early or late. */
const PULSES = 24;
const SIXTEENTH = PULSES / 4;
/** Pulses further apart than this are another clock, in ms; one that stays away longer has stopped. */
const GAP = 250;
const SLOWEST = 20;
const FASTEST = 999;

export class ClockIn {
  /** 0 before there is a tempo. When pulses stop, the last one holds. */
  bpm = 0;
  /** Since the master's start. */
  pulses = 0;
  private readonly times: number[] = [];

  get locked(): boolean {
    return this.times.length > SIXTEENTH;
  }

  get onBeat(): boolean {
    return (this.pulses - 1) % PULSES === 0;
  }

  /** Since the master's start. */
  get sixteenths(): number {
    return (this.pulses - 1) / SIXTEENTH;
  }

  get onSixteenth(): boolean {
    return (this.pulses - 1) % SIXTEENTH === 0;
  }

  /** A pulse at a moment in ms. */
  pulse(at: number): void {
    this.expire(at);
    this.pulses++;
    this.times.push(at);
    if (this.times.length > 2 * PULSES + 1) this.times.shift();
    if (this.locked) this.bpm = Math.min(FASTEST, Math.max(SLOWEST, 60_000 / (this.slope() * PULSES)));
  }

  /** The straight line through all pulses: their own jitter hardly moves it. */
  private slope(): number {
    const { times } = this;
    const middle = (times.length - 1) / 2;
    let sum = 0;
    let weight = 0;
    times.forEach((time, n) => {
      sum += (n - middle) * (time - times[0]);
      weight += (n - middle) ** 2;
    });
    return sum / weight;
  }

  /** Whether the pulses have stopped by `now`. */
  expire(now: number): boolean {
    const last = this.times[this.times.length - 1];
    if (last === undefined || now - last < GAP) return false;
    this.times.length = 0;
    return true;
  }
}
