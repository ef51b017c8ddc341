// How a failure and the end of an earlier run are put into texts. Whatever is handed in here may itself be broken, and a
// report must not fail into another one.

import type { CopyKind, LostSample, RecoveryPin } from '../../vocabulary';
import type { ExitRecord } from '../engine/audio_engine_plugin';

/** What a crash record holds. */
export type Crash = readonly [message: string, location: string, stack: string];

function textOf(value: unknown): string {
  try {
    return value === undefined || value === null ? '' : String(value);
  } catch {
    return '';
  }
}

function field(thing: unknown, name: 'message' | 'stack'): string {
  try {
    return textOf((thing as Record<string, unknown> | null | undefined)?.[name]);
  } catch {
    return '';
  }
}

export function crashOfError(event: Partial<ErrorEvent>): Crash {
  const { error, filename } = event;
  const message = field(error, 'message') || textOf(error) || textOf(event.message) || 'unknown error';
  const location = filename ? `${filename}:${event.lineno ?? 0}:${event.colno ?? 0}` : '';
  return [message, location, field(error, 'stack')];
}

export function crashOfRejection(reason: unknown): Crash {
  return [field(reason, 'message') || textOf(reason) || 'unhandled rejection', '', field(reason, 'stack')];
}

/** The app ended itself, or the user closed it. */
const ORDERLY_EXITS: readonly number[] = [1, 10, 11];

export function exitLine({ reason, reasonName, timestamp, description }: ExitRecord): {
  readonly line: string;
  readonly orderly: boolean;
} {
  const at = new Date(Number(timestamp));
  // A date out of range has no text.
  const when = Number.isNaN(at.getTime()) ? 'at an unknown time' : at.toISOString();
  const more = description ? ` — ${description}` : '';
  return {
    line: `[exit] previous run ended: ${reasonName} (${when})${more}`,
    orderly: ORDERLY_EXITS.includes(reason),
  };
}

const paragraphs = (...texts: readonly string[]): string => texts.join('\n\n');
const bullets = (lines: readonly string[]): string => lines.map((line) => `• ${line}`).join('\n');

const DROPPED_SHOWN = 8;

/** What the engine had to leave out of a document to open it. */
export function droppedText(dropped: readonly string[]): string {
  const more = dropped.length > DROPPED_SHOWN ? ['…'] : [];
  return paragraphs(
    'This file carried things this version of Pelmatra cannot keep — settings it no longer has, or two modulators of ' +
      'the same kind on one target. It opened without them:',
    bullets([...dropped.slice(0, DROPPED_SHOWN), ...more]),
    'Everything else is intact. Saving will write it without them.',
  );
}

/** Samples that a file could not take along, or did not bring. */
export function lostText(what: 'save' | 'load', lost: readonly LostSample[]): string {
  const list = bullets(lost.map(({ name, message }) => `${name || 'A sample'} — ${message}`));
  return what === 'save'
    ? paragraphs(
        'The file was saved without the audio of:',
        list,
        'Wherever it is opened without them, the oscillators that play them are silent.',
      )
    : paragraphs(
        'These samples could not be brought:',
        list,
        'The oscillators that play them are silent until the sample is picked on them again.',
      );
}

/** An update ends the running app by itself, and nobody need hear of it. */
const UPDATES: readonly number[] = [15, 16];
/** Low memory, excessive resource use, a dependency that died, other, frozen. */
const SYSTEM_KILLS: readonly number[] = [3, 9, 12, 13, 14];
const SIGNALED = 2;
const KILL = 9;

/** What is said of changes that came back from the log; null where that is no news. No record reads as a crash. */
export function recoveredText(
  changes: number,
  exit: Pick<ExitRecord, 'reason' | 'status'> | null,
): { readonly title: string; readonly message: string } | null {
  const reason = exit?.reason ?? -1;
  if (UPDATES.includes(reason)) return null;
  const bySystem = SYSTEM_KILLS.includes(reason) || (reason === SIGNALED && exit?.status === KILL);
  const lead = bySystem
    ? 'Android closed the app while it was in the background.'
    : 'The app closed unexpectedly last time.';
  const [count, have] = changes === 1 ? ['One change', 'has'] : [`${changes} changes`, 'have'];
  return {
    title: bySystem ? 'Your changes were restored' : 'Recovered your last changes',
    message: paragraphs(
      `${lead} ${count} you had made since the last save ${have} been restored.`,
      'If anything looks wrong, Settings has a Recovery section with the project as it was just before this happened.',
    ),
  };
}

const PINS: { readonly [K in CopyKind]: { readonly origin: string; readonly text: string } } = {
  recovery: {
    origin: 'Before recovery',
    text:
      'The app closed unexpectedly and restored your unsaved changes. If anything looks wrong, you can go back to how ' +
      'the project was just before that happened.',
  },
  tab: {
    origin: 'From another tab',
    text:
      'The project was open in two tabs, and went on in one of them. What the other held is kept here as a project of ' +
      'its own.',
  },
  restless: {
    origin: 'Put aside',
    text:
      'The app closed twice in a row soon after it had begun to open this project. It may hold more than this device can ' +
      'carry.',
  },
  unread: {
    origin: 'Could not be read',
    text: 'A saved project could not be read. It is kept here as it was: a newer version of the app may open it.',
  },
};

const NEWER = { origin: 'From a newer version', text: 'A newer version of the app has kept this project aside.' };

/** Copies outlast the version that made them. */
const pinOf = ({ kind }: Pick<RecoveryPin, 'kind'>) => (Object.hasOwn(PINS, kind) ? PINS[kind] : NEWER);

export const pinOrigin = (pin: Pick<RecoveryPin, 'kind'>): string => pinOf(pin).origin;

/** Why there are copies, once for each reason. */
export function pinsExplained(pins: readonly Pick<RecoveryPin, 'kind'>[]): string[] {
  return [...new Set(pins.map((pin) => pinOf(pin).text))];
}

export function discardText(pins: readonly Pick<RecoveryPin, 'kind'>[]): string {
  const which = pins.every(({ kind }) => kind === 'recovery') ? 'saved copies from before recovery' : 'saved copies';
  return `This permanently deletes the ${which} — you won’t be able to go back to them.`;
}
