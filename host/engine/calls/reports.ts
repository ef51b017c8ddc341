/**
 * Problem reports: what is known of the device, the report's text, and its way out. None of these may fail: they are
 * asked when something else already has.
 */
import { attempt } from '../../../vocabulary';
import { answering, asJson, type Door } from '../door';
import type { Documents } from '../files/documents';
import { MemoryWriter } from '../files/memory';
import { isRecord } from '../store/reader';
import type { ProjectStore } from '../store/store';

const REPORT_VERSION = 1;
const MB = 2 ** 20;

const megabytes = (bytes = 0) => Math.round(bytes / MB);

/** How big the project is, and nothing of what is in it. */
function sizeOf(store: ProjectStore): object | null {
  const { project, installed } = store;
  if (!installed) return null;
  const tracks = Object.values(project.kits).reduce((count, { order }) => count + order.length, 0);
  return {
    kits: project.kitIndex.length,
    tracks,
    patterns: project.patterns.length,
    songRows: project.song.length,
    sounds: project.samples.length,
    bytes: new Blob([store.saveProject()]).size,
  };
}

/** A part that fails is left out of the report. */
const leftOut = (error: unknown) => console.warn('[report]', error);

export function reportActions(store: ProjectStore, documents: Documents, door: Door) {
  async function projectFile(): Promise<File> {
    const out = new MemoryWriter();
    const saved = await documents.copy(out);
    if (!saved.ok) throw new Error(saved.message);
    return new File([out.bytes], 'project.pelmatra-project', { type: 'application/vnd.pelmatra.project' });
  }

  return answering({
    // A browser keeps no record of how a page ended, and restores no backup.
    lastExitReason: () => null,
    takeRestoreNotice: () => asJson({ restored: false, madeAt: null }),

    deviceInfo: async () => {
      const { userAgent, language, deviceMemory = 0 } = navigator as WorkerNavigator & { deviceMemory?: number };
      const nothing = () => null;
      const [screen, storage] = await Promise.all([
        door.ask('screenFacts').catch(nothing),
        navigator.storage?.estimate?.().catch(nothing),
      ]);
      const { usage, quota = 0 } = storage ?? {};
      return {
        platform: 'web',
        appVersion: import.meta.env.ABOUT_VERSION ?? '',
        userAgent,
        language,
        screen,
        memoryGb: deviceMemory,
        storageUsedMb: megabytes(usage),
        storageFreeMb: megabytes(quota - (usage ?? 0)),
      };
    },

    buildReport: (text: string) => {
      const given: unknown = attempt(() => JSON.parse(text), leftOut);
      const { incident, description, ...facts } = isRecord(given) ? given : {};
      const report = {
        version: REPORT_VERSION,
        ...(description ? { description } : {}),
        ...(incident ? { incident } : {}),
        ...facts,
        project: attempt(() => sizeOf(store), leftOut),
      };
      return JSON.stringify(report, null, 2);
    },

    shareReport: async (mode: string, text: string, includeProject: boolean) => {
      try {
        const project = includeProject ? await projectFile() : null;
        return await door.ask('deliverReport', { mode: mode === 'email' ? 'email' : 'share', text, project });
      } catch (error) {
        console.warn('[report]', error);
        return false;
      }
    },
  });
}
