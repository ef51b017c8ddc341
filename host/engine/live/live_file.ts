/**
 * The live project on this device: the newest save, the one before it, a log of what has changed since, and copies kept
 * aside. A closed or killed tab loses nothing; a file that does not read is never written over unkept.
 */
import { UNSAVED } from '../../../vocabulary';
import { storageTrouble } from '../files/file_store';
import { type BranchRow, changedBranches } from '../store/branches';
import type { Loaded, Refused } from '../store/load';
import { type Change, type ProjectStore, replayed } from '../store/store';
import { documentText } from '../store/texts';
import { Copies } from './copies';
import { Database } from './database';
import { isFollow, Log } from './log';
import { Owner } from './owner';

interface Draft {
  readonly text: string;
  /** Whether this is what the user's last named file holds. */
  readonly marked: boolean;
  /** The newest row of the log that it holds. */
  readonly row: number;
}

interface Save extends Draft {
  readonly number: number;
  readonly at: number;
  readonly sum: number;
}

type SaveAnswer =
  | { readonly ok: true }
  | {
      readonly ok: false;
      /** Nothing was wrong, there was nothing to save: no alarm. */
      readonly refused: boolean;
      readonly detail: string;
    };

interface Found {
  readonly source: 'current' | 'previous';
  readonly save: Save;
  readonly document: Loaded;
  /** What was changed after that save. */
  readonly rows: readonly BranchRow[];
}

const ROWS_PER_SAVE = 200;
const LOG_AGE = 30_000;

const TOO_NEW =
  'Your project was saved by a newer version of the app. Update the app to open it. Nothing has been written over it.';
const DAMAGED = 'Your saved project is damaged and cannot be opened. Nothing has been written over it.';
const ABSENT = { ok: true, source: 'absent', recovered: 0, dropped: [] } as const;
/** In the place of a save that the browser itself cannot read any more. */
const LOST: Save = { text: '', marked: false, row: 0, number: 0, at: 0, sum: -1 };

export function sumOf(text: string): number {
  let sum = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193);
  return sum >>> 0;
}

const refused = (detail: string): SaveAnswer => ({ ok: false, refused: true, detail });
const failed = (detail: string): SaveAnswer => ({ ok: false, refused: false, detail });

export class LiveFile {
  paused = false;
  /** Whether the run before ended well; known before anything is read. */
  cleanEnd = true;
  readonly opened = Database.open();
  readonly copies = new Copies(this.opened);
  private readonly owner = new Owner();
  /** Loads and saves, one after another. */
  private turn: Promise<unknown>;
  private database: Database | null = null;
  private log: Log | null = null;
  /** Whether this tab writes the file. One that gets it late takes it over with its first save. */
  owns = false;
  /** Whether this tab has changed its project while the file was another's. */
  private strayed = false;
  private installing = false;
  private failure = '';
  /** The newest save that reads, and whether it stands in the newest one's place. */
  private newest: Save | null = null;
  private intact = false;
  /** The highest number a save has had. */
  private number = 0;
  /** The newest row of the log when the latest save began. */
  private begun = 0;
  /** What did not load: kept aside before it is written over. */
  private unread: Save[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private due = Infinity;

  constructor(private readonly store: ProjectStore) {
    this.turn = Promise.all([this.opened, this.owner.decided]).then(([database]) => {
      this.database = database;
      if (database) this.log = new Log(database);
      this.owns = this.owner.isOwner;
    });
    this.owner.onLate = () => {
      if (this.strayed) void this.saveByItself();
    };
    store.onChange((change) => this.follow(change));
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = this.turn.then(work);
    this.turn = done.catch(() => {});
    return done;
  }

  // Loading

  load(): Promise<object> {
    return this.inTurn(async () => {
      const found = await this.find();
      if (!('document' in found)) return found;
      const { source, save, document, rows } = found;
      const { loaded, rows: count } = replayed(document, rows);
      const changes = rows.slice(0, count).filter((row) => !isFollow(row)).length;
      const recovered = this.cleanEnd || !this.owns ? 0 : changes;
      // A full disk has no room for a copy, and must not keep the project itself from opening.
      if (recovered) await this.copies.keep(save.text, save, false).catch((error) => console.warn('[live]', error));
      this.installing = true;
      this.store.install(loaded, { kind: 'load' }, save.marked && !changes ? undefined : null);
      this.installing = false;
      this.begun = save.row;
      const logged = (this.log?.last ?? 0) - save.row;
      // Behind a row that does not fit, no later one would ever be replayed.
      if (logged && this.owns) this.saveIn(count === logged ? LOG_AGE : 0);
      return { ok: true, source, recovered, dropped: loaded.dropped };
    });
  }

  /** Reads what is there and installs nothing. */
  verify(): Promise<object> {
    return this.inTurn(async () => {
      const found = await this.find();
      if (!('document' in found)) return found;
      return { ok: true, source: found.source, recovered: 0, dropped: found.document.dropped };
    });
  }

  private async find(): Promise<Found | Refused | typeof ABSENT> {
    const { database, log } = this;
    if (!database || !log) return ABSENT;
    const logged = await database.readAll<BranchRow>('log');
    log.last = Math.max(log.last, Number(logged.at(-1)?.key ?? 0));
    const read = (key: 'newest' | 'previous') => database.read<Save>('saves', key).catch(() => LOST);
    const newest = await read('newest');
    if (!newest) return ABSENT;
    this.unread = [];
    let refusal: Refused | null = null;
    for (const source of ['current', 'previous'] as const) {
      const save = source === 'current' ? newest : await read('previous');
      if (!save) continue;
      this.number = Math.max(this.number, save.number);
      log.last = Math.max(log.last, save.row);
      const document = this.read(save);
      if (document.ok) {
        this.newest = save;
        this.intact = source === 'current';
        const rows: BranchRow[] = [];
        // Those behind a missing row were made on it.
        for (const { key, value } of logged) if (key === save.row + rows.length + 1) rows.push(value);
        return { source, save, document, rows };
      }
      refusal ??= document;
      if (save.text) this.unread.push(save);
      // An older save beside a newer app's would take the musician back without a word.
      if (document.error === 'tooNew') break;
    }
    const { error, detail } = refusal as Refused;
    return { ok: false, error, message: error === 'tooNew' ? TOO_NEW : DAMAGED, detail };
  }

  private read({ text, sum }: Save): Loaded | Refused {
    if (typeof text === 'string' && sumOf(text) === sum) return this.store.readDocument(text);
    return { ok: false, error: 'corrupt', message: DAMAGED, detail: 'The check sum does not match.' };
  }

  // Saving

  /** Answers when the next start will find it; one that is verified outlives a power cut too. */
  async save(
    verify = false,
    durability: IDBTransactionDurability = verify ? 'strict' : 'relaxed',
  ): Promise<SaveAnswer> {
    const { store } = this;
    if (!store.installed) return refused('There is no project yet.');
    if (this.paused) return refused('Saving is paused.');
    // The tree is read in the turn of the call; what comes later belongs to the log.
    const text = store.saveProject();
    const draft: Draft = { text, marked: store.equalsSaved, row: this.log?.last ?? 0 };
    this.begun = draft.row;
    clearTimeout(this.timer);
    this.due = Infinity;
    return this.inTurn(() => this.write(draft, verify, durability)).catch((error) => failed(storageTrouble(error)));
  }

  private async write(draft: Draft, verify: boolean, durability: IDBTransactionDurability): Promise<SaveAnswer> {
    const { database, log } = this;
    if (!database || !log) return failed(UNSAVED.storageless);
    if (!this.owner.isOwner) return failed(UNSAVED.elsewhere);
    const ready = this.owns ? draft : { ...draft, row: await this.takeOver(log) };
    for (const save of this.unread) await this.copies.keep(save.text, save, true);
    this.unread = [];
    if (!this.isWritten(ready)) await this.put(database, ready, durability);
    this.failure = '';
    if (!verify || (await database.read<Save>('saves', 'newest'))?.text === draft.text) return { ok: true };
    this.intact = false;
    return failed('It reads otherwise.');
  }

  /** A page that hides is saved from both sides; the second time would only push out the save before. */
  private isWritten({ text, marked, row }: Draft): boolean {
    const { newest, intact } = this;
    return intact && newest?.row === row && newest.marked === marked && newest.text === text;
  }

  private async put(database: Database, draft: Draft, durability: IDBTransactionDurability): Promise<void> {
    const { newest } = this;
    const save: Save = { ...draft, number: this.number + 1, at: Date.now(), sum: sumOf(draft.text) };
    const step = ({ saves }: { readonly saves: IDBObjectStore }) => {
      // What reads is pushed back, with the log behind it, never a damaged one.
      if (newest) saves.put(newest, 'previous');
      else saves.delete('previous');
      saves.put(save, 'newest');
    };
    await database.write(['saves'], step, durability);
    this.newest = save;
    this.intact = true;
    this.number = save.number;
    // By itself, since the log must not wait behind a save. Nobody reads these rows again.
    const old = IDBKeyRange.upperBound(newest?.row ?? save.row);
    await database.write(['log'], ({ log }) => log.delete(old), 'relaxed').catch((error) => console.warn(error));
  }

  /** The other tab is gone: what it has left becomes a copy before ours takes its place, behind the last row there. */
  private async takeOver(log: Log): Promise<number> {
    const { number } = this;
    const { last } = log;
    const found = await this.find();
    if ('document' in found && (this.number !== number || log.last !== last)) {
      const { project, counters } = replayed(found.document, found.rows).loaded;
      await this.copies.keep(documentText(project, counters), found.save, true);
    }
    this.owns = true;
    return log.last;
  }

  /** A save that nobody asked for; its failure waits until the view asks. */
  private async saveByItself(durability?: IDBTransactionDurability): Promise<void> {
    const answer = await this.save(false, durability);
    if (!answer.ok && !answer.refused) this.failure = answer.detail;
  }

  takeFailure(): string {
    const { failure } = this;
    this.failure = '';
    return failure;
  }

  /** The page is leaving or hidden: what is in the log is safe, this makes the next start quick. */
  pageHidden(): void {
    this.store.takeIn();
    if (this.owns && this.log && this.log.last > this.begun) void this.saveByItself('strict');
  }

  private follow({ savedBefore, savedAfter, origin }: Change): void {
    if (this.installing || savedBefore === savedAfter) return;
    if (!this.owns) {
      this.strayed = true;
      if (this.owner.isOwner) this.saveIn(0);
      return;
    }
    if (!this.log) return;
    this.log.add(changedBranches(savedBefore, savedAfter, this.store.counters));
    const full = this.log.last - this.begun >= ROWS_PER_SAVE;
    this.saveIn(full || origin.kind === 'load' ? 0 : LOG_AGE);
  }

  /** The sooner of two counts. */
  private saveIn(delay: number): void {
    const due = Date.now() + delay;
    if (due >= this.due) return;
    clearTimeout(this.timer);
    this.due = due;
    this.timer = setTimeout(() => {
      this.due = Infinity;
      void this.saveByItself();
    }, delay);
  }

  /** Brings back a project that was kept aside. */
  async importCopy(name: string): Promise<object> {
    const text = await this.copies.text(name);
    const document = text === undefined ? null : this.store.readDocument(text);
    if (!document?.ok) return { ok: false, error: 'unreadable', message: 'This copy cannot be read.' };
    this.store.install(document, { kind: 'load' }, null);
    await this.save();
    return { ok: true, kitId: null, dropped: document.dropped, lost: [] };
  }
}
