/** Faults that nobody caught, kept durably until the user has been asked about them. */
import type { Incident } from '../../../vocabulary';
import type { Database } from './database';

/** None of these fails into its caller: reporting a fault must not make one. */
export class Incidents {
  private readonly started = Date.now();
  private readonly seen = new Set<string>();

  constructor(private readonly database: Promise<Database | null>) {}

  /** One of each source in a page's life: the first is the one that tells. */
  async add(incident: Omit<Incident, 'at'>): Promise<void> {
    if (this.seen.has(incident.source)) return;
    this.seen.add(incident.source);
    const at = Date.now();
    await this.write(({ incidents }) => incidents.put({ ...incident, at }, at));
  }

  /** The newest of an earlier run. */
  async pending(): Promise<Incident | null> {
    try {
      const all = (await (await this.database)?.readAll<Incident>('incidents')) ?? [];
      return all.flatMap(({ value }) => value ?? []).findLast(({ at }) => at < this.started) ?? null;
    } catch {
      return null;
    }
  }

  /** Ends it and every older one. */
  dismiss(at: number): Promise<boolean> {
    return this.write(({ incidents }) => incidents.delete(IDBKeyRange.upperBound(at)));
  }

  private async write(step: Parameters<Database['write']>[1]): Promise<boolean> {
    try {
      await (await this.database)?.write(['incidents'], step);
      return true;
    } catch (error) {
      console.warn('[report]', error);
      return false;
    }
  }
}
