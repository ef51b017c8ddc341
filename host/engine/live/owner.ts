/**
 * Two tabs share one live file, and one of them owns it for its whole life. At a reload the worker before may still be
 * going, so the first question waits a little.
 */
const LOCK = 'pelmatra.live';
const PATIENCE = 2000;

export class Owner {
  isOwner = false;
  /** Settles when the file is ours, or after a while when it is another tab's. */
  readonly decided: Promise<void>;
  /** The file has become ours after all. */
  onLate: () => void = () => {};

  constructor() {
    this.decided = new Promise<void>((decide) => {
      let late = false;
      const timer = setTimeout(() => {
        late = true;
        decide();
      }, PATIENCE);
      const take = () => {
        this.isOwner = true;
        clearTimeout(timer);
        decide();
        if (late) this.onLate();
        // Held until the worker ends.
        return new Promise<never>(() => {});
      };
      if (navigator.locks) navigator.locks.request(LOCK, take).catch(take);
      else take();
    });
  }
}
