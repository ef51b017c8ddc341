// What the notices in the navigation bar say.

import { PAD_EFFECT_TYPES, type TrackId } from '../../vocabulary';
import type { EngineStats } from '../engine/audio_native';
import type { MemoryView } from '../store/views';
import { FX_TYPE_LABELS } from '../ui/tables/effects';

/** Notes on which an effect did nothing since the engine started, and the facts of the latest one. */
export interface DryStarts {
  readonly insert: number;
  readonly post: number;
  readonly pad: TrackId | null;
  /** 0 none yet, 1 the Shaper's effects, 2 the Post effects. */
  readonly pool: number;
  /** A place in the list of effects. */
  readonly type: number;
  /** Effect slots that the track held. */
  readonly cap: number;
  /** Low memory had taken voices away. */
  readonly trimmed: boolean;
}

/** Null for a frame without these counters. */
export function dryStartsOf(frame: Partial<EngineStats>): DryStarts | null {
  if (typeof frame.insertDryStarts !== 'number') return null;
  return {
    insert: frame.insertDryStarts,
    post: frame.postDryStarts ?? 0,
    pad: typeof frame.lastDryPad === 'string' ? frame.lastDryPad : null,
    pool: frame.lastDryPool ?? 0,
    type: frame.lastDryType ?? 0,
    cap: frame.lastDryCap ?? 0,
    trimmed: Boolean(frame.lastDryTrimmed),
  };
}

export function dryStartNotice(total: number, track: string | null): string {
  return `Effect ran dry${track ? ` on ${track}` : ''} (${total})`;
}

/** Empty while no dry start has been named. */
export function dryStartDetail(dry: DryStarts | null): string {
  if (!dry || dry.pool === 0) return '';
  const pool = dry.pool === 2 ? 'Post effect' : 'Shaper';
  const name = PAD_EFFECT_TYPES[dry.type];
  const effect = name ? FX_TYPE_LABELS[name] : `type ${dry.type}`;
  const slots =
    dry.cap === 0
      ? 'the track had been given no effect slots'
      : `the track held ${dry.cap} effect slot${dry.cap === 1 ? '' : 's'}, all in use`;
  return `Latest: ${pool}, ${effect}; ${slots}${dry.trimmed ? '; low memory had reduced polyphony' : ''}.`;
}

export function dryStartMessage(notice: string, dry: DryStarts): string {
  return [
    notice,
    'An effect did nothing on some notes of that track. ' +
      `Since the app started: Shaper ${dry.insert}, Post effect ${dry.post}.`,
    dryStartDetail(dry),
    'This is a bug in the app, not in your settings. Note the track and what you were doing, then send a report ' +
      '(☰ → Settings → Support → Report a problem…).',
    'The marker comes back if it happens again.',
  ]
    .filter(Boolean)
    .join('\n\n');
}

type Ceilings = MemoryView['ceilings'];
/** More tracks than this are counted instead of named. */
const NAMED_TRACKS = 3;

export function lowMemoryDetail(ceilings: Ceilings, nameOf: (track: TrackId) => string): string {
  if (ceilings.length > NAMED_TRACKS) return `reduced on ${ceilings.length} tracks`;
  return ceilings
    .map(({ pad, ceiling, budget }) => `${nameOf(pad)} ${Math.trunc(ceiling)}/${Math.trunc(budget)}`)
    .join(', ');
}

export function lowMemoryMessage(detail: string): string {
  const reduced = detail ? `polyphony ceiling: ${detail}` : 'no tracks are reduced right now';
  return (
    'Android reported that the device is short of memory, so the app temporarily lowered how many notes each track ' +
    `can play at once (${reduced}).\n\n` +
    'Your project is untouched — the Voices and Unison settings you chose are still what is saved, and the full ' +
    'polyphony comes back on its own once the pressure passes. Closing other apps frees it sooner.'
  );
}
