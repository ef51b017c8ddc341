/**
 * When a frame of the stream is heard, by the page's own clock. A browser tells where its stream is with a jitter of
 * some milliseconds, which no instrument shall play: the clock follows the middle of many readings, and slowly.
 */
const READINGS = 41;
/** The most it moves at a reading, in ms, and the distance from which it is another stream, or one that slept. */
const SLEW = 0.02;
const LOST = 15;

export class FrameClock {
  /** Page time of the stream's beginning, in ms. */
  private origin = Number.NaN;
  private readonly readings: number[] = [];

  /** At `page` ms the stream was `seconds` old. */
  read(seconds: number, page: number): void {
    const { readings } = this;
    readings.push(page - seconds * 1000);
    if (readings.length > READINGS) readings.shift();
    const middle = [...readings].sort((a, b) => a - b)[readings.length >> 1];
    const way = middle - this.origin;
    if (Math.abs(way) < LOST && readings.length === READINGS) this.origin += Math.min(SLEW, Math.max(-SLEW, way));
    else this.origin = middle;
    // What was read of the stream before would hold the middle back.
    if (Math.abs(readings[readings.length - 1] - middle) > LOST) readings.splice(0, readings.length - 1);
  }

  /** In ms of the page's time; no number before the first reading. */
  at(seconds: number): number {
    return this.origin + seconds * 1000;
  }
}
