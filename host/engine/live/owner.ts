/**
 * One tab has the project: the one that was opened last. It takes the browser's lock from the one before, which ends. From a
 * tab that plays, records or writes a file it takes nothing unasked.
 */
import { BUSY_LOCK } from '../../../vocabulary/bridge';

/** A page of a version in which tabs shared the project has a lock of its own, and would take this one back. */
const LOCK = 'pelmatra.liveTab';
/** In ms. A page that is loaded anew may still hold what it has held before. */
const PATIENCE = 1000;
const LOOK = 50;

const pause = (ms: number) => new Promise((over) => setTimeout(over, ms));

export interface Taken {
  /** No two tabs take it at the same time. */
  readonly at: number;
  /** From a tab that lives: nobody has lost what lies in its log. */
  readonly isGiven: boolean;
}

async function isHeld(lock: string): Promise<boolean> {
  const { held = [] } = await navigator.locks.query().catch(() => ({}) as LockManagerSnapshot);
  return held.some(({ name }) => name === lock);
}

async function isBusy(): Promise<boolean> {
  for (const end = Date.now() + PATIENCE; await isHeld(BUSY_LOCK); await pause(LOOK)) if (Date.now() > end) return true;
  return false;
}

/** Null where another tab keeps it. Where locks are missing or refused, only the pen tells tabs apart. */
export async function takeProject(onLost: () => void): Promise<Taken | null> {
  const { locks } = navigator;
  if (locks && (await isBusy())) return null;
  const isGiven = Boolean(locks) && (await isHeld(LOCK));
  return new Promise((taken) => {
    // Not when it is granted: a busy tab may hear of that behind the next one.
    const at = Date.now() + Math.random();
    const take = () => taken({ at, isGiven });
    if (!locks) return take();
    const hold = () => {
      take();
      return new Promise(() => {});
    };
    locks.request(LOCK, { steal: true }, hold).catch(({ name }: Error) => (name === 'AbortError' ? onLost() : take()));
  });
}
