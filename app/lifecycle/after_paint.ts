import { onceAtRest } from '../ui/focus';

/** Runs once the page has been painted as it stands now: a dialog before that would hide behind the start. */
export function afterPaint(run: () => void): void {
  requestAnimationFrame(() => requestAnimationFrame(() => onceAtRest(run)));
}
