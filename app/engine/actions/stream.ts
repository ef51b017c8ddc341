/** The audio stream: its settings, its life, its statistics and where it plays. */
import {
  type AudioOutputs,
  type DeviceChangeEvent,
  type IdOf,
  idFromWire,
  ownValue,
  PERF_MODE_IDS,
  SHARING_IDS,
  STATS_FIELDS,
  STATS_KINDS,
  type StatsFrame,
} from '../../../vocabulary';
import { intAnswer, json } from '../answers';
import { args, flag, int, intArg, text } from '../arguments';
import {
  type Actions,
  ask,
  fire,
  type Heard,
  listen,
  malformed,
  misuse,
  needsCallback,
  none,
  shown,
  toEach,
} from '../call';

/** What the facade remembers between calls. */
export interface StreamState {
  /** The rate last reported, in Hz. */
  sampleRate: number;
  /** Whether the last start or restart opened a stream. */
  initialised: boolean;
}

/**
 * Every field may be left out; configure fills the gaps.
 */
export interface StreamSettings {
  perfMode?: keyof typeof PERF_MODE_IDS | number;
  sharing?: keyof typeof SHARING_IDS | number;
  /** Buffer capacity in bursts, 0 = adaptive. */
  bufMult?: number | null;
  /** The rate to force in Hz, 0 = the stream's own choice. */
  srHint?: number | null;
}

/**
 * One value that is no whole number, or a frame of the wrong length, refuses the whole frame,
 * since a shift by one place would put every later number under the wrong field.
 */
function decodeStats(action: string, frame: unknown): StatsFrame {
  if (!Array.isArray(frame) || frame.length !== STATS_FIELDS.length || !frame.every(Number.isInteger)) {
    throw malformed(action, frame);
  }
  // Fields and kinds are matched by position. A field with a kind holds an id in wire form: 7 for
  // a pad becomes 'pad7' and 0 becomes null. The others stay numbers.
  const fields = STATS_FIELDS.map((field, i): [string, number | IdOf<'pad'> | null] => {
    const kind = STATS_KINDS[i];
    return [field, kind ? (idFromWire(kind, frame[i]) as IdOf<'pad'> | null) : frame[i]];
  });
  return Object.fromEntries(fields) as unknown as StatsFrame;
}

/** Only an absent mode takes the default; a name no table holds is no mode. */
function modeArg(action: string, field: string, v: unknown, table: Readonly<Record<string, number>>): number {
  // A number skips the table and is sent once intArg accepts it.
  if (typeof v === 'number') return intArg(action, field, v);
  const id = typeof v === 'string' ? ownValue(table, v) : undefined;
  if (id === undefined) throw misuse(action, `${field} ${shown(v)} is no known mode`);
  return id;
}

/**
 * All the actions share the one stream object given here and write to it as answers and events
 * arrive, so its owner sees the current rate without asking the engine.
 */
export function streamActions(stream: StreamState) {
  // Takes over a rate only if it is above 0. A 0 means there is no new rate, and the last good one
  // stays.
  const follow = (rate: number) => {
    if (rate > 0) stream.sampleRate = rate;
    return rate;
  };
  return {
    init: (call, action) => (callback?: (opened: boolean, rate: number) => void) =>
      ask(intAnswer, none)(call, action)((rate) => {
        // A rate of 0 or less means that no stream opened. The rate then falls back to 48000, so
        // there is a usable number even before a first success.
        stream.initialised = rate > 0;
        stream.sampleRate = rate > 0 ? rate : 48000;
        // Called after both fields are set, so a callback that reads the state finds the new
        // values.
        callback?.(stream.initialised, stream.sampleRate);
      }),
    configure: ask(
      () => true,
      (action, settings?: StreamSettings | null) => {
        // These defaults replace undefined only. A null mode reaches modeArg and is a misuse,
        // whereas a null bufMult or srHint takes its default further down.
        const { perfMode = 'lowLatency', sharing = 'shared', bufMult, srHint } = settings ?? {};
        return [
          modeArg(action, 'perfMode', perfMode, PERF_MODE_IDS),
          modeArg(action, 'sharing', sharing, SHARING_IDS),
          intArg(action, 'bufMult', bufMult ?? 2),
          intArg(action, 'srHint', srHint ?? 0),
        ];
      },
    ),
    shutdown: fire(none),
    restart: ask((action, answer) => {
      // Unlike init, a failed restart keeps the former rate: after 44100, an answer of 0 leaves
      // 44100 with initialised false.
      const rate = follow(intAnswer(action, answer));
      stream.initialised = rate > 0;
      return rate;
    }, none),
    reopenStream: ask((action, answer) => follow(intAnswer(action, answer)), none),
    getStats: ask(decodeStats, none),
    setStatsListener: listen(decodeStats),
    // Wraps the caller's callback so that the stream state is brought up to date first.
    setDeviceChangeListener: (call, action) => (callback: Heard<DeviceChangeEvent>) => {
      // Has to look at the caller's own callback here, because listen is handed the wrapper, which
      // is always a function.
      needsCallback(action, callback);
      const heard = (events: readonly DeviceChangeEvent[]) =>
        toEach(events, (event) => {
          // Before the callback, so that a listener reading the rate sees this event's value. An
          // event with rate 0 changes nothing.
          follow(event.sampleRate);
          callback(event);
        });
      listen(json<DeviceChangeEvent[]>)(call, action)(heard);
    },
    setStreamPaused: fire(args(flag('paused'))),
    setPersistPaused: fire(args(flag('paused'))),
    requestStreamPause: fire(none),
    setAudioOutputKey: fire(args(text('key'))),
    audioOutputs: ask(json<AudioOutputs>, none),
    currentSample: ask(intAnswer, none),
    setLfoQuality: fire(args(int('quality'))),
  } satisfies Actions;
}
