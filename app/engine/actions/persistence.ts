/** The live project's own file, its recovery, and the road that reports failures. */
import type { CopyKind, Incident, LiveFileNews } from '../../../vocabulary';
import { asSent, json } from '../answers';
import { type Arg, args, bool, int, textOrEmpty, truth } from '../arguments';
import { type Actions, bridgeError, listen, none, once, onceHeard, report } from '../call';

export type { Incident };

export interface SaveOutcome {
  readonly ok: boolean;
  /** Declined, and nothing is wrong with the save on disk. */
  readonly refused?: boolean;
  readonly detail?: string;
}

export interface LiveFile {
  readonly ok: boolean;
  readonly source?: 'current' | 'previous' | 'absent';
  /** Edits replayed past the last save. */
  readonly recovered?: number;
  readonly dropped?: readonly string[];
  readonly error?: 'tooNew' | 'corrupt';
  readonly message?: string;
  readonly detail?: string;
}

export interface ExitRecord {
  readonly reason: number;
  readonly reasonName: string;
  readonly description?: string;
  readonly status?: number;
  readonly timestamp?: number;
  readonly importance?: number;
}

export interface RecoveryPin {
  readonly name: string;
  readonly at: number;
  readonly bytes: number;
  readonly kind: CopyKind;
}

export interface RestoreNotice {
  readonly restored: boolean;
  /** In seconds; null when the backup carries no time. */
  readonly madeAt: number | null;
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

function exitRecord(_: string, answer: unknown): ExitRecord | null {
  if (!answer) return null;
  const record = answer as Omit<ExitRecord, 'reasonName'>;
  return { ...record, reasonName: EXIT_REASONS[record.reason] ?? `reason ${record.reason}` };
}

function changed(action: string, answer: unknown): boolean {
  const state = json<{ changed?: unknown } | null>(action, answer);
  if (typeof state?.changed !== 'boolean') throw bridgeError(action, answer);
  return state.changed;
}

const textAnswer = (_: string, answer: unknown): string => (answer ? String(answer) : '');
const input: Arg<object | null | undefined> = (_, v) => JSON.stringify(v ?? {});
const shareMode: Arg<'share' | 'email' | undefined> = (_, v) => String(v ?? 'share');

export const persistenceActions = {
  persistSave: onceHeard(json<SaveOutcome>, args(bool('verify'))),
  setLiveFileListener: listen(asSent<LiveFileNews>),
  persistVerify: onceHeard(json<LiveFile>, none),
  persistLoad: onceHeard(json<LiveFile>, none),
  unsavedChanges: once(changed, none),
  consumeSaveFailure: onceHeard(textAnswer, none),
  projectSaveCommitted: once(json<{ readonly ok: boolean }>, none),
  recoveryPins: once((_, answer): RecoveryPin[] => (Array.isArray(answer) ? answer : []), none),
  recoveryDismiss: once(asSent<number>, none),
  takeRestoreNotice: once(json<RestoreNotice>, none),

  lastExitReason: report(null, exitRecord, none),
  crashReportView: (call, action) => (message?: string, location?: string, stack?: string) =>
    call(action, [message || '', location || '', stack || ''].map(String), undefined, () => {}),
  pendingIncident: report(null, (action, answer) => (answer ? json<Incident>(action, answer) : null), none),
  incidentDismiss: report<[at: number], boolean>(false, () => true, args(int('at'))),
  deviceInfo: report<[], Readonly<Record<string, unknown>>>(
    {},
    (_, answer) => (answer ?? {}) as Readonly<Record<string, unknown>>,
    none,
  ),
  buildReport: report('', textAnswer, args(input)),
  /** Null when the user has left the share sheet. */
  shareReport: report<[mode?: 'share' | 'email', text?: string | null, includeProject?: unknown], boolean | null>(
    false,
    (_, answer) => (answer === null ? null : answer === true),
    args(shareMode, textOrEmpty, truth),
  ),
} satisfies Actions;
