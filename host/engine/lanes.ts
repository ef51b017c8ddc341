/**
 * In which order calls are done. The main road does one call after another and answers in that order; long work has
 * lanes of its own, since progress, Stop and cancel must get through while it runs.
 */
export const LANES = {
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
  samplePreview: ['samplePreviewStart'],
  sharing: ['shareReport'],
} as const;

const laneOf = new Map<string, string>();
for (const [lane, actions] of Object.entries(LANES)) for (const action of actions) laneOf.set(action, lane);

type Job = () => unknown;

export class Lanes {
  private readonly tails = new Map<string, Promise<unknown>>();
  private readonly waiting: Job[] = [];
  private busy = false;

  /** Does `job` in the lane of its action. A job never throws: it settles its own call. */
  take(service: string, action: string, job: Job): void {
    const lane = service === 'FileStorePlugin' ? service : laneOf.get(action);
    if (lane) {
      const tail = this.tails.get(lane);
      // The first of a lane starts in this turn: it sees the project as it stands where the call was taken.
      this.tails.set(lane, tail ? tail.then(job) : Promise.resolve(job()));
      return;
    }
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
