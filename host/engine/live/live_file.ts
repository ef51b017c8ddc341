/**
 * The live project on this device: the newest save, the one before it, a log of what has changed since, and copies kept
 * aside. A closed or killed tab loses nothing; a file that does not read is never written over unkept. Of several tabs
 * one writes, and whoever comes to the file later goes on from its newest state.
 */
import {
  type LiveFile as Answer,
  type ImportAnswer,
  type LiveFileNews,
  type Project,
  type StartPhase,
  UNSAVED,
} from '../../../vocabulary';
import { storageTrouble } from '../files/file_store';
import { type BranchRow, isFollow } from '../store/branches';
import type { Loaded, Refused } from '../store/load';
import { sameWork } from '../store/saved_mark';
import { type Change, ProjectStore, replayed } from '../store/store';
import { documentText } from '../store/texts';
import { Copies, type KeptProject } from './copies';
import { asPromise, Database } from './database';
import { Log } from './log';
import { Owner, pause } from './owner';
import { Pen, Robbed } from './pen';
import { isWhole, type Save, type Stored, storedIn, sumOf } from './saves';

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
/** In ms. A tab that has slept through its loss hears of it from the browser a moment after it wakes up. */
const LATE_WORD = 250;

const TOO_NEW =
  'Your project was saved by a newer version of the app. Update the app to open it. Nothing has been written over it.';
const DAMAGED = 'Your saved project is damaged and cannot be opened. Nothing has been written over it.';
const NO_ROOM_ASIDE =
  'The app has closed twice in a row while it opened your project, and there is no room left to put that aside. ' +
  'Nothing has been written over it.';
const OVERTAKEN = 'Another tab had gone on with the project: its newest state stands here now.';
const ABSENT = { ok: true, source: 'absent', recovered: 0, dropped: [] } as const;

/** A full disk has no room for a mark or a copy, and must keep the project neither from opening nor from being saved. */
const inVain = (error: unknown) => console.warn('[live]', error);

const changesIn = (rows: readonly BranchRow[], count: number) =>
  rows.slice(0, count).filter((row) => !isFollow(row)).length;

/** Whether it is still what the user's last named file holds, with so many rows on it. */
const isFiled = ({ save, rows }: Stored, count: number): boolean => save.marked && changesIn(rows, count) === 0;

/** Whether there is only what a start that put the project aside has begun with. */
function isEmpty({ text }: Save, rows: readonly BranchRow[]): boolean {
  const store = new ProjectStore();
  store.loadProject('null');
  return changesIn(rows, rows.length) === 0 && text === store.saveProject();
}

const refused = (detail: string): SaveAnswer => ({ ok: false, refused: true, detail });
const failed = (detail: string): SaveAnswer => ({ ok: false, refused: false, detail });

export class LiveFile {
  paused = false;
  /** Whether the run before ended well; known before anything is read. */
  cleanEnd = true;
  /** How many starts in a row have broken off before all had come to rest; known before anything is read. */
  brokenStarts = 0;
  /** How the start goes where the file is ours. */
  onStart: (phase: StartPhase) => void = () => {};
  readonly opened = Database.open();
  readonly copies = new Copies(this.opened);
  readonly owner = new Owner();
  /** Whether this tab writes the file. */
  owns = false;
  onNews: (news: LiveFileNews) => void = () => {};
  /** Who is to answer other tabs while this thread is busy; 0 for nobody. */
  onOwner: (name: number) => void = () => {};
  /** Loads and saves, one after another. */
  private turn: Promise<unknown>;
  private database: Database | null = null;
  private pen: Pen | null = null;
  private log: Log | null = null;
  private installing = false;
  private failure = '';
  /** The newest save that reads, and whether it stands in the newest one's place. */
  private newest: Save | null = null;
  private intact = false;
  /** The highest number a save has had. */
  private number = 0;
  /** And the one that it had when the start found nothing that reads, and said so. */
  private unreadable = 0;
  /** A newer version of the app has gone on with the project: this one keeps its hands off until the page is loaded anew. */
  private outdated = false;
  /** The newest row of the log when the latest save began. */
  private begun = 0;
  /** What did not load: kept aside before it is written over. */
  private unread: KeptProject[] = [];
  /** Another project has come here, and the file has heard nothing of it. */
  private replaces = false;
  /** How often the file has come to this tab, or its newest state. */
  private reign = 0;
  /** The latest reign that put another tab's newer state in the place of ours. */
  private overtaken = 0;
  /** What this tab has changed while another had the file, as its copy holds it. */
  private stray: { readonly name: string; readonly project: Project } | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private due = Infinity;

  constructor(private readonly store: ProjectStore) {
    this.turn = Promise.all([this.opened, this.owner.decided]).then(([database]) => {
      this.database = database;
      if (!database) return;
      this.pen = new Pen(database);
      this.log = new Log(this.pen, () => {
        this.owns = false;
        this.saveIn(LATE_WORD);
        this.keepStraySoon();
      });
    });
    this.owner.onTurn = () => this.followOwner();
    this.owner.onDiscarded = () => {
      if (!this.owns) this.keepStraySoon();
    };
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
      if (this.owner.isOwner) await this.pen?.take().catch(inVain);
      const { isOwner } = this.owner;
      if (!isOwner) return this.open(false);
      this.onStart('begun');
      try {
        const aside = this.brokenStarts >= BROKEN_STARTS && (await this.putAside());
        return aside || (await this.open(true));
      } finally {
        this.onStart('in');
        setTimeout(() => this.onStart('atRest'), REST);
      }
    });
  }

  private async open(isOwner: boolean): Promise<Answer> {
    const found = await this.find();
    // Until the file has been looked at nothing may be written to it.
    this.owns = isOwner && this.owner.isOwner;
    if (!('document' in found)) {
      this.unreadable = this.number;
      return found;
    }
    const { save, rows } = found;
    const newest = replayed(found.document, rows);
    const changes = changesIn(rows, newest.rows);
    const recovered = this.cleanEnd || this.owner.isGiven || !this.owns ? 0 : changes;
    if (recovered) await this.copies.keep(save, 'recovery').catch(inVain);
    const whole = this.install(found, newest);
    return { ok: true, source: whole ? found.source : 'previous', recovered, dropped: newest.loaded.dropped };
  }

  /**
   * The project becomes a copy as it lies there, since to read it may be what broke the starts before, and the app goes on
   * with an empty one. Null when there is none to blame.
   */
  private async putAside(): Promise<Answer | null> {
    const { database, log } = this;
    if (!database || !log) return null;
    const { saves, last } = await storedIn(database);
    for await (const { save, rows } of saves) {
      if (!isWhole(save)) continue;
      if (isEmpty(save, rows)) return null;
      log.last = Math.max(last, save.row);
      this.number = save.number;
      this.owns = this.owner.isOwner;
      const project = { text: save.text, at: save.at, rows };
      this.unread = [project];
      try {
        await this.copies.keep(project, 'restless');
        this.unread = [];
        this.store.loadProject('null');
        await this.put(log, 'strict');
        return { ok: true, source: 'current', recovered: 0, dropped: [], aside: true };
      } catch (error) {
        return { ok: false, error: 'corrupt', message: NO_ROOM_ASIDE, detail: storageTrouble(error) };
      }
    }
    return null;
  }

  /** Answers whether that is all there was. */
  private install(found: Found, newest: ReturnType<typeof replayed>): boolean {
    const { save, rows } = found;
    const { loaded, rows: count } = newest;
    this.installing = true;
    this.store.install(loaded, { kind: 'load' }, isFiled(found, count) ? undefined : null);
    this.installing = false;
    this.replaces = false;
    this.begun = save.row;
    const whole = count === (this.log?.last ?? 0) - save.row;
    this.knows(save.row + count, this.store.project);
    // Of two saves both have to read.
    if (this.owns && !(whole && this.intact)) this.saveIn(0);
    else if (this.owns && changesIn(rows, count)) this.saveIn(LOG_AGE);
    return whole;
  }

  /** The file holds this project, up to that row. */
  private knows(row: number, project: Project): void {
    this.log?.holds(row, project);
    if (this.owner.isOwner) void this.log?.cut().catch(inVain);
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
      const { source, save, rows } = stored;
      this.number = Math.max(this.number, save.number);
      log.last = Math.max(log.last, save.row);
      const document = this.read(save);
      if (document.ok) {
        this.newest = save;
        this.intact = source === 'current';
        if (changesIn(rows, rows.length)) log.changed = log.last;
        return { ...stored, document };
      }
      refusal ??= document;
      if (save.text) this.unread.push({ text: save.text, at: save.at, rows });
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
    const { store, reign } = this;
    if (!store.installed) return refused('There is no project yet.');
    if (this.paused) return refused('Saving is paused.');
    store.takeIn();
    return this.inTurn(() => this.write(reign, verify, durability)).catch((error) => failed(storageTrouble(error)));
  }

  /** `reign` is that of the call: what stood here then may have had to go since. */
  private async write(reign: number, verify: boolean, durability: IDBTransactionDurability): Promise<SaveAnswer> {
    const { database, log } = this;
    if (!database || !log) return failed(UNSAVED.storageless);
    if (!this.owns) {
      if (this.outdated || !(await this.owner.reach())) {
        this.keepStraySoon();
        return failed(this.outdated || this.owner.isOutdated ? UNSAVED.outdated : UNSAVED.elsewhere);
      }
      await this.takeOver();
    }
    if (reign < this.overtaken) return refused(OVERTAKEN);
    if (!this.owns) return failed(UNSAVED.elsewhere);
    const wait = await this.canWait(log, verify, durability === 'strict');
    if (wait) this.saveIn(wait);
    if (wait === null) {
      try {
        for (const project of this.unread) await this.copies.keep(project, 'unread');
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
        this.owns = false;
        this.keepStraySoon();
        await pause(LATE_WORD);
        return this.write(reign, verify, durability);
      }
      this.intact = !verify || (await this.readsBack());
      if (!this.intact) return failed('It reads otherwise.');
    }
    this.failure = '';
    await this.dropStray().catch(inVain);
    return { ok: true };
  }

  /** No save holds this project yet: a power cut would bring back another one. */
  private get isNew(): boolean {
    return !this.newest || this.replaces || this.log?.isNew === true;
  }

  private async readsBack(): Promise<boolean> {
    return (await this.database?.readKept<Save>('saves', 'newest'))?.text === this.newest?.text;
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
    const text = store.saveProject();
    const project = store.settled;
    const row = log.close();
    this.begun = row;
    const marked = store.equalsSaved;
    const save: Save = { text, marked, row, number: this.number + 1, at: Date.now(), sum: sumOf(text) };
    const step = async (saves: IDBObjectStore) => {
      // What reads is pushed back, with the log behind it, never a damaged one. There are always two.
      await asPromise(saves.put(newest ?? save, 'previous'));
      // Only behind that: a browser may keep this one although the other was refused.
      saves.put(save, 'newest');
    };
    await pen?.write('saves', step, this.isNew ? 'strict' : durability);
    this.newest = save;
    this.intact = true;
    this.number = save.number;
    if (this.owns) this.replaces = false;
    const isFirst = !log.kept.project;
    log.holds(row, project);
    if (isFirst) this.logRest(log);
    // By itself, since the log must not wait behind a save. Nobody reads these rows again.
    const old = newest?.row ?? save.row;
    if (!old) return;
    const tidy = (rows: IDBObjectStore) => rows.delete(IDBKeyRange.bound(1, old));
    await pen?.write('log', tidy, 'relaxed').catch((error) => console.warn(error));
  }

  // Several tabs

  /** The browser has given the file to this tab, or to another one. */
  private followOwner(): void {
    const { isOwner, name } = this.owner;
    this.onOwner(isOwner ? name : 0);
    if (!isOwner) this.owns = false;
    const follow = isOwner ? () => this.takeOver() : () => this.stepBack();
    void this.inTurn(follow).catch((error) => this.noteFailure(storageTrouble(error)));
  }

  /** Another tab has taken the file while this one slept: it may be asleep itself by now. */
  private async stepBack(): Promise<void> {
    if (this.outdated) return;
    if (this.log && !this.owns && this.store.installed) await this.catchUp(this.log);
    await this.owner.reach();
  }

  /** The file was another tab's until now. */
  private async takeOver(): Promise<void> {
    const { store, log, pen, owner } = this;
    // Before the first load there is nothing here that could differ.
    if (!log || !pen || this.owns || !store.installed || !owner.isOwner) return;
    await pen.take();
    const taken = await this.catchUp(log);
    const copied = !taken && (await this.keepOusted(log.kept.project));
    if (!taken) this.reign++;
    this.owns = owner.isOwner;
    if (!this.owns) return;
    owner.spare = true;
    this.logRest(log);
    if (!taken) this.onNews({ taken, copied });
  }

  /**
   * Another project has come here while the file was another tab's: what that one kept becomes a copy, unless a file of
   * the user's holds it.
   */
  private async keepOusted(known: Project | null): Promise<boolean> {
    const { log, newest, store } = this;
    if (!known || !this.replaces || !this.hasStrayed(known)) return false;
    if (newest?.marked && !log?.changed) return false;
    await this.copies.keep({ text: documentText(known, store.counters), at: newest?.at ?? Date.now() }, 'tab');
    return true;
  }

  /** What has changed here while nothing could be logged. */
  private logRest(log: Log): void {
    const { project } = log.kept;
    const { settled, counters } = this.store;
    if (!project) this.saveIn(0);
    if (!project || settled === project) return;
    log.add(project, settled, counters, this.replaces);
    if (this.replaces) this.saveIn(0);
    this.replaces = false;
  }

  /** Goes on from the file's newest state where that has moved since we knew it; our own changes become a copy. */
  private async catchUp(log: Log): Promise<boolean> {
    const { store } = this;
    const { project } = log.kept;
    this.replaces ||= log.isUnheard;
    log.forget();
    const found = await this.find();
    if (!('document' in found)) {
      if ('error' in found && found.error === 'tooNew' && this.number !== this.unreadable) return this.retire(project);
      return false;
    }
    const newest = replayed(found.document, found.rows);
    const known = project && store.readDocument(documentText(project, store.counters));
    if (project && known?.ok && sameWork(known.project, newest.loaded.project)) {
      this.knows(found.save.row + newest.rows, project);
      // The other tab may have written it to a file; what this one has written since counts for more.
      if (isFiled(found, newest.rows) && !this.replaces && !store.equalsSaved) store.mark.set(project);
      return false;
    }
    // A finger may be on its way meanwhile.
    do await this.keepStray(project);
    while (this.needsCopy(project) && this.stray?.project !== store.settled);
    const copied = this.stray !== null;
    this.stray = null;
    this.install(found, newest);
    this.overtaken = ++this.reign;
    this.onNews({ taken: true, copied });
    return true;
  }

  private async retire(known: Project | null): Promise<never> {
    this.outdated = true;
    this.owner.resign();
    this.onOwner(0);
    await this.keepStray(known).catch(inVain);
    this.onNews({ taken: false, copied: false, outdated: true });
    throw new Error(UNSAVED.outdated);
  }

  /** What is changed here while the file is another tab's becomes a copy, which goes again when the file holds it. */
  private async keepStray(known = this.log?.kept.project ?? null): Promise<void> {
    const { store, stray, owner, reign } = this;
    if (!store.installed) return;
    if (!this.needsCopy(known)) return this.dropStray();
    store.takeIn();
    const kept = { name: stray?.name ?? `tab ${owner.name} ${reign}`, project: store.settled };
    // Any tab may have discarded all copies since.
    if (stray?.project === kept.project && (await this.copies.read(kept.name))) return;
    await this.copies.keep({ text: documentText(kept.project, store.counters), at: Date.now() }, 'tab', kept.name);
    // Since then the file may have come here, and the copy be all that is left of this.
    if (reign === this.reign) this.stray = kept;
  }

  private async dropStray(): Promise<void> {
    const { stray } = this;
    this.stray = null;
    if (stray) await this.copies.drop(stray.name);
  }

  /** This page may end at any moment. */
  private keepStraySoon(): void {
    void this.keepStray().catch(inVain);
  }

  /** Nobody misses an empty project, or one that a file of the user's holds. */
  private needsCopy(known: Project | null): boolean {
    return this.hasStrayed(known) && !this.store.equalsSaved;
  }

  /** Whether there are changes here that the file, as we knew it, does not hold. */
  private hasStrayed(known: Project | null): boolean {
    const { store } = this;
    store.takeIn();
    return known ? !sameWork(known, store.settled) : !store.equalsSaved;
  }

  /** A tab that is only looked at shows the newest state; one with changes of its own holds on to them. */
  pageShown(): void {
    const { log, store } = this;
    if (this.owns || this.outdated || !log || !store.installed) return;
    const strayed = this.hasStrayed(log.kept.project);
    if (strayed) this.keepStraySoon();
    const look = strayed ? () => this.owner.reach() : () => this.stepBack();
    void this.inTurn<unknown>(look).catch((error) => console.warn('[live]', error));
  }

  /** A save that nobody asked for; its failure waits until the view asks. */
  private async saveByItself(durability?: IDBTransactionDurability): Promise<void> {
    const answer = await this.save(false, durability);
    if (!answer.ok && !answer.refused) this.noteFailure(answer.detail);
  }

  private noteFailure(detail: string): void {
    this.failure = detail;
    // On a full disk the file could not be taken up, and nothing else may happen here that would try again.
    if (this.owner.isOwner && !this.owns) this.saveIn(LOG_AGE);
  }

  takeFailure(): string {
    const { failure } = this;
    this.failure = '';
    return failure;
  }

  /** The page is leaving or hidden: what is in the log is safe, this makes the next start quick. */
  pageHidden(): void {
    this.store.takeIn();
    if (!this.log) return;
    if (!this.owns) this.keepStraySoon();
    else if (this.isNew || this.log.changed > (this.newest?.row ?? 0)) void this.saveByItself('strict');
  }

  private follow({ savedBefore, savedAfter, origin }: Change): void {
    if (this.installing || savedBefore === savedAfter || !this.log) return;
    if (!this.owns) {
      if (origin.kind === 'load') this.replaces = true;
      if (this.owner.isOwner) this.saveIn(0);
      return;
    }
    this.owner.spare = false;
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

  /** Answers how many there were. What stands in another tab, and nowhere else, is a copy again at once. */
  async discardCopies(): Promise<number> {
    const count = await this.copies.discard();
    this.owner.say('discarded');
    return count;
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
