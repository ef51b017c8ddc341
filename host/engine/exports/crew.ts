/** Render workers for what can be heard ahead while another piece is being written. */
import type { RenderLink } from '../render_link';

export class Crew {
  private readonly all: RenderLink[] = [];
  private idle: RenderLink[] = [];
  private waiting: ((link: RenderLink) => void)[] = [];

  constructor(
    private readonly hire: () => RenderLink,
    readonly size: number,
  ) {}

  /** The next one free, in the order of asking. */
  join(): Promise<RenderLink> {
    if (this.idle.length === 0 && this.all.length < this.size) {
      const link = this.hire();
      this.all.push(link);
      this.idle.push(link);
    }
    const link = this.idle.pop();
    return link ? Promise.resolve(link) : new Promise((done) => this.waiting.push(done));
  }

  leave(link: RenderLink): void {
    // It has been dismissed already.
    if (!this.all.includes(link)) return;
    const next = this.waiting.shift();
    if (next) next(link);
    else this.idle.push(link);
  }

  /** Whoever still waits for one waits for ever. */
  dismiss(): void {
    for (const link of this.all) link.end();
    this.all.length = 0;
    this.idle = [];
    this.waiting = [];
  }
}
