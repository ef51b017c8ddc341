/** What goes along while a document is read: the ids it may keep, and a readable list of what could not be kept. */
import { ID_KINDS, type IdKind, type IdOf, type ItemId, idKindOf, idToWire, isId } from '../../../vocabulary';
import { ID_NUMBER_CEILING, type Ids } from './ids';
import type { Judge } from './reader';

const DROPPED_MAX = 100;

/** Names each loss by its place first: "Drums, Kick: second LFO on filterFreq". */
export class Repairs implements Judge {
  readonly lenient = true;
  private readonly found: string[] = [];
  private more = 0;
  private place: readonly string[] = [];

  wrong(what: string, found = `unusable ${what.slice(0, 40)}`): void {
    if (this.found.length >= DROPPED_MAX) this.more++;
    else this.found.push(this.place.length ? `${this.place.join(', ')}: ${found}` : found);
  }

  /** Reads something that lies at `place` within the present one. */
  at<T>(place: string, read: () => T): T {
    const outer = this.place;
    this.place = [...outer, place.slice(0, 60)];
    const result = read();
    this.place = outer;
    return result;
  }

  get dropped(): string[] {
    return this.more ? [...this.found, `and ${this.more} more`] : this.found;
  }
}

/** Hands out a document's own ids, each once. What has none, or one that is taken, gets a new one. */
export class Claims {
  private readonly taken = Object.fromEntries(ID_KINDS.map((kind) => [kind, new Set()])) as Record<IdKind, Set<number>>;
  private scanned = false;

  constructor(
    private readonly document: object,
    private readonly ids: Ids,
  ) {}

  claim<K extends IdKind>(kind: K, given: unknown): IdOf<K> {
    const taken = this.taken[kind];
    if (isId(kind, given)) {
      const number = Number(given.slice(kind.length));
      if (number < ID_NUMBER_CEILING && !taken.has(number)) {
        taken.add(number);
        this.ids.used(kind, number);
        return given;
      }
    }
    this.scan();
    const id = this.ids.mint(kind);
    taken.add(idToWire(id));
    return id;
  }

  /** A new id must not meet one that is still to be read. */
  private scan(): void {
    if (this.scanned) return;
    this.scanned = true;
    const open: unknown[] = [this.document];
    while (open.length) {
      const value = open.pop();
      if (typeof value === 'object' && value !== null) {
        for (const part of Object.values(value)) open.push(part);
      } else {
        const kind = idKindOf(value);
        if (kind && idToWire(value as ItemId) < ID_NUMBER_CEILING) this.ids.used(kind, idToWire(value as ItemId));
      }
    }
  }
}

/** Where a document's references lead: the first item that went by the given id. */
export class Leads<I extends string> {
  private readonly ways = new Map<unknown, I>();

  add(given: unknown, id: I): void {
    if (!this.ways.has(given)) this.ways.set(given, id);
  }

  to(given: unknown): I | undefined {
    return this.ways.get(given);
  }
}
