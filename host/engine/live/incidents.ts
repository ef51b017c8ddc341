/** Faults that nobody caught, kept durably until the user has been asked about them. */
import type { Database } from './database';

export interface Incident {
  readonly at: number;
  readonly source: 'view' | 'engine';
  readonly kind: string;
  readonly message: string;
  readonly location: string;
  readonly thread: string;
  readonly trace: string;
  readonly activity: 'playing' | 'stopped' | '';
}

export class Incidents {
  private readonly started = Date.now();
  private readonly seen = new Set<string>();

  constructor(private readonly database: Promise<Database | null>) {}

  /** One of each source in a page's life: the first is the one that tells. */
  async add(incident: Omit<Incident, 'at'>): Promise<void> {
    if (this.seen.has(incident.source)) return;
    this.seen.add(incident.source);
    const at = Date.now();
    await (await this.database)?.write(['incidents'], ({ incidents }) => incidents.put({ ...incident, at }, at));
  }

  /** The newest of an earlier run. */
  async pending(): Promise<Incident | null> {
    const all = (await (await this.database)?.readAll<Incident>('incidents')) ?? [];
    return all.map(({ value }) => value).findLast(({ at }) => at < this.started) ?? null;
  }

  async dismiss(at: number): Promise<void> {
    await (await this.database)?.write(['incidents'], ({ incidents }) => incidents.delete(IDBKeyRange.upperBound(at)));
  }
}
