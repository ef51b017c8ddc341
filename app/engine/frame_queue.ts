/**
 * Holds the newest item per key until the next displayed frame. A fast drag brings well over a hundred moves a second
 * and each crossing of the bridge costs the page's thread; the engine ramps across the gaps, so nothing is lost.
 */
export class FrameQueue<T> {
  private readonly waiting = new Map<string, T>();
  private requested = false;

  constructor(private readonly flush: () => void) {}

  /** A key that waits already keeps its place. */
  put(key: string, item: T): void {
    this.waiting.set(key, item);
    if (this.requested) return;
    this.requested = true;
    if (typeof requestAnimationFrame === 'function') requestAnimationFrame(() => this.flush());
    else setTimeout(this.flush, 16);
  }

  take(key: string): T | undefined {
    const item = this.waiting.get(key);
    this.waiting.delete(key);
    return item;
  }

  /** Empties the queue before anything is sent, so that one refused item never comes back to block later ones. */
  takeAll(): T[] {
    const items = [...this.waiting.values()];
    this.waiting.clear();
    this.requested = false;
    return items;
  }
}
