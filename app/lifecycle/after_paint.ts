import { onceAtRest } from '../ui/unasked';

/** Runs once the page has been painted as it stands now, for a dialog before that would hide behind the start, and the hands rest. */
export function afterPaint(run: () => void): void {
  requestAnimationFrame(() => requestAnimationFrame(() => onceAtRest(run)));
}
