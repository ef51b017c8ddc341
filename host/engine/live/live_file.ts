/**
 * The live project on this device: the newest save, the one before it, a log of what has changed since, and copies kept
 * aside. A closed or killed tab loses nothing; a file that does not read is never written over unkept.
 */
import { changedBranches } from '../store/branches';
import type { Loaded, Refused } from '../store/load';
import { type Change, type ProjectStore, replayed } from '../store/store';
import { Database } from './database';
import { isFollow, Log } from './log';
import { Owner } from './owner';

interface Save {
  readonly number: number;
  readonly at: number;
  readonly text: string;
  readonly sum: number;
  /** Whether this is what the user's last named file holds. */
  readonly marked: boolean;
  /** The newest row of the log that it holds. */
  readonly row: number;
}

interface Copy {
  readonly name: string;
  readonly at: number;
  readonly text: string;
  /** Kept because it did not load, or was another tab's: goes only when the user discards it. */
  readonly kept: boolean;
}

type SaveAnswer =
  | { readonly ok: true }
  | {
      readonly ok: false;
      /** Nothing was wrong, there was nothing to save: no alarm. */
      readonly refused: boolean;
      readonly detail: string;
    };

/** What `persistLoad` found. */
interface Found {
  readonly source: 'current' | 'previous';
  readonly save: Save;
  readonly document: Loaded;
  readonly rows: readonly Row[];
}
type Row = Parameters<typeof isFollow>[0];

const REPLAY_COPIES = 5;
const ROWS_PER_SAVE = 200;
const LOG_AGE = 30_000;

const TOO_NEW =
  'Your project was saved by a newer version of the app. Update the app to open it. Nothing has been written over it.';
const DAMAGED = 'Your saved project is damaged and cannot be opened. Nothing has been written over it.';

export function sumOf(text: string): number {
  let sum = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193);
  return sum >>> 0;
}

const reason = (error: unknown): string => (error instanceof Error ? error.message : String(error));
const refused = (detail: string): SaveAnswer => ({ ok: false, refused: true, detail });
const failed = (detail: string): SaveAnswer => ({ ok: false, refused: false, detail });

export class LiveFile {
  paused = false;
  /** Whether the run before ended well; known before anything is read. */
  cleanEnd = true;
  private failure = '';
  private installing = false;
  /** One save after another. */
  private saving: Promise<unknown> = Promise.resolve();
  private database: Database | null = null;
  private log: Log | null = null;
  private newest: Save | null = null;
  /** What did not load: kept aside before it is written over. */
  private unread: Save[] = [];
  private readonly owner = new Owner();
  readonly opened: Promise<Database | null>;
  private timer: ReturnType<typeof setTimeout> | null = null;

  constructor(private readonly store: ProjectStore) {
    this.opened = Database.open().then(async (database) => {
      this.database = database;
      if (database) this.log = new Log(database);
      await this.owner.decided;
      return database;
    });
    this.owner.onLate = () => void this.takeOver();
    store.onChange((change) => this.follow(change));
  }

  // Loading

  async load(): Promise<object> {
    const found = await this.find();
    if (!('document' in found)) return found;
    const { source, save, document, rows } = found;
    const { loaded, rows: count } = replayed(document, rows);
    const changes = rows.slice(0, count).filter((row) => !isFollow(row)).length;
    const recovered = this.cleanEnd || !this.owner.isOwner ? 0 : changes;
    if (recovered) await this.keep(save, false);
    this.installing = true;
    this.store.install(loaded, { kind: 'load' }, save.marked && !changes ? undefined : null);
    this.installing = false;
    if (count) this.saveSoon();
    return { ok: true, source, recovered, dropped: loaded.dropped };
  }

  /** Reads what is there and installs nothing. */
  async verify(): Promise<object> {
    const found = await this.find();
    return 'document' in found
      ? { ok: true, source: found.source, recovered: 0, dropped: found.document.dropped }
      : found;
  }

  private async find(): Promise<Found | object> {
    await this.opened;
    const { database } = this;
    const absent = { ok: true, source: 'absent', recovered: 0, dropped: [] };
    if (!database) return absent;
    await this.log?.settled();
    const newest = await database.read<Save>('saves', 'newest');
    if (!newest) return absent;
    const logged = await database.readAll<Row>('log');
    if (this.log) this.log.last = Math.max(this.log.last, newest.row, Number(logged.at(-1)?.key ?? 0));
    this.newest = newest;
    const previous = await database.read<Save>('saves', 'previous');
    let worst: Refused | null = null;
    for (const [source, save] of [['current', newest] as const, ['previous', previous] as const]) {
      if (!save) continue;
      const document = this.read(save);
      if (document.ok) {
        const rows = logged.filter(({ key }) => Number(key) > save.row).map(({ value }) => value);
        // The next save pushes back what reads, with the log behind it, never the damaged one.
        this.newest = { ...save, number: newest.number };
        return { source, save, document, rows };
      }
      worst ??= document;
      this.unread.push(save);
      // An older save beside a newer app's would take the musician back without a word.
      if (document.error === 'tooNew') break;
    }
    const tooNew = worst?.error === 'tooNew';
    return { ok: false, error: worst?.error, message: tooNew ? TOO_NEW : DAMAGED, detail: worst?.detail ?? '' };
  }

  private read({ text, sum }: Save): Loaded | Refused {
    if (typeof text === 'string' && sumOf(text) === sum) return this.store.readDocument(text);
    return { ok: false, error: 'corrupt', message: DAMAGED, detail: 'The check sum does not match.' };
  }

  // Saving

  /** Answers when the bytes are durable. */
  async save(verify = false): Promise<SaveAnswer> {
    const { store } = this;
    // The tree is read in the turn of the call; what comes later belongs to the log.
    const text = store.saveProject();
    const marked = store.equalsSaved;
    const row = this.log?.last ?? 0;
    if (!store.installed) return refused('There is no project yet.');
    if (this.paused) return refused('Saving is paused.');
    const done = this.saving.then(() => this.write(text, marked, row, verify));
    this.saving = done;
    return done;
  }

  private async write(text: string, marked: boolean, row: number, verify: boolean): Promise<SaveAnswer> {
    await this.opened;
    const { database, log, newest } = this;
    if (!database || !log) return failed('This browser keeps nothing for this page.');
    if (!this.owner.isOwner) return failed('The project is open in another tab.');
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    const save: Save = { number: (newest?.number ?? 0) + 1, at: Date.now(), text, sum: sumOf(text), marked, row };
    try {
      await this.keepUnread();
      await log.settled();
      await database.write(['saves', 'log'], (stores) => {
        if (newest) {
          stores.saves.put(newest, 'previous');
          if (newest.row > 0) stores.log.delete(IDBKeyRange.upperBound(newest.row));
        }
        stores.saves.put(save, 'newest');
      });
      this.newest = save;
      if (log.last === row) log.saved();
      if (verify && (await database.read<Save>('saves', 'newest'))?.text !== text) return failed('It reads otherwise.');
      return { ok: true };
    } catch (error) {
      return failed(reason(error));
    }
  }

  /** A save that nobody asked for; its failure waits until the view asks. */
  async saveByItself(): Promise<void> {
    const answer = await this.save();
    if (!answer.ok && !answer.refused) this.failure = answer.detail;
  }

  takeFailure(): string {
    const { failure } = this;
    this.failure = '';
    return failure;
  }

  /** The page is leaving or hidden: what is in the log is safe, this makes the next start quick. */
  pageHidden(): void {
    if (this.log?.rows) void this.saveByItself();
  }

  private follow({ savedBefore, savedAfter, origin }: Change): void {
    const { log } = this;
    if (this.installing || savedBefore === savedAfter || !log || !this.owner.isOwner) return;
    if (origin.kind === 'load') {
      // Another project: a log of its branches would be the whole of it.
      void this.saveByItself();
      return;
    }
    log.add(changedBranches(savedBefore, savedAfter, this.store.counters));
    if (log.rows >= ROWS_PER_SAVE) this.saveSoon(0);
    else this.saveSoon();
  }

  private saveSoon(delay = LOG_AGE): void {
    if (delay === 0 && this.timer) {
      clearTimeout(this.timer);
      this.timer = null;
    }
    this.timer ??= setTimeout(() => {
      this.timer = null;
      void this.saveByItself();
    }, delay);
  }

  /** The other tab is gone: what it left becomes a copy before ours takes its place. */
  private async takeOver(): Promise<void> {
    const now = await this.database?.read<Save>('saves', 'newest');
    if (now && now.number !== this.newest?.number) {
      await this.keep(now, true);
      this.newest = now;
    }
    const logged = await this.database?.readAll('log');
    if (this.log) this.log.last = Math.max(this.log.last, now?.row ?? 0, Number(logged?.at(-1)?.key ?? 0));
    await this.saveByItself();
  }

  // Copies kept aside

  async copies(): Promise<{ name: string; at: number; bytes: number }[]> {
    await this.opened;
    const all = (await this.database?.readAll<Copy>('copies')) ?? [];
    return all
      .map(({ value: { name, at, text } }) => ({ name, at, bytes: new Blob([text]).size }))
      .sort((one, other) => other.at - one.at);
  }

  async discardCopies(): Promise<number> {
    const { length } = await this.copies();
    await this.database?.write(['copies'], ({ copies }) => copies.clear());
    return length;
  }

  async importCopy(name: string): Promise<object> {
    await this.opened;
    const copy = await this.database?.read<Copy>('copies', name);
    const document = copy && this.store.readDocument(copy.text);
    if (!document?.ok) return { ok: false, error: 'unreadable', message: 'This copy cannot be read.' };
    this.store.install(document, { kind: 'load' }, null);
    await this.save();
    return { ok: true, kitId: null, dropped: document.dropped, lost: [] };
  }

  private async keep({ text, at, number }: Save, kept: boolean): Promise<void> {
    const { database } = this;
    if (!database) return;
    const copy: Copy = {
      name: `${new Date(at).toISOString().slice(0, 19).replace('T', ' ')} (${number})`,
      at,
      text,
      kept,
    };
    const old = (await database.readAll<Copy>('copies'))
      .filter(({ value }) => !value.kept)
      .sort((one, other) => other.value.at - one.value.at)
      .slice(REPLAY_COPIES - 1);
    await database.write(['copies'], ({ copies }) => {
      copies.put(copy, copy.name);
      if (!kept) for (const { key } of old) copies.delete(key);
    });
  }

  private async keepUnread(): Promise<void> {
    for (const save of this.unread) await this.keep(save, true);
    this.unread = [];
  }
}
