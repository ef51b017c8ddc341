/**
 * In which order calls are done. The main road does one call after another and answers in that order; long work has
 * lanes of its own, since progress, Stop and cancel must get through while it runs.
 */
import type { CallName } from '../../vocabulary';

const LANES = {
  stream: ['init', 'restart', 'reopenStream'],
  saves: ['persistSave', 'persistVerify'],
  files: ['fileSave', 'fileExportSize', 'fileImport', 'recoveryPinImport', 'fileOpen', 'fileOpenHeld', 'importSample'],
  previews: ['previewVoice', 'previewVoiceIntoNewTrack', 'previewProgramIntoStep', 'randomize', 'endPreview'],
  offline: [
    'offlineInit',
    'offlineDestroy',
    'offlineLoadProjectFromStore',
    'offlineStartSong',
    'offlineStartPattern',
    'offlineStartSongStem',
    'stemPlan',
    'stemsRelease',
    'offlineSetMasterBypass',
    'offlineMeasureTailFrames',
    'offlineSongLengthFrames',
    'offlineSetFadeOut',
    'offlineInitFd',
    'offlineRenderSpanToFd',
    'offlineCloseFd',
    'exportMidiToFd',
  ],
  pictures: ['previewRender', 'previewOscs', 'measureVoiceLevel'],
  waveforms: ['samplePeaks', 'sampleZeroCrossing', 'sampleOnsets'],
  facts: ['deviceInfo'],
  sharing: ['shareReport'],
} as const satisfies { readonly [lane: string]: readonly CallName[] };

/** A newer start takes the place of one that lasts: nobody waits for it. */
const AT_ONCE: ReadonlySet<string> = new Set<CallName>(['samplePreviewStart']);

const laneOf = new Map<string, string>();
for (const [lane, actions] of Object.entries(LANES)) for (const action of actions) laneOf.set(action, lane);

type Job = () => unknown;

/** One job after another. A job never throws: it settles its own call. */
class Lane {
  private readonly waiting: Job[] = [];
  private busy = false;

  take(job: Job): void {
    this.waiting.push(job);
    if (!this.busy) this.goOn();
  }

  private goOn(): void {
    this.busy = true;
    for (let job = this.waiting.shift(); job; job = this.waiting.shift()) {
      const result = job();
      if (result instanceof Promise) {
        void result.then(() => this.goOn());
        return;
      }
    }
    this.busy = false;
  }
}

export class Lanes {
  private readonly road = new Lane();
  private readonly lanes = new Map<string, Lane>();

  /** `note` remembers what a call is about as it is taken, and answers how to start it once its lane is free. */
  constructor(private readonly note: () => (start: Job) => unknown = () => (start) => start()) {}

  /** Every call is taken in its turn on the main road; one with a lane of its own then holds up that lane alone. */
  take(service: string, action: string, job: Job): void {
    if (AT_ONCE.has(action)) return void this.road.take(() => void job());
    const name = service === 'FileStorePlugin' ? service : laneOf.get(action);
    if (!name) return void this.road.take(job);
    const lane = this.lanes.get(name) ?? new Lane();
    this.lanes.set(name, lane);
    this.road.take(() => {
      const started = this.note();
      lane.take(() => started(job));
    });
  }
}
