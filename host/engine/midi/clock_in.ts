/** The clock of another machine: 24 pulses a quarter note, each a little early or late. */
const PULSES = 24;
const SIXTEENTH = PULSES / 4;
/** Pulses further apart than this are another clock, in ms; one that stays away longer has stopped. */
const GAP = 250;
const SLOWEST = 20;
const FASTEST = 999;
/** Pulses that make a line. */
const FEWEST = 3;
/** By so many times its jitter, and so many ms more, a clock leaves its line before another tempo is believed. */
const DOUBT = 3;
const LEAST = 0.5;

export class ClockIn {
  /** 0 before there is a tempo. When pulses stop, the last one holds. */
  bpm = 0;
  /** Since the master's start. */
  pulses = 0;
  /** The newest pulse has shown that the master goes at another tempo. */
  turned = false;
  private readonly times: number[] = [];
  private newest = 0;
  /** Its device has been away, and may not be heard reliably yet. */
  private unheard = false;
  /** By how much of a pulse the newest one came behind its line. */
  private late = 0;
  /** How far a pulse comes beside its line, in ms: the worst lately, since those that come in packets are mostly even. */
  private jitter = 2;

  get locked(): boolean {
    return this.times.length >= FEWEST;
  }

  get onBeat(): boolean {
    return (this.pulses - 1) % PULSES === 0;
  }

  /** Where the master was since its start when the newest pulse came: a little behind it, or ahead, by its line. */
  get sixteenths(): number {
    return (this.pulses - 1 + this.late) / SIXTEENTH;
  }

  /** Where the next pulse will find it. */
  get next(): number {
    return this.pulses / SIXTEENTH;
  }

  get onSixteenth(): boolean {
    return (this.pulses - 1) % SIXTEENTH === 0;
  }

  /** The master starts, and counts anew. */
  begin(): void {
    this.pulses = 0;
    this.unheard = false;
  }

  /** Its device is away, where it goes on. */
  lose(): void {
    this.unheard = true;
    this.times.length = 0;
  }

  /** A pulse at a moment in ms. */
  pulse(at: number): void {
    const { times } = this;
    this.expire(at);
    // Those that nobody has heard are counted by the tempo before.
    const passed = ((at - this.newest) * this.bpm * PULSES) / 60_000;
    this.pulses += this.unheard ? Math.max(1, Math.round(passed)) : 1;
    this.newest = at;
    times.push(at);
    const recent = this.astray();
    this.turned = recent > 0;
    if (this.turned) times.splice(0, times.length - recent - 1);
    else this.measureJitter();
    if (times.length > 2 * PULSES + 1) times.shift();
    if (!this.locked) return;
    this.unheard = false;
    const { end, slope } = lineThrough(times);
    this.late = (at - end) / slope;
    this.bpm = Math.min(FASTEST, Math.max(SLOWEST, 60_000 / (slope * PULSES)));
  }

  private measureJitter(): void {
    const [before, middle, last] = this.times.slice(-3);
    if (last === undefined) return;
    const bend = Math.abs(last - 2 * middle + before);
    this.jitter = Math.max(bend / 2, this.jitter * (1 - 0.5 / PULSES));
  }

  /**
   * The pulses that lie on another line than those before them, 0 for none: they leave it by so much more each time that it
   * is no jitter, nor one that was lost or came late.
   */
  private astray(): number {
    const { times, jitter } = this;
    for (let recent = 2; recent <= SIXTEENTH && times.length - recent >= FEWEST; recent++) {
      const { end, slope } = lineThrough(times.slice(0, -recent));
      let along = 0;
      let weight = 0;
      let all = 0;
      times.slice(-recent).forEach((time, n) => {
        const off = time - end - (n + 1) * slope;
        along += (n + 1) * off;
        weight += (n + 1) ** 2;
        all += off ** 2;
      });
      const drift = along ** 2 / weight;
      if (drift > (DOUBT * jitter + LEAST) ** 2 && all - drift < drift / 20) return recent;
    }
    return 0;
  }

  /** Whether the pulses have stopped by `now`. */
  expire(now: number): boolean {
    const last = this.times[this.times.length - 1];
    if (last === undefined || now - last < GAP) return false;
    this.times.length = 0;
    return true;
  }
}

/** The straight line through all pulses, which their own jitter hardly moves: its last point, and the length of a pulse. */
function lineThrough(times: readonly number[]): { readonly end: number; readonly slope: number } {
  const middle = (times.length - 1) / 2;
  let sum = 0;
  let weight = 0;
  let mean = 0;
  times.forEach((time, n) => {
    sum += (n - middle) * (time - times[0]);
    weight += (n - middle) ** 2;
    mean += (time - times[0]) / times.length;
  });
  const slope = sum / weight;
  return { end: times[0] + mean + middle * slope, slope };
}
