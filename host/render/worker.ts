/** The render worker's entry: does what the engine worker asks of the studio, short jobs in between the long one. */
import { memoryIn } from '../sound/samples';
import { type Ask, type JobName, Studio, type Told } from '../sound/studio';
import { tools } from './tools';

const bell = new MessageChannel();
/** Several jobs may rest at a time, and each goes on. */
const resting: (() => void)[] = [];
bell.port1.onmessage = () => resting.shift()?.();

/** A message to ourselves comes behind all that have arrived by now. */
const listen = () =>
  new Promise<void>((done) => {
    resting.push(done);
    bell.port2.postMessage(null);
  });
const studio = new Studio(listen, tools);

const JOBS: Readonly<Record<JobName, true>> = {
  takeSound: true,
  offerSound: true,
  buildSound: true,
  hearFile: true,
  endHearing: true,
  previewRender: true,
  previewOscs: true,
  measureVoiceLevel: true,
  open: true,
  close: true,
  armSong: true,
  armStem: true,
  armPattern: true,
  setBypass: true,
  render: true,
  played: true,
  cancel: true,
};

addEventListener('message', async ({ data: [id, name, args] }: MessageEvent<Ask>) => {
  try {
    if (!Object.hasOwn(JOBS, name)) throw new Error(`The studio knows no "${name}".`);
    const value = await (studio[name] as (...args: readonly unknown[]) => unknown)(...args);
    postMessage([id, value, null] satisfies Told, { transfer: memoryIn(value) });
  } catch (error) {
    postMessage([id, null, error instanceof Error ? error.message : String(error)] satisfies Told);
  }
});
