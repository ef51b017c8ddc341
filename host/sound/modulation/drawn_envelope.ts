/** An envelope that follows a drawn curve once, or parks or cycles in it while its note is held. */
import { type CurvePoint, curveValueAt } from '../../../vocabulary/index';
import { SUSTAIN } from './program';

export class DrawnEnvelope {
  level = 0;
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

  letGo(points: readonly CurvePoint[], mode: number, start: number, length: number): void {
    if (!this.open) return;
    this.open = false;
    if ((mode !== SUSTAIN.loop && mode !== SUSTAIN.pingpong) || this.at < start) return;
    const end = start + length * (1 - start);
    this.at = end;
    this.gapFrom = end;
    this.gap = this.level - valueAt(points, end);
  }

  /** Goes on by a share of the curve's whole time and answers the level. */
  advance(share: number, points: readonly CurvePoint[], mode: number, start: number, length: number): number {
    if (!this.running) return this.level;
    const parks = this.open && mode !== SUSTAIN.none;
    const region = length * (1 - start);
    if (!parks) {
      this.at = Math.min(1, this.at + share);
      const rest = this.gapFrom < 1 ? (1 - this.at) / (1 - this.gapFrom) : 0;
      this.level = valueAt(points, this.at) + this.gap * rest;
    } else if (this.at + share < start) {
      this.at += share;
      this.level = valueAt(points, this.at);
    } else {
      this.walked += this.at < start ? this.at + share - start : share;
      this.at = start;
      this.level = valueAt(points, start + this.placeInRegion(mode, region));
    }
    return this.level;
  }

  private placeInRegion(mode: number, region: number): number {
    if (mode === SUSTAIN.single || region < 1e-6) return 0;
    if (mode === SUSTAIN.loop) {
      this.walked -= region * Math.floor(this.walked / region);
      return this.walked;
    }
    this.walked -= 2 * region * Math.floor(this.walked / (2 * region));
    return this.walked <= region ? this.walked : 2 * region - this.walked;
  }
}

/** The drawing from 0 to the last point fills the whole time. */
function valueAt(points: readonly CurvePoint[], share: number): number {
  return curveValueAt(points, share * points[points.length - 1].t) ?? 0;
}
