/** The stream's actions. */
import { answering } from '../door';
import type { Stream } from '../stream';

export const streamActions = (stream: Stream) =>
  answering({
    init: () => stream.open(),
    configure: (mode: number, sharing: number, bursts: number, rate: number) =>
      stream.configure(mode, sharing, bursts, rate),
    restart: () => stream.restart(),
    reopenStream: () => stream.restart(),
    shutdown: () => stream.close(),
    getStats: () => stream.stats(),
    // The door registers the listener before it runs this, and drops whatever it returns.
    setStatsListener: () => stream.greet(),
    // Only 1 passes true; 0 or any other number passes false.
    setStreamPaused: (paused: number) => stream.setPaused(paused === 1),
    // `void` drops the result, so the call is answered with null at once, not after the drain.
    requestStreamPause: () => void stream.pauseWhenDrained(),
    setAudioOutputKey: (key: string) => stream.pick(key),
    audioOutputs: () => stream.outputsAnswer(),
  });
