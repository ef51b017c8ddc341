// Clicks on the meter's beats while recording, and the bar of them that leads a take in. They are mixed in behind everything
// else, and are in no render.

import { exp2, sin, TAU } from '../maths';

const SECONDS = 0.03;

export class Metronome {
  enabled = false;
  leading = false;
  level = 0.5;
  accent = true;
  /** Concert pitch in Hz. */
  tuning = 440;
  private frame = Number.POSITIVE_INFINITY;
  private pitch = 0;

  constructor(private readonly rate: number) {}

  click(frame: number, first: boolean): void {
    this.frame = frame;
    this.pitch = this.tuning * (first && this.accent ? 4 : 2);
  }

  silence(): void {
    this.frame = Number.POSITIVE_INFINITY;
  }

  /** Whether no click sounds before a frame. */
  isSilent(until: number): boolean {
    return this.frame >= until;
  }

  /** Adds the click to a block that begins on `at`. */
  render(left: Float32Array, right: Float32Array, at: number, frames: number): void {
    if (this.isSilent(at + frames)) return;
    const length = SECONDS * this.rate;
    for (let i = Math.max(0, this.frame - at); i < frames; i++) {
      const age = at + i - this.frame;
      if (age >= length) {
        this.silence();
        return;
      }
      // Down by 60 dB at its end, and to nothing there.
      const fade = exp2((-10 * age) / length) - exp2(-10);
      const value = this.level * fade * sin((TAU * this.pitch * age) / this.rate);
      left[i] += value;
      right[i] += value;
    }
  }
}
