// Dialogs that open unasked wait for a moment in which they take nothing from anybody.

import { typedIn } from './focus';
import { isPressed } from './pointers';

/** So often it is looked whether the hands rest, in milliseconds: a field that is removed tells nobody. */
const LOOK = 250;
/** Longer than this none waits, in milliseconds: some hands never rest. */
const PATIENCE = 10_000;
/** Notes and steps that follow each other closer than this are one line. */
const LINE = 1000;
/** The keys and the grid, since somebody has played there, and when a finger last came or went there. */
let stage: Element | null = null;
let playedAt = Number.NEGATIVE_INFINITY;

for (const name of ['pointerdown', 'pointerup', 'pointercancel'] as const) {
  globalThis.document?.addEventListener(
    name,
    ({ target }) => {
      const area = target instanceof Element && target.closest('#main-area');
      if (area) [stage, playedAt] = [area, performance.now()];
    },
    true,
  );
}

const plays = () => stage !== null && (isPressed(stage) || performance.now() - playedAt < LINE);

/** At once where nobody types or plays: a dialog would swallow the next letters or notes. */
export function onceAtRest(run: () => void, latest = performance.now() + PATIENCE): void {
  if ((typedIn() || plays()) && performance.now() < latest) setTimeout(() => onceAtRest(run, latest), LOOK);
  else run();
}
