/**
 * Several tabs share one live file, and one of them owns it: the one that holds the browser's lock. A page that was left
 * may sleep and keep the lock, so a tab that does not get it asks on a line whether its owner lives, and takes it when
 * nobody answers. An owner that is only busy is spoken for by its page (`host/page/file_line.ts`).
 */
import { PROJECT_SCHEMA_VERSION } from '../../../vocabulary';
import { FILE_LINE, type FileTalk } from '../../../vocabulary/bridge';

const LOCK = 'pelmatra.live';
/** In ms. At a reload the worker before may still be going, so the first question waits a little. */
const PATIENCE = 2000;
/** In ms, from one question to the next. */
const PAUSE = 250;
/** So many questions in a row stay unanswered when the owner is gone for good. */
const SILENCE = 6;
/** And after so many a start need not wait any longer to read the file. */
const QUIET = 2;

export const pause = (ms: number) => new Promise<void>((over) => setTimeout(over, ms));

/** Null where it is refused, with all cookies blocked. Nothing is kept there that tabs could share. */
function openLine(): BroadcastChannel | null {
  try {
    return new BroadcastChannel(FILE_LINE);
  } catch {
    return null;
  }
}

export class Owner {
  isOwner = false;
  /** Settles when the file is ours, or after a while when it is another tab's. */
  readonly decided: Promise<void>;
  /** The file has become ours, or is another tab's from now on. */
  onTurn: () => void = () => {};
  /** Another tab has discarded all copies. */
  onDiscarded: () => void = () => {};
  /** Whether a tab that starts may have the file at once: it came late to us, and we have changed nothing since. */
  spare = false;
  /** Whether a tab that lives has given us the file at our start: what the log holds, that one has gone on with already. */
  isGiven = false;
  /** Whether the page of the owner before was left: then one question is enough. Known soon after the start. */
  hasLeft = false;
  /** In what we say, so that our own page's word is not taken for another tab's. */
  readonly name = Math.random();
  /** Of the projects that this app writes. */
  version: number = PROJECT_SCHEMA_VERSION;
  /** Whether the owner runs a newer app, whose projects this one cannot go on with. */
  isOutdated = false;
  private readonly line = openLine();
  private starting = true;
  private answered = false;
  private asking: Promise<boolean> | null = null;
  private stealing: Promise<true> | null = null;
  private held: unknown = null;
  private letGo = () => {};
  private resigned = false;
  private decide = () => {};

  constructor() {
    if (this.line) this.line.onmessage = ({ data }: MessageEvent<FileTalk>) => this.hear(data);
    this.decided = new Promise((decide) => {
      this.decide = decide;
    });
    this.request({});
    void this.start();
  }

  /** Whether the file is ours, after asking its owner where it is not. */
  reach(): Promise<boolean> {
    this.asking ??= this.ask().finally(() => {
      this.asking = null;
    });
    return this.asking;
  }

  /** This tab can do nothing with the file any more: whoever else wants it gets it. */
  resign(): void {
    this.resigned = true;
    this.isOwner = false;
    this.letGo();
  }

  private async start(): Promise<void> {
    const end = Date.now() + PATIENCE;
    while (!(await this.reach()) && Date.now() < end);
    this.starting = false;
    this.hasLeft = false;
    this.decide();
  }

  private async ask(): Promise<boolean> {
    for (let silent = 0; !this.isOwner && silent < (this.hasLeft ? 1 : SILENCE); silent++) {
      if (silent === QUIET) this.decide();
      this.answered = false;
      this.say('whose');
      await pause(PAUSE);
      if (this.answered) return this.isOwner;
    }
    return this.isOwner || this.steal();
  }

  private steal(): Promise<true> {
    this.stealing ??= new Promise((taken) => this.request({ steal: true }, () => taken(true)));
    return this.stealing;
  }

  /** Held until the worker ends, or another tab takes it. */
  private request(options: LockOptions, taken = () => {}): void {
    const hold = async () => {
      if (this.resigned) return;
      this.held = hold;
      this.isOwner = true;
      this.stealing = null;
      this.decide();
      taken();
      this.onTurn();
      await new Promise<void>((letGo) => {
        this.letGo = letGo;
      });
    };
    const lost = (error: unknown) => {
      // Where locks are refused, each tab is on its own.
      if ((error as Error)?.name !== 'AbortError') return void hold();
      // We may have taken it from ourselves.
      if (this.held !== hold) return;
      this.isOwner = false;
      this.onTurn();
      this.request({});
    };
    if (navigator.locks) navigator.locks.request(LOCK, options, hold).catch(lost);
    else hold();
  }

  say(word: FileTalk['word']): void {
    const { name, starting, version } = this;
    this.line?.postMessage({ word, name, starting, version } satisfies FileTalk);
  }

  private hear({ word, name, starting, version }: FileTalk): void {
    if (name === this.name) return;
    if (word === 'whose') {
      if (this.isOwner) this.say(this.spare && starting ? 'yours' : 'mine');
      return;
    }
    if (word === 'discarded') {
      this.onDiscarded();
      return;
    }
    this.answered = true;
    if (version) this.isOutdated = version > this.version;
    if (word !== 'yours' || !this.starting || this.isOwner) return;
    this.isGiven = true;
    void this.steal();
  }
}
