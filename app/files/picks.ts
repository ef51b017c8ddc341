/**
 * Trying files out while browsing. Picks run one at a time in the order made, each through its load, and one that is
 * overtaken before its turn is never opened: what sounds in the end is what was picked last.
 */
import type { LoadSource } from '../engine/actions/files';
import type { Stored } from './file_store';

export interface PreviewHooks {
  /** A file was picked, or nothing is any more. Answered once it has landed. */
  readonly onSelect?: (name?: string, source?: LoadSource) => unknown;
  readonly onAudition?: () => void;
  /** Once, behind every pick; true when the browser answers a file. */
  readonly onEnd?: (committed: boolean) => unknown;
}

export interface Pick {
  readonly name: string;
  readonly open: () => Promise<Stored<{ source: LoadSource }>>;
}

export class Picks {
  private newest = 0;
  private running: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly hooks: PreviewHooks,
    /** The newest pick would not open. */
    private readonly refused: (message: string) => void,
  ) {}

  /** Null when the selection was cleared. */
  pick(file: Pick | null): void {
    if (!this.hooks.onSelect) return;
    const mine = ++this.newest;
    // A fault of one pick is the page's to report, and no reason to skip the others.
    this.running = this.running.then(() => this.take(file, mine)).catch((fault) => reportError(fault));
  }

  private async take(file: Pick | null, mine: number): Promise<void> {
    const { onSelect } = this.hooks;
    if (!onSelect || mine !== this.newest) return;
    const opened = await file?.open();
    // An opened file must reach its taker, or it stays open; the newer pick lands over it.
    if (file && opened?.ok) return void (await onSelect(file.name, opened.source));
    if (mine !== this.newest) return;
    if (opened && !opened.ok) this.refused(opened.message);
    await onSelect();
  }

  /** A pick that still waits is dropped when the user backs out. */
  async end(committed: boolean): Promise<void> {
    if (!committed) this.newest++;
    if (!this.hooks.onEnd) return;
    await this.running;
    await this.hooks.onEnd(committed);
  }
}
