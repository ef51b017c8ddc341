import { expect, test } from 'vitest';
import type { ParamMap } from '../../../vocabulary/index';
import { Table } from '../fixture';

const RATE = 24000;
const LENGTH = 0.1 * RATE;
const TONE: ParamMap = {
  padType: 'poly',
  osc1FixedPitch: false,
  filterType: 'disable',
  voiceSustain: 1,
  voiceRelease: 0.01,
  gain: 0.3,
};

const LAYOUTS: readonly ParamMap[] = [{}, { unisonDetune: 0, unisonSpread: 0 }, { unisonDetune: 0.7 }];

/** How loud two presses of one key are, in decibels, both sides together. */
function presses(table: Table, params: ParamMap, note: number): number[] {
  table.stage([{ params: { ...TONE, ...params } }]);
  return [0, 1].map(() => {
    const [left, right] = [new Float32Array(2 * LENGTH), new Float32Array(2 * LENGTH)];
    table.note(1, table.core.frame, note, LENGTH).core.render(left, right, 2 * LENGTH);
    return 10 * Math.log10(left.reduce((sum, x, at) => sum + x * x + right[at] ** 2, 0));
  });
}

test.each(['sine', 'triangle', 'square', 'saw'])(
  'stacked copies of a %s are as loud as one, at every press',
  (osc1Type) => {
    const faults: string[] = [];
    const table = new Table([], RATE);
    for (const note of [24, 43, 62, 84]) {
      const [single] = presses(table, { osc1Type }, note);
      for (const unisonCount of [2, 3, 4, 5, 6, 7, 8]) {
        for (const more of LAYOUTS) {
          const heard = presses(table, { osc1Type, unisonCount, ...more }, note).map((level) => level - single);
          const [least, most] = [Math.min(...heard), Math.max(...heard)];
          if (most - least < 0.1 && least > -1.5 && most < 3.5) continue;
          faults.push(`${unisonCount} at ${note}, ${JSON.stringify(more)}: ${heard.map((level) => level.toFixed(1))}`);
        }
      }
    }
    expect(faults).toEqual([]);
  },
);
