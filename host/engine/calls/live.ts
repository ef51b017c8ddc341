/** Keeping the project: the live file, copies kept aside, and the record of faults. */
import { playheadTrail } from '../../../vocabulary';
import type { Road } from '../../sound/transport/road';
import { answering, asJson } from '../door';
import { Incidents } from '../live/incidents';
import type { LiveFile } from '../live/live_file';
import type { ProjectStore } from '../store/store';

/**
 * Call this once per worker: each call adds its own pair of global listeners, and a second pair
 * would record every fault twice.
 */
export function liveActions(live: LiveFile, store: ProjectStore, road: Road) {
  const incidents = new Incidents(live.opened);
  // Nobody waits for the entry to be written; the callers are event listeners and a report from
  // the view. Whether music was playing is read from the newest frame, and a `playing` other than
  // 1 is noted as stopped.
  const record = (source: 'view' | 'engine', message: string, location: string, trace: string) => {
    const thread = source === 'view' ? 'page' : 'engine';
    const activity = playheadTrail(road.frame()).playing === 1 ? 'playing' : 'stopped';
    void incidents.add({ source, kind: 'error', message, location, thread, trace, activity });
  };
  // Code can throw or reject with a value that is no Error, and an Error may lack a stack; both
  // give an empty trace.
  const traceOf = (error: unknown) => (error instanceof Error ? (error.stack ?? '') : '');
  addEventListener('error', ({ message, filename, lineno, error }) =>
    record('engine', message, `${filename}:${lineno}`, traceOf(error)),
  );
  // A rejection event carries no file name or line, so the location stays empty.
  addEventListener('unhandledrejection', ({ reason }) => record('engine', String(reason), '', traceOf(reason)));
  return answering({
    persistSave: async (verify: boolean) => asJson(await live.save(verify)),
    persistVerify: async () => asJson(await live.verify()),
    persistLoad: async () => asJson(await live.load()),
    setPersistPaused: (paused: number) => {
      live.paused = paused === 1;
    },
    consumeSaveFailure: () => live.takeFailure(),
    // The live file is saved only when the store accepts the commit, and the answer waits for that
    // save.
    projectSaveCommitted: async () => {
      const ok = store.projectSaveCommitted();
      if (ok) await live.save();
      return asJson({ ok });
    },
    recoveryPins: () => live.copies.list(),
    recoveryDismiss: () => live.copies.discard(),
    recoveryPinImport: async (name: string) => asJson(await live.importCopy(name)),
    crashReportView: (message: string, location: string, trace: string) => record('view', message, location, trace),
    // No incident is answered with an empty text, which is not valid JSON: the caller has to test
    // for it before parsing.
    pendingIncident: async () => {
      const incident = await incidents.pending();
      return incident ? asJson(incident) : '';
    },
    incidentDismiss: (at: number) => incidents.dismiss(at),
  });
}
