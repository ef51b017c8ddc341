// Dialogs that open unasked wait for a moment in which they take nothing from anybody.

import { typedIn } from './focus';
import { isPressed } from './pointers';

/** So often it is looked whether the hands rest, in milliseconds: a field that is removed tells nobody. */
const LOOK = 250;
/** Notes that follow each other closer than this are one line. */
const LINE = 1000;
/** The keys, since somebody has played them, and when they were pressed last. */
let keys: Element | null = null;
let playedAt = Number.NEGATIVE_INFINITY;

globalThis.document?.addEventListener(
  'pointerdown',
  ({ target }) => {
    const row = target instanceof Element && target.closest('.kb-row');
    if (row) [keys, playedAt] = [row, performance.now()];
  },
  true,
);

const plays = () => keys !== null && (isPressed(keys) || performance.now() - playedAt < LINE);

/** At once where nobody types or plays: a dialog would swallow the next letters or notes. */
export function onceAtRest(run: () => void): void {
  if (typedIn() || plays()) setTimeout(() => onceAtRest(run), LOOK);
  else run();
}
