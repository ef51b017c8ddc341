// What Settings says about the sound stream, from one statistics frame of the engine.

import { PERF_MODE_IDS, SHARING_IDS } from '../../vocabulary';
import type { EngineStats } from '../engine/audio_native';
import type { xrunSummary } from '../lifecycle/meters';

/**
 * Any field may be missing from a frame, so whatever reads one here must bring its own answer for
 * that case.
 */
type Frame = Partial<EngineStats>;

/**
 * Null and undefined count as 0; a fraction is cut towards zero.
 */
const whole = (value: number | null | undefined): number => Math.trunc(value ?? 0);
/**
 * The rate must not be 0, so callers see to that first. 480 frames at 48000 Hz give 10 ms.
 */
const msOf = (frames: number, rate: number): number => Math.round((frames * 1000) / rate);

/** So many bursts no stream needs. */
const MOST_BURSTS = 64;
/** Longer lists skip most of what lies between. */
const ALL_UP_TO = 12;
/**
 * Must stay in rising order: `bufferMultiples` takes the last step that fits as the largest.
 */
const STEPS = [1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48, 64];
const UNKNOWN_BURST = [1, 2, 3, 4, 6, 8];

/** How many bursts the buffer may hold, of those worth a choice. */
export function bufferMultiples(burst: number, capacity: number): number[] {
  // Without a burst size the capacity cannot be counted in bursts, so a fixed list stands in.
  if (burst <= 0) return UNKNOWN_BURST;
  // At least one burst is offered, even where the capacity holds less than one. An unknown
  // capacity counts as eight bursts.
  const most = capacity > 0 ? Math.min(Math.max(Math.floor(capacity / burst), 1), MOST_BURSTS) : 8;
  if (most <= ALL_UP_TO) return Array.from({ length: most }, (_, i) => i + 1);
  const steps = STEPS.filter((step) => step <= most);
  // The true maximum is kept as the last choice. A burst of 192 and a capacity of 3840 give 20:
  // the steps end at 16, so 20 is added.
  return steps.at(-1) === most ? steps : [...steps, most];
}

export function bufferChoices(frame: Frame | null, lastRate: number): [value: number, text: string][] {
  // With `||`, a rate of 0 also falls through to the last known rate, and then to 48000.
  const rate = frame?.sampleRate || lastRate || 48000;
  const burst = whole(frame?.framesPerBurst);
  const choices = bufferMultiples(burst, whole(frame?.bufferCapacity)).map((times): [number, string] => {
    // Two bursts of 192 at 48000 Hz read "(~8 ms)". With an unknown burst the time is left out.
    const long = burst > 0 ? ` (~${msOf(times * burst, rate)} ms)` : '';
    return [times, `${times}× burst${long}${times === 1 ? ' — lowest' : ''}`];
  });
  // 0 is free to mean adaptive, because the multiples start at 1.
  return [[0, 'Adaptive (auto)'], ...choices];
}

/**
 * A missing or unlisted id shows as "?".
 */
const nameOf = (names: readonly (readonly [id: number, name: string])[], id: number | null | undefined): string =>
  names.find(([known]) => known === id)?.[1] ?? '?';
const PERF_MODES = [
  [PERF_MODE_IDS.none, 'None'],
  [PERF_MODE_IDS.lowLatency, 'LowLatency'],
  [PERF_MODE_IDS.powerSaving, 'PowerSaving'],
] as const;
const SHARINGS = [
  [SHARING_IDS.shared, 'Shared'],
  [SHARING_IDS.exclusive, 'Exclusive'],
] as const;

function channelsText(channels: number): string {
  if (channels === 1) return 'mono';
  return channels === 2 ? 'stereo' : `${channels}ch`;
}

/** The stream in one line. A total that stays "measuring…" is worth a report by itself. */
export function latencyLine(frame: Frame, onWeb: boolean): string {
  const { sampleRate: rate = 0, bufferSize, dacLeadMs } = frame;
  const buffer = whole(bufferSize);
  const unreported = frame.outputTailUnreported ? ' + the device’s own' : '';
  // Missing, zero and negative leads all count as not yet measured.
  const total = dacLeadMs && dacLeadMs > 0 ? `, total ≈${dacLeadMs} ms${unreported}` : ', total measuring…';
  const mode = onWeb ? '' : `${nameOf(PERF_MODES, frame.actualPerf)}/`;
  return (
    `${rate} Hz, burst=${whole(frame.framesPerBurst)}, buf=${buffer} (${rate > 0 ? msOf(buffer, rate) : '?'} ms${total})` +
    `${frame.bgHeadroom ? ' (background headroom)' : ''} — ${mode}${nameOf(SHARINGS, frame.actualSharing)}/` +
    `${channelsText(whole(frame.actualChannels))}, buffer underruns=${whole(frame.xrunCount)}, ` +
    `device=${whole(frame.actualDeviceId)}, stream rebuilds=${whole(frame.streamRestartCount)}`
  );
}

export function underrunLine({ count, seconds, perSec }: ReturnType<typeof xrunSummary>): string {
  return (
    `Buffer underrun monitor: ${count} in last ${Math.round(seconds)}s (${perSec.toFixed(2)}/s) — ` +
    'flat = clock drift, rising = scheduling'
  );
}

/** What a browser makes of the stream that it owns. */
export function browserFacts({ sampleRate: rate = 0, actualSharing, bufferSize }: Frame) {
  const queue = whole(bufferSize);
  // Anything but exclusive reads as "Shared" here, even a missing value, where `latencyLine` shows
  // "?".
  return {
    rate: rate > 0 ? `${Math.round(rate)} Hz` : '…',
    sharing: actualSharing === SHARING_IDS.exclusive ? 'Exclusive' : 'Shared',
    queue: queue > 0 ? `${queue} frames${rate > 0 ? ` (~${msOf(queue, rate)} ms)` : ''}` : '…',
  };
}
