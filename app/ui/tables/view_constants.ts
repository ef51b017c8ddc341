// Numbers that several concerns of the view share.

import { MOD_FIELDS, STEP_DEFAULTS, UNNAMED_TRACK_PREFIX } from '../../engine/tables.gen';
import { checkCovers } from './coverage';

/** C4: the note of a live trigger that carries none. */
export const DEFAULT_NOTE = 60;
/** What the keyboard's accent plays until the player sets another: a little below full, to leave headroom. */
export const DEFAULT_VELOCITY = 0.8;

/** Quiet time before the voice graph is drawn anew: each drawing is a whole offline render. */
export const GRAPH_DEBOUNCE_MS = 150;

/** How far a press may travel and still become a long press. */
export const LONG_PRESS_SLOP_PX = 10;

/** Fields of a step that a sparse one takes from the defaults. */
export const STEP_DENSE_KEYS = ['active', 'chance', 'condition', 'portamento', 'legato', 'span'] as const;
checkCovers('_normStep does not cover STEP_DEFAULTS', STEP_DENSE_KEYS, Object.keys(STEP_DEFAULTS));

const duration = MOD_FIELDS.find(({ name }) => name === 'timeSecs');
if (!duration) throw new Error('the modulator fields have no timeSecs row');
/** Range of a Custom envelope's duration in seconds. */
export const MSEG_TIME_MIN = duration.min;
export const MSEG_TIME_MAX = duration.max;
/** A clock-synced Custom envelope lasts one beat of sixteenths when nothing is stored. */
export const MSEG_STEPS_DEFAULT = 4;

if (typeof UNNAMED_TRACK_PREFIX !== 'string') throw new Error('UNNAMED_TRACK_PREFIX missing from tables.gen');

/** Where the tail of an export ends at the latest. */
export const EXPORT_TAIL_MAX_SEC = 3 * 60;
/** Fade over the end of an export whose tail was cut there: not a cut to the ear, nor the sound's own tail. */
export const EXPORT_CUT_FADE_SEC = 2;
/** Only the clock of a MIDI export: its events are counted in ticks. */
export const MIDI_EXPORT_SAMPLE_RATE = 48000;

/** Whether an export's tail ended at the limit and not in silence. */
export function exportTailHitGuard(addTail: boolean, tailFrames: number, sampleRate: number): boolean {
  return addTail && tailFrames >= Math.round(EXPORT_TAIL_MAX_SEC * sampleRate);
}

export function exportCutFadeFrames(addTail: boolean, tailFrames: number, sampleRate: number): number {
  return exportTailHitGuard(addTail, tailFrames, sampleRate) ? Math.round(EXPORT_CUT_FADE_SEC * sampleRate) : 0;
}

const BEAT_SHADES: Readonly<Record<string, string>> = {
  1: ' seq-step-beat',
  2: ' seq-step-halfbeat',
  3: ' seq-step-quarterbeat',
};

/** The shading of cell `s`, ready to follow other classes, from a track's one character per cell. */
export function beatShadeClass(shade: string | null | undefined, s: number): string {
  return BEAT_SHADES[shade?.[s] ?? ''] ?? '';
}
