/**
 * The live project on this device: the newest save, the one before it, a log of what has changed since, and copies kept
 * aside. A closed or killed tab loses nothing; a file that does not read is never written over unkept. One tab has it.
 */
import { type LiveFile as Answer, type ImportAnswer, UNSAVED } from '../../../vocabulary';
import { storageTrouble } from '../files/file_store';
import { type BranchRow, isFollow } from '../store/branches';
import type { Loaded, Refused } from '../store/load';
import { sameWork } from '../store/saved_mark';
import { type Change, type ProjectStore, replayed } from '../store/store';
import { documentText, prepareTexts } from '../store/texts';
import { Copies, type KeptProject } from './copies';
import { asPromise, Database } from './database';
import { Log } from './log';
import { takeProject } from './owner';
import { Pen, Robbed } from './pen';
import { isWhole, LATEST, otherPlace, type Place, type Save, type Stored, storedIn, sumOf } from './saves';

type SaveAnswer =
  | { readonly ok: true }
  | {
      readonly ok: false;
      /** Nothing was wrong, there was nothing to save: no alarm. */
      readonly refused: boolean;
      readonly detail: string;
    };

interface Found extends Stored {
  readonly document: Loaded;
}

const ROWS_PER_SAVE = 200;
const LOG_AGE = 30_000;
/** In characters a ms. The log has every change, so a large project need not be written whole at each of them. */
const PACE = 1000;
/** After so many starts in a row that broke off the project is to blame. */
const BROKEN_STARTS = 2;
/** In ms. What a project brings a browser to its knees with may come long after its first picture. */
const REST = 60_000;
/** In ms. For longer nobody is kept waiting. */
const BREATH = 10;

const TOO_NEW =
  'Your project was saved by a newer version of the app. Update the app to open it. Nothing has been written over it.';
const DAMAGED = 'Your saved project is damaged and cannot be opened. Nothing has been written over it.';
const ABSENT = { ok: true, source: 'absent', recovered: 0, dropped: [] } as const;

/** A full disk has no room for a mark or a copy, and must keep the project neither from opening nor from being saved. */
const inVain = (error: unknown) => console.warn('[live]', error);

const changesIn = (rows: readonly BranchRow[], count: number) =>
  rows.slice(0, count).filter((row) => !isFollow(row)).length;

/** Whether it is still what the user's last named file holds, with so many rows on it. */
const isFiled = ({ save, rows }: Stored, count: number): boolean => save.marked && changesIn(rows, count) === 0;

let busySince = 0;
/** Lets in what waits, edits above all, where a large project takes its time. */
async function breathe(): Promise<void> {
  if (Date.now() - busySince < BREATH) return;
  await new Promise((over) => setTimeout(over));
  busySince = Date.now();
}

const refused = (detail: string): SaveAnswer => ({ ok: false, refused: true, detail });
const failed = (detail: string): SaveAnswer => ({ ok: false, refused: false, detail });

export class LiveFile {
  paused = false;
  /** Whether the run before ended well; known before anything is read. */
  cleanEnd = true;
  /** How many starts in a row have broken off before all had come to rest; known before anything is read. */
  brokenStarts = 0;
  /** Their number if this start breaks off too. */
  onStarts: (broken: number) => void = () => {};
  readonly opened = Database.open();
  readonly copies = new Copies(this.opened);
  /** Whether the file has been looked at, and is still ours: then it may be written to. */
  owns = false;
  /** Another tab has the project, and this one ends. */
  onLost: () => void = () => {};
  /** Loads and saves, one after another. */
  private turn: Promise<unknown>;
  private database: Database | null = null;
  private pen: Pen | null = null;
  private log: Log | null = null;
  private isGiven = false;
  private installing = false;
  private failure = '';
  /** The newest save that reads, where it lies, and whether there is no newer one that does not. */
  private newest: Save | null = null;
  private place: Place = 'newest';
  private intact = false;
  /** The highest number a save has had. */
  private number = 0;
  /** The newest row of the log when the latest save began. */
  private begun = 0;
  /** What did not load: kept aside before it is written over. */
  private unread: (KeptProject & { readonly kind: 'unread' | 'restless' })[] = [];
  private hasAsked = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private due = Infinity;

  /** A tab that a browser opens behind another takes nothing from that one before it is `seen`. */
  constructor(
    private readonly store: ProjectStore,
    seen: Promise<void> = Promise.resolve(),
  ) {
    const taken = seen.then(() => takeProject(() => void this.inTurn(() => this.lose()).catch(inVain)));
    this.turn = Promise.all([this.opened, taken]).then(([database, hold]) => {
      if (!hold) {
        this.onLost();
        // Nothing that is asked of this tab may touch the file.
        return new Promise(() => {});
      }
      this.isGiven = hold.isGiven;
      this.database = database;
      if (!database) return;
      this.pen = new Pen(database, hold.at);
      this.log = new Log(this.pen, () => void this.inTurn(() => this.robbed()).catch(inVain));
    });
    store.onChange((change) => this.follow(change));
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = this.turn.then(work);
    this.turn = done.catch(() => {});
    return done;
  }

  // Loading

  load(): Promise<Answer> {
    return this.inTurn(async () => {
      await this.pen?.take().catch(inVain);
      const broken = this.isGiven ? 0 : this.brokenStarts;
      if (broken >= BROKEN_STARTS && !this.hasAsked && (await this.setAside())) return { ok: false, error: 'restless' };
      this.onStarts(broken + 1);
      setTimeout(() => this.onStarts(0), REST);
      return this.open();
    });
  }

  /** To read the project may be what broke the starts before. It is kept as it lies there, should another take its place. */
  private async setAside(): Promise<boolean> {
    const { database, log } = this;
    this.hasAsked = true;
    if (!database || !log) return false;
    const { saves, last } = await storedIn(database);
    for await (const { save, rows } of saves) {
      if (!isWhole(save)) continue;
      log.last = Math.max(last, save.row);
      this.number = save.number;
      this.owns = true;
      this.unread = [{ text: save.text, at: save.at, rows, kind: 'restless' }];
      return true;
    }
    return false;
  }

  private async open(): Promise<Answer> {
    const found = await this.find();
    // Until the file has been looked at nothing may be written to it.
    this.owns = true;
    if (!('document' in found)) return found;
    const { save, rows } = found;
    const newest = replayed(found.document, rows);
    const changes = changesIn(rows, newest.rows);
    const recovered = this.cleanEnd || this.isGiven ? 0 : changes;
    if (recovered) await this.copies.keep(save, 'recovery').catch(inVain);
    const whole = this.install(found, newest);
    return { ok: true, source: whole ? found.source : 'previous', recovered, dropped: newest.loaded.dropped };
  }

  /** Answers whether that is all there was. */
  private install(found: Found, newest: ReturnType<typeof replayed>): boolean {
    const { save, rows } = found;
    const { loaded, rows: count } = newest;
    this.installing = true;
    this.store.install(loaded, { kind: 'load' }, isFiled(found, count) ? undefined : null);
    this.installing = false;
    this.begun = save.row;
    const whole = count === (this.log?.last ?? 0) - save.row;
    this.log?.holds(save.row + count, this.store.project);
    void this.log?.cut().catch(inVain);
    // Of two saves both have to read.
    if (!(whole && this.intact)) this.saveIn(0);
    else if (changesIn(rows, count)) this.saveIn(LOG_AGE);
    return whole;
  }

  /** Reads what is there and installs nothing. */
  verify() {
    return this.inTurn(async () => {
      const found = await this.find();
      if (!('document' in found)) return found;
      return { ok: true, source: found.source, recovered: 0, dropped: found.document.dropped };
    });
  }

  private async find(): Promise<Found | Refused | typeof ABSENT> {
    const { database, log } = this;
    if (!database || !log) return ABSENT;
    const { saves, last } = await storedIn(database);
    log.last = Math.max(log.last, last);
    this.unread = [];
    this.intact = false;
    let refusal: Refused | null = null;
    for await (const stored of saves) {
      const { place, source, save, rows } = stored;
      this.number = Math.max(this.number, save.number);
      log.last = Math.max(log.last, save.row);
      const document = this.read(save);
      if (document.ok) {
        this.newest = save;
        this.place = place;
        this.intact = source === 'current';
        if (changesIn(rows, rows.length)) log.changed = log.last;
        return { ...stored, document };
      }
      refusal ??= document;
      if (save.text) this.unread.push({ text: save.text, at: save.at, rows, kind: 'unread' });
      // An older save beside a newer app's would take the musician back without a word.
      if (document.error === 'tooNew') break;
    }
    if (!refusal) return ABSENT;
    const { error, detail } = refusal;
    return { ok: false, error, message: error === 'tooNew' ? TOO_NEW : DAMAGED, detail };
  }

  private read(save: Save): Loaded | Refused {
    if (isWhole(save)) return this.store.readDocument(save.text);
    return { ok: false, error: 'corrupt', message: DAMAGED, detail: 'The check sum does not match.' };
  }

  // Saving

  /** Answers when the next start will find what stands here now; one that is verified outlives a power cut too. */
  async save(
    verify = false,
    durability: IDBTransactionDurability = verify ? 'strict' : 'relaxed',
  ): Promise<SaveAnswer> {
    const { store } = this;
    if (!store.installed) return refused('There is no project yet.');
    if (this.paused) return refused('Saving is paused.');
    store.takeIn();
    return this.inTurn(() => this.write(verify, durability)).catch((error) => failed(storageTrouble(error)));
  }

  private async write(verify: boolean, durability: IDBTransactionDurability): Promise<SaveAnswer> {
    const { database, log } = this;
    if (!database || !log) return failed(UNSAVED.storageless);
    if (!this.owns) return refused('Another tab has the project.');
    const wait = await this.canWait(log, verify, durability === 'strict');
    if (wait) this.saveIn(wait);
    if (wait === null) {
      try {
        for (const project of this.unread) await this.copies.keep(project, project.kind);
        // What broke the starts before is out of the way.
        if (this.unread.length) this.onStarts(0);
        this.unread = [];
        log.bringBack(this.store.settled, this.store.counters);
        await this.put(log, durability);
      } catch (error) {
        if (!(error instanceof Robbed)) {
          if (this.isNew) await log.withdraw().catch(inVain);
          // What comes now stands where that was.
          this.begun = Math.min(this.begun, log.last);
          throw error;
        }
        await this.robbed();
        return this.write(verify, durability);
      }
      this.intact = !verify || (await this.readsBack());
      if (!this.intact) return failed('It reads otherwise.');
    }
    this.failure = '';
    return { ok: true };
  }

  /** No save holds this project yet: a power cut would bring back another one. */
  private get isNew(): boolean {
    return !this.newest || this.log?.isNew === true;
  }

  private async readsBack(): Promise<boolean> {
    return (await this.database?.readKept<Save>('saves', this.place))?.text === this.newest?.text;
  }

  /**
   * How long a start does well without another save, in ms, 0 where that holds until the next change. Null when one has to
   * be written now.
   */
  private async canWait(log: Log, verify: boolean, hurry: boolean): Promise<number | null> {
    const { newest, store } = this;
    if (!newest || this.isNew || !this.intact || !(await log.isWhole()) || !this.owns) return null;
    const changed = log.changed > newest.row;
    if (store.equalsSaved !== (newest.marked && !changed)) return null;
    if (!changed) return !verify || (await this.readsBack()) ? 0 : null;
    const wait = newest.at + newest.text.length / PACE - Date.now();
    return hurry || wait <= 0 ? null : wait;
  }

  private async put(log: Log, durability: IDBTransactionDurability): Promise<void> {
    const { newest, pen, store } = this;
    clearTimeout(this.timer);
    this.due = Infinity;
    await prepareTexts(store.settled, breathe);
    const text = store.saveProject();
    const project = store.settled;
    const row = log.close();
    this.begun = row;
    const marked = store.equalsSaved;
    const save: Save = { text, marked, row, number: this.number + 1, at: Date.now(), sum: sumOf(text) };
    await breathe();
    // What reads stays, with the log behind it.
    const place = otherPlace(this.place);
    const step = async (saves: IDBObjectStore) => {
      await asPromise(saves.put(save, place));
      // There are always two.
      if (!newest) await asPromise(saves.put(save, this.place));
      // Only behind that: a browser may keep this one although the other was refused.
      saves.put(place, LATEST);
    };
    await pen?.write('saves', step, this.isNew ? 'strict' : durability);
    this.newest = save;
    this.place = place;
    this.intact = true;
    this.number = save.number;
    const isFirst = !log.kept.project;
    log.holds(row, project);
    if (isFirst) this.logRest(log);
    // By itself, since the log must not wait behind a save. Nobody reads these rows again.
    const old = newest?.row ?? save.row;
    if (!old) return;
    const tidy = (rows: IDBObjectStore) => rows.delete(IDBKeyRange.bound(1, old));
    await pen?.write('log', tidy, 'relaxed').catch((error) => console.warn(error));
  }

  /** Our pen is not there any more: another tab has the project, or all that was stored may be gone. */
  private async robbed(): Promise<void> {
    if (!(await this.pen?.take())) return this.lose();
    this.newest = null;
    this.saveIn(0);
  }

  /** What the other tab did not find in the file becomes a copy. */
  private async lose(): Promise<void> {
    const { store, log, owns } = this;
    this.owns = false;
    if (!owns) return this.onLost();
    await log?.isWhole();
    const name = `tab ${Date.now()}`;
    store.takeIn();
    // A finger may be on its way meanwhile.
    for (let kept = log?.kept.project; !store.equalsSaved && !(kept && sameWork(kept, store.settled)); ) {
      kept = store.settled;
      await this.copies.keep({ text: documentText(kept, store.counters), at: Date.now() }, 'tab', name);
      store.takeIn();
    }
    this.onLost();
  }

  /** What has changed here while nothing could be logged. */
  private logRest(log: Log): void {
    const { project } = log.kept;
    const { settled, counters } = this.store;
    if (project && settled !== project) log.add(project, settled, counters);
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
    if (!this.log || !this.owns) return;
    if (this.isNew || this.log.changed > (this.newest?.row ?? 0)) void this.saveByItself('strict');
  }

  private follow({ savedBefore, savedAfter, origin }: Change): void {
    if (this.installing || savedBefore === savedAfter || !this.log || !this.owns) return;
    if (!this.log.kept.project) {
      // A file that did not open has no place for a change: a save has to come first.
      this.saveIn(0);
      return;
    }
    const replaces = origin.kind === 'load';
    this.log.add(savedBefore, savedAfter, this.store.counters, replaces);
    const { last, changed } = this.log;
    // The next start need not know more of a look than the log does.
    if (changed < last) return;
    this.saveIn(replaces || last - this.begun >= ROWS_PER_SAVE ? 0 : LOG_AGE);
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
  async importCopy(name: string): Promise<ImportAnswer> {
    const copy = await this.copies.read(name);
    const document = copy && this.store.readDocument(copy.text);
    if (!document?.ok) return { ok: false, error: 'unreadable', message: 'This copy cannot be read.' };
    const { loaded } = replayed(document, copy?.rows ?? []);
    this.store.install(loaded, { kind: 'load' }, null);
    await this.save();
    return { ok: true, kitId: null, dropped: loaded.dropped, lost: [] };
  }
}
