// What a piece of the page's work costs at a quarter of the machine's speed.

import type { Page } from 'playwright-core';

const SLOWDOWN = 4;
const WARM_UP = 20;

export interface Cpu {
  /** Milliseconds for each of `count` runs. */
  cost(count: number, run: (count: number) => void): Promise<number>;
  metric(name: string): Promise<number>;
  close(): Promise<void>;
}

/** Counts the page's own time on the processor: whatever else the machine does does not. */
export async function cpuOf(page: Page): Promise<Cpu> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const metric = async (wanted: string) => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === wanted)?.value ?? 0;
  };
  return {
    metric,
    async cost(count, run) {
      await page.evaluate(run, WARM_UP);
      const before = await metric('TaskDuration');
      await page.evaluate(run, count);
      return (SLOWDOWN * 1000 * ((await metric('TaskDuration')) - before)) / count;
    },
    close: () => session.detach(),
  };
}

export const costRow = (name: string, ms: number, aim?: number) => ({
  name,
  value: `${ms.toFixed(2)} ms`,
  aim: aim ? `< ${aim} ms` : '',
});
