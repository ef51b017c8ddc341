/**
 * When a frame of the stream is heard, by the page's own clock. A browser tells where its stream is with a jitter of
 * some milliseconds, which no instrument shall play: the clock follows the mean of many readings.
 */
const READINGS = 300;
/** What one reading may pull by, in ms: a single one may be far off. */
const PULL = 3;
/** So far off, so many times in a row, and it is another stream, or one that slept. */
const LOST = 15;
const TIMES = 3;

export class FrameClock {
  /** Page time of the stream's beginning, in ms. */
  private origin = Number.NaN;
  private readings = 0;
  private strays = 0;

  /** At `page` ms the stream was `seconds` old. */
  read(seconds: number, page: number): void {
    const found = page - seconds * 1000;
    const way = found - this.origin;
    this.strays = Math.abs(way) < LOST ? 0 : this.strays + 1;
    if (Number.isNaN(way) || this.strays === TIMES) {
      this.origin = found;
      this.readings = 1;
      this.strays = 0;
    } else if (this.strays === 0) {
      this.readings = Math.min(READINGS, this.readings + 1);
      this.origin += Math.min(PULL, Math.max(-PULL, way)) / this.readings;
    }
  }

  /** What is heard at a moment of the page's time. */
  secondsAt(page: number): number {
    return (page - this.origin) / 1000;
  }

  /** In ms of the page's time; no number before the first reading. */
  at(seconds: number): number {
    return this.origin + seconds * 1000;
  }
}
