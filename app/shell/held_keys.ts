import type { TrackId } from '../../vocabulary';

/** A finger on a key of the ribbon. */
export interface HeldKey {
  /** The note as played. */
  noteNum: number;
  /** The key under the finger. */
  fingerEl: Element | null;
  /** The track that the press sounded on. */
  track?: TrackId | null;
  /** The press sounded nothing, so its lift sends nothing. */
  silent?: boolean;
}

/**
 * Fingers on the ribbon, by touch identifier. Every change tells the hook, so that what the page shows of held keys is
 * derived in one place, whichever way a finger went.
 */
export class HeldKeyMap extends Map<number | 'mouse', HeldKey> {
  constructor(private readonly changed?: (held: HeldKeyMap) => void) {
    super();
  }

  override set(key: number | 'mouse', value: HeldKey): this {
    super.set(key, value);
    this.changed?.(this);
    return this;
  }

  override delete(key: number | 'mouse'): boolean {
    const held = super.delete(key);
    if (held) this.changed?.(this);
    return held;
  }

  override clear(): void {
    if (this.size === 0) return;
    super.clear();
    this.changed?.(this);
  }
}
