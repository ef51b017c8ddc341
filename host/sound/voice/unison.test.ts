/*
 * Measures what stacking copies of an oscillator does to its sound, by rendering notes and
 * comparing them with a single copy or one side with the other. The cases cover loudness and its
 * repeatability, balance between the sides, and partials lost where undetuned copies cancel.
 */
import { expect, test } from 'vitest';
import type { ParamMap } from '../../../vocabulary/index';
import { spectrum, Table } from '../fixture';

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

/** The power on either side of one press. */
function press(table: Table, note: number): number[] {
  const sides = [new Float32Array(2 * LENGTH), new Float32Array(2 * LENGTH)] as const;
  // The note starts at the table's current frame, so presses on one table follow one another; the
  // second LENGTH frames take in its release.
  table.note(1, table.core.frame, note, LENGTH).core.render(...sides, 2 * LENGTH);
  return sides.map((side) => side.reduce((sum, x) => sum + x * x, 0));
}

/** How loud two presses of one key are, in decibels, both sides together. */
function presses(table: Table, params: ParamMap, note: number): number[] {
  table.stage([{ params: { ...TONE, ...params } }]);
  return [0, 1].map(() => {
    const [left, right] = press(table, note);
    return 10 * Math.log10(left + right);
  });
}

test.each(['sine', 'triangle', 'square', 'saw'])(
  'stacked copies of a %s are about as loud as one, at every press',
  (osc1Type) => {
    const faults: string[] = [];
    const table = new Table([], RATE);
    for (const note of [24, 43, 62, 84]) {
      const [single] = presses(table, { osc1Type }, note);
      for (const unisonCount of [2, 3, 4, 5, 6, 7, 8]) {
        for (const more of LAYOUTS) {
          const heard = presses(table, { osc1Type, unisonCount, ...more }, note).map((level) => level - single);
          const [least, most] = [Math.min(...heard), Math.max(...heard)];
          // Copies are scaled by 1 / sqrt(copies), so unrelated ones add up in power to one: 4 *
          // 0.5 * 0.5 = 1. Fixed starting places shift that from note to note, hence the wide
          // range, but must make both presses alike.
          if (most - least < 0.1 && least > -3.2 && most < 2) continue;
          faults.push(`${unisonCount} at ${note}, ${JSON.stringify(more)}: ${heard.map((level) => level.toFixed(1))}`);
        }
      }
    }
    expect(faults).toEqual([]);
  },
);

test('a line of short notes leans to neither side, however many copies play it', () => {
  for (const unisonCount of [2, 3, 4, 5, 6, 7, 8]) {
    const table = new Table([{ params: { ...TONE, unisonCount } }], RATE);
    const heard = [33, 36, 40, 45, 48].map((note) => press(table, note));
    // Powers are summed over the line before they are compared, so a single note may lean.
    const [left, right] = [0, 1].map((side) => heard.reduce((sum, powers) => sum + powers[side], 0));
    expect(Math.abs(10 * Math.log10(left / right)), `${unisonCount} copies`).toBeLessThan(1.5);
  }
});

test('no partial of a saw goes missing when its copies are not detuned', () => {
  // Note 57 is 220 Hz, near bin 150; its first partial is sought from bin 135 up to 165.
  const bin = (220 * 16384) / RATE;
  const partials = (unisonCount: number): number[] => {
    const params: ParamMap = { ...TONE, osc1Type: 'saw', unisonCount, unisonDetune: 0, unisonSpread: 0 };
    const levels = spectrum(new Table([{ params }], RATE).note(1, 0, 57).render(20000), 1000);
    return Array.from({ length: 10 }, (_, n) => Math.max(...levels.subarray((n + 0.9) * bin, (n + 1.1) * bin)));
  };
  const single = partials(1);
  for (const count of [2, 3, 4, 5, 6, 7, 8]) {
    // Without detune a cancelled partial stays weak throughout. Two copies start 0.33 of a cycle
    // apart, which costs the eighth partial about 4.4 decibels, just within the limit.
    const lost = partials(count).map((level, n) => single[n] - level);
    expect(Math.max(...lost), `${count} copies`).toBeLessThan(5);
  }
});
