// What an open page holds on to: its own memory, and that of the engine and the audio thread, which the page cannot see.

import type { Page } from 'playwright-core';

export interface Held {
  /** Bytes in use after a collection. */
  readonly page: number;
  readonly engine: number;
  readonly audio: number;
  readonly nodes: number;
  readonly listeners: number;
}

interface Target {
  readonly session: string;
  readonly type: string;
}

export async function watch(page: Page): Promise<() => Promise<Held>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const targets: Target[] = [];
  const waiting = new Map<number, (result: { usedSize: number }) => void>();
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    targets.push({ session: sessionId, type: targetInfo.type });
  });
  session.on('Target.receivedMessageFromTarget', ({ message }) => {
    const { id, result } = JSON.parse(message);
    waiting.get(id)?.(result);
    waiting.delete(id);
  });
  await session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: false });

  let last = 0;
  const ask = ({ session: sessionId }: Target, method: string) =>
    new Promise<{ usedSize: number }>((done, failed) => {
      const id = ++last;
      waiting.set(id, done);
      session.send('Target.sendMessageToTarget', { sessionId, message: JSON.stringify({ id, method }) }).catch(failed);
    });
  const heapOf = async (type: string): Promise<number> => {
    const target = targets.find((one) => one.type === type);
    if (!target) return 0;
    await ask(target, 'HeapProfiler.collectGarbage');
    return (await ask(target, 'Runtime.getHeapUsage')).usedSize;
  };

  return async () => {
    await session.send('HeapProfiler.collectGarbage');
    const { metrics } = await session.send('Performance.getMetrics');
    const metric = (name: string) => metrics.find((one) => one.name === name)?.value ?? 0;
    return {
      page: metric('JSHeapUsedSize'),
      engine: await heapOf('worker'),
      audio: await heapOf('worklet'),
      nodes: metric('Nodes'),
      listeners: metric('JSEventListeners'),
    };
  };
}
