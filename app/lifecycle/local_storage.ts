// What the view keeps in the browser's own storage: the device preferences, and the project of installs from before the
// engine had a file for it. Storage may be refused or full at any time.

import { attempt } from '../../vocabulary';
import { isRecord } from './preferences';

export const PREFERENCES_KEY = 'pelmatra_prefs';
/** Edits that the engine may not have stored: Safari ends it together with its page. */
const LAST_WORDS_KEY = 'pelmatra.lastWords';
const PROJECT_KEY = 'pelmatra_state';
const OLDEST_PROJECT_KEY = 'morlandic_state';
/** Nothing reads it: from here a user's project can be had back by hand. */
const RETIRED_PROJECT_KEY = 'pelmatra_state_premigration';

/** A project document as it was saved. The engine alone reads what is in it. */
export type ProjectDocument = Readonly<Record<string, unknown>>;

const storedText = (key: string): string | null => attempt(() => localStorage.getItem(key));

/** Null for everything but the text of a JSON object that can be handed on. */
function parsedRecord(json: string | null): ProjectDocument | null {
  try {
    const value: unknown = json ? JSON.parse(json) : null;
    // A browser reads values nested so deep that it can neither copy nor write them.
    JSON.stringify(value);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

export function keepLastWords(edits: readonly string[]): void {
  attempt(() => localStorage.setItem(LAST_WORDS_KEY, JSON.stringify({ edits })));
}

/** They count once, for whoever opens the project next. */
export function takeLastWords(): readonly string[] {
  const edits = storedRecord(LAST_WORDS_KEY)?.edits;
  attempt(() => localStorage.removeItem(LAST_WORDS_KEY));
  return Array.isArray(edits) ? edits.map(String) : [];
}

export function storedRecord(key: string): ProjectDocument | null {
  return parsedRecord(storedText(key));
}

export function storedProject(): ProjectDocument | null {
  const json = storedText(PROJECT_KEY);
  if (json) return parsedRecord(json);
  const oldest = storedText(OLDEST_PROJECT_KEY);
  if (!oldest) return null;
  try {
    localStorage.setItem(PROJECT_KEY, oldest);
    localStorage.removeItem(OLDEST_PROJECT_KEY);
  } catch (error) {
    // For a moment both copies stand side by side. Without room for that the old one stays, and serves as it is.
    console.warn('[migrate] the project stays under its oldest name', error);
  }
  return parsedRecord(oldest);
}

/** The engine's file holds `loaded` now. A stored text that was not what got loaded stays: it is the only copy. */
export function retireStoredProject(loaded: ProjectDocument | null): void {
  const json = storedText(PROJECT_KEY);
  const project = parsedRecord(json);
  if (!json || !project || JSON.stringify(project) !== JSON.stringify(loaded)) return;
  try {
    localStorage.setItem(RETIRED_PROJECT_KEY, json);
  } catch (error) {
    console.warn('[migrate] no room for a pre-migration backup', error);
  }
  localStorage.removeItem(PROJECT_KEY);
  console.info('[migrate] project moved to the state file');
}
