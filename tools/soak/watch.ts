// What an open page holds on to: its own memory, and that of its workers and the audio thread, which the page cannot see.

import type { Page } from 'playwright-core';

export interface Held {
  /** Bytes in use after a collection. */
  readonly page: number;
  readonly workers: number;
  readonly audio: number;
  readonly nodes: number;
  readonly listeners: number;
}

interface Target {
  readonly session: string;
  readonly type: string;
}

/**
 * Sets up the session once and returns the function that measures. Each call collects garbage
 * first, so two readings can be compared without what was merely waiting to be freed.
 */
export async function watch(page: Page): Promise<() => Promise<Held>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  let targets: readonly Target[] = [];
  // Replies from a worker arrive as events, not as the result of the send, so each question waits
  // here under its id.
  const waiting = new Map<number, { session: string; done: (result: { usedSize: number }) => void }>();
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    targets = [...targets, { session: sessionId, type: targetInfo.type }];
  });
  session.on('Target.detachedFromTarget', ({ sessionId }) => {
    targets = targets.filter((one) => one.session !== sessionId);
    // A target that is gone cannot answer. Its open questions resolve with 0 bytes, or the
    // measurement would hang.
    for (const asked of waiting.values()) if (asked.session === sessionId) asked.done({ usedSize: 0 });
  });
  session.on('Target.receivedMessageFromTarget', ({ message }) => {
    const { id, result } = JSON.parse(message);
    // Events of the target carry no id and find nobody waiting, so they pass without effect.
    waiting.get(id)?.done(result);
    waiting.delete(id);
  });
  // Comes after the listeners, because targets that already run are announced as soon as this is
  // switched on. Without `flatten`, messages travel wrapped through the page's session, as `ask`
  // and the listener above expect.
  await session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: false });

  let last = 0;
  const ask = ({ session: sessionId }: Target, method: string) =>
    new Promise<{ usedSize: number }>((done, failed) => {
      const id = ++last;
      waiting.set(id, { session: sessionId, done });
      session.send('Target.sendMessageToTarget', { sessionId, message: JSON.stringify({ id, method }) }).catch(failed);
    });
  const heapOf = async (type: string): Promise<number> => {
    let sum = 0;
    for (const target of targets.filter((one) => one.type === type)) {
      await ask(target, 'HeapProfiler.collectGarbage');
      sum += (await ask(target, 'Runtime.getHeapUsage')).usedSize;
    }
    return sum;
  };

  return async () => {
    await session.send('HeapProfiler.collectGarbage');
    const { metrics } = await session.send('Performance.getMetrics');
    const metric = (name: string) => metrics.find((one) => one.name === name)?.value ?? 0;
    return {
      page: metric('JSHeapUsedSize'),
      workers: await heapOf('worker'),
      audio: await heapOf('worklet'),
      nodes: metric('Nodes'),
      listeners: metric('JSEventListeners'),
    };
  };
}
