/** Keeping the project: the live file, copies kept aside, and the record of faults. */
import { playheadTrail } from '../../../vocabulary';
import type { Road } from '../../sound/transport/road';
import type { Actions } from '../door';
import { Incidents } from '../live/incidents';
import type { LiveFile } from '../live/live_file';
import type { ProjectStore } from '../store/store';

export function liveActions(live: LiveFile, store: ProjectStore, road: Road): Actions {
  const incidents = new Incidents(live.opened);
  const activity = () => (playheadTrail(road.frame()).playing ? 'playing' : 'stopped');
  addEventListener('error', ({ message, filename, lineno, error }) => {
    const location = `${filename}:${lineno}`;
    const trace = error instanceof Error ? (error.stack ?? '') : '';
    void incidents.add({
      source: 'engine',
      kind: 'error',
      message,
      location,
      thread: 'engine',
      trace,
      activity: activity(),
    });
  });
  return {
    persistSave: async (verify: boolean) => JSON.stringify(await live.save(verify)),
    persistVerify: async () => JSON.stringify(await live.verify()),
    persistLoad: async () => JSON.stringify(await live.load()),
    setPersistPaused: (paused: number) => {
      live.paused = paused === 1;
    },
    consumeSaveFailure: () => live.takeFailure(),
    projectSaveCommitted: async () => {
      const ok = store.projectSaveCommitted();
      if (ok) await live.save();
      return JSON.stringify({ ok });
    },
    recoveryPins: () => live.copies(),
    recoveryDismiss: () => live.discardCopies(),
    recoveryPinImport: async (name: string) => JSON.stringify(await live.importCopy(name)),
    crashReportView: (message: string, location: string, trace: string) =>
      incidents.add({ source: 'view', kind: 'error', message, location, thread: 'page', trace, activity: activity() }),
    pendingIncident: async () => {
      const incident = await incidents.pending();
      return incident ? JSON.stringify(incident) : '';
    },
    incidentDismiss: async (at: number) => {
      await incidents.dismiss(at);
      return true;
    },
  };
}
