/** What the audio thread sends: its newest report, and once a second how it keeps up. */
import type { Report } from './road';

export interface Load {
  /** Render time in percent of the time there was. */
  readonly percent: number;
  /** The slowest block of that second, in ms. */
  readonly worst: number;
  /** Times the sound broke off because a block came too late, since the stream opened. */
  readonly breaks: number;
}

export interface FromAudio {
  readonly report: Report | null;
  readonly load: Load | null;
}
