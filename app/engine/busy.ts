/** While this tab is busy, one that is opened beside it does not take the project by itself. */
import { attempt, BUSY_LOCK } from '../../vocabulary';

export function busyWith(work: Promise<unknown>): void {
  attempt(() => navigator.locks.request(BUSY_LOCK, { mode: 'shared' }, () => work))?.catch(() => {});
}

let stopped = (): void => {};

export function busyPlaying(playing: boolean): void {
  stopped();
  if (playing) {
    busyWith(
      new Promise<void>((done) => {
        stopped = done;
      }),
    );
  }
}
