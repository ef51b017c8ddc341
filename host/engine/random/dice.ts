/** Draws that a seed decides: the same seed always rolls the same. */
export class Dice {
  constructor(private state: number) {}

  /** From 0 up to, but never, 1. */
  roll(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), this.state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  chance(share: number): boolean {
    return this.roll() < share;
  }

  between(low: number, high: number): number {
    return low + this.roll() * (high - low);
  }

  /** A whole number, both ends included. */
  whole(low: number, high: number): number {
    return low + Math.floor(this.roll() * (high - low + 1));
  }

  one<T>(list: readonly T[]): T {
    return list[Math.floor(this.roll() * list.length)];
  }

  /** From -1 to 1, mostly near 0. */
  bell(): number {
    return ((this.roll() + this.roll() + this.roll()) * 2) / 3 - 1;
  }

  /** Dice of their own for one matter, so that a draw more or less elsewhere changes nothing there. */
  for(matter: number): Dice {
    return new Dice(Math.imul(this.state ^ matter, 0x9e3779b1));
  }
}
