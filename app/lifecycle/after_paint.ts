import { onceAtRest } from '../ui/unasked';

/** Once the page is painted as it stands now, for a dialog before that would hide behind the start, and the hands rest. */
export function afterPaint(run: () => void): void {
  requestAnimationFrame(() => requestAnimationFrame(() => onceAtRest(run)));
}
