/** An envelope that follows a drawn curve once, or parks or cycles in it while its note is held. */
import type { Curve } from './curve';
import { FIELD, SUSTAIN } from './program';

const scratch = new Float64Array(3);

export class DrawnEnvelope {
  level = 0;
  /** Share of the curve's whole time that passes in a frame. */
  pace = 0;
  /** How far it moves what it drives. */
  reach = 1;
  /** Share of the curve's time that has passed. */
  private at = 0;
  /** Way walked inside the sustained region. */
  private walked = 0;
  private open = false;
  private running = false;
  /** After a loop is let go: how far the level heard lay from the region's end, which fades out over the rest. */
  private gap = 0;
  private gapFrom = 1;

  start(): void {
    this.at = 0;
    this.walked = 0;
    this.gap = 0;
    this.open = true;
    this.running = true;
  }

  /** Goes on as another one would. */
  follow(other: DrawnEnvelope): void {
    this.level = other.level;
    this.at = other.at;
    this.walked = other.walked;
    this.open = other.open;
    this.running = other.running;
    this.gap = other.gap;
    this.gapFrom = other.gapFrom;
  }

  /** The sustained region lies among the fields of the modulator that begin at `at`. */
  letGo(curve: Curve, mode: number, fields: Float64Array, at: number): void {
    if (!this.open) return;
    this.open = false;
    const start = fields[at + FIELD.sustainStart];
    if ((mode !== SUSTAIN.loop && mode !== SUSTAIN.pingpong) || this.at < start) return;
    const end = start + fields[at + FIELD.sustainLength] * (1 - start);
    this.at = end;
    this.gapFrom = end;
    const { level } = this;
    scratch[0] = end;
    this.read(curve);
    this.gap = level - this.level;
  }

  /** Takes the level at the share of the whole time that stands in `scratch`: the drawing from 0 to the last point fills it. */
  private read(curve: Curve): void {
    scratch[0] *= curve.length;
    curve.readAt(scratch, 0);
    this.level = scratch[0];
  }

  /** Whether a straight line can stand in for it over the next frames. */
  isStraight(curve: Curve, mode: number, fields: Float64Array, at: number, frames: number): boolean {
    if (!this.running || this.at === 1) return true;
    scratch[0] = this.at * curve.length;
    scratch[1] = (this.at + frames * this.pace) * curve.length;
    scratch[2] = this.reach;
    if (this.open && mode !== SUSTAIN.none) {
      const start = fields[at + FIELD.sustainStart];
      if (this.at === start) return mode === SUSTAIN.single;
      if (scratch[1] >= start * curve.length) return false;
    }
    return curve.isStraight(scratch, 0);
  }

  advance(curve: Curve, mode: number, fields: Float64Array, at: number, frames: number): void {
    if (!this.running) return;
    const step = frames * this.pace;
    const start = fields[at + FIELD.sustainStart];
    if (!this.open || mode === SUSTAIN.none) {
      this.at = Math.min(1, this.at + step);
      const rest = this.gapFrom < 1 ? (1 - this.at) / (1 - this.gapFrom) : 0;
      scratch[0] = this.at;
      this.read(curve);
      this.level += this.gap * rest;
    } else if (this.at + step < start) {
      this.at += step;
      scratch[0] = this.at;
      this.read(curve);
    } else {
      this.walked += this.at < start ? this.at + step - start : step;
      this.at = start;
      scratch[0] = fields[at + FIELD.sustainLength] * (1 - start);
      this.walkRegion(mode);
      scratch[0] += start;
      this.read(curve);
    }
  }

  /** In place: the length of the sustained region becomes the place in it. */
  private walkRegion(mode: number): void {
    const region = scratch[0];
    if (mode === SUSTAIN.single || region < 1e-6) {
      scratch[0] = 0;
      return;
    }
    const round = mode === SUSTAIN.loop ? region : 2 * region;
    this.walked -= round * Math.floor(this.walked / round);
    scratch[0] = this.walked <= region ? this.walked : 2 * region - this.walked;
  }
}
