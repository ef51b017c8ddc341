/** The live project's own file, its recovery, and the road that reports failures. */
import type { Incident, Json, LiveFile, RecoveryPin, RestoreNotice, SaveOutcome } from '../../../vocabulary';
import { asSent, json } from '../answers';
import { type Arg, args, bool, int, textOrEmpty, truth } from '../arguments';
import { type Actions, bridgeError, none, once, onceHeard, report } from '../call';

export interface ExitRecord {
  readonly reason: number;
  /**
   * Not part of the answer: exitRecord adds it from the code.
   */
  readonly reasonName: string;
  readonly description?: string;
  readonly status?: number;
  readonly timestamp?: number;
  readonly importance?: number;
}

/** The platform's codes for why a process ended; a code is its place here. */
const EXIT_REASONS = [
  'unknown',
  'exit self',
  'signaled',
  'low memory',
  'crash',
  'crash native',
  'ANR',
  'initialization failure',
  'permission change',
  'excessive resource use',
  'user request',
  'user stopped',
  'dependency died',
  'other',
  'freezer',
  'package state change',
  'package updated',
];

/**
 * An absent record gives null. Otherwise the record is copied with its name added: { reason: 4 }
 * gains 'crash', and a code beyond the list, such as 42, becomes 'reason 42', so a newer platform
 * code still reads as something.
 */
function exitRecord(_: string, answer: unknown): ExitRecord | null {
  if (!answer) return null;
  const record = answer as Omit<ExitRecord, 'reasonName'>;
  return { ...record, reasonName: EXIT_REASONS[record.reason] ?? `reason ${record.reason}` };
}

/**
 * Only a real boolean counts. The optional chaining lets the JSON text 'null' reach the throw
 * below instead of failing on a property read, so a missing flag can't pass for "nothing changed".
 */
function changed(action: string, answer: Json<{ readonly changed: boolean }>): boolean {
  const state: { readonly changed?: unknown } | null = json(action, answer);
  if (typeof state?.changed !== 'boolean') throw bridgeError(action, answer);
  return state.changed;
}

/**
 * Falsy answers, null and undefined among them, become empty text.
 */
const textAnswer = (_: string, answer: unknown): string => (answer ? String(answer) : '');
/**
 * An absent input is sent as '{}', so the engine gets the text of an object in that case too.
 */
const input: Arg<object | null | undefined, string> = (_, v) => JSON.stringify(v ?? {});
const shareMode: Arg<'share' | 'email' | undefined, string> = (_, v) => String(v ?? 'share');

/**
 * The first argument of report is what the caller gets when the call fails: a failed deviceInfo
 * resolves to {}, a failed shareReport to false. Keep these fallbacks harmless, because this road
 * is used while something else is already going wrong. recoveryPins likewise turns an answer that
 * is no list into an empty one.
 */
export const persistenceActions = {
  persistSave: onceHeard(json<SaveOutcome>, args(bool('verify'))),
  persistVerify: onceHeard(json<LiveFile>, none),
  persistLoad: onceHeard(json<LiveFile>, none),
  unsavedChanges: once(changed, none),
  consumeSaveFailure: onceHeard(textAnswer, none),
  projectSaveCommitted: once(json<{ readonly ok: boolean }>, none),
  recoveryPins: once((_, answer): RecoveryPin[] => (Array.isArray(answer) ? answer : []), none),
  recoveryDismiss: once(asSent<number>, none),
  takeRestoreNotice: once(json<RestoreNotice>, none),

  lastExitReason: report(null, exitRecord, none),
  // Goes to call directly with an error handler that does nothing, so a failure to show the report
  // raises no further fault. Falsy arguments are sent as empty text.
  crashReportView: (call, action) => (message?: string, location?: string, stack?: string) =>
    call(action, [String(message || ''), String(location || ''), String(stack || '')], undefined, () => {}),
  pendingIncident: report(null, (action, answer) => (answer ? json<Incident>(action, answer) : null), none),
  incidentDismiss: report(false, () => true, args(int('at'))),
  deviceInfo: report({}, (_, answer): Readonly<Record<string, unknown>> => ({ ...(answer as object) }), none),
  buildReport: report('', textAnswer, args(input)),
  /** Null when the user has left the share sheet. */
  shareReport: report(
    false,
    (_, answer): boolean | null => (answer === null ? null : answer === true),
    args(shareMode, textOrEmpty, truth),
  ),
} satisfies Actions;
