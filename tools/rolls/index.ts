/** Rolls by the hundred, heard one by one: loudness, brightness, length, and whether anybody could bear them. */

import { cpuUsage } from 'node:process';
import { soundOf } from '../../host/engine/random/ear';
import {
  characterNames,
  defaultSettings,
  type NewSettings,
  type VarySettings,
} from '../../host/engine/random/settings';
import { type Rolled, rollNew, rollVary } from '../../host/engine/random/sound';
import { Ids } from '../../host/engine/store/ids';
import { LOUDNESS_RATE as RATE, weighed } from '../../host/sound/loudness';
import type { Pad } from '../../vocabulary';
import { demoStore } from '../demo/build';
import { centreOf, spectrum, WINDOW } from '../ears';
import { hearSteps } from './steps';

/**
 * Built once and shared: the start pads, the `info` for rendering and the project for hearSteps
 * all come from here.
 */
const { project } = demoStore();
const { info } = project;

interface Impression {
  /**
   * In dB: the loudest tenth of a second, weighed, with both sides added.
   */
  readonly loudness: number;
  /**
   * In dB, from the highest single sample of either side, unweighed: 0 is a sample of 1.
   */
  readonly peak: number;
  /** Seconds until it has fallen by 40 dB, the gate of half a second included. */
  readonly length: number;
  /** Hz below and above which half of the power lies. */
  readonly centre: number;
  /** Share of the power in one narrow band between 2 and 9 kHz: a whistle. */
  readonly whistle: number;
}

/**
 * The floor keeps silence at -120 dB instead of minus infinity.
 */
const db = (power: number) => 10 * Math.log10(Math.max(power, 1e-12));

function impression(pad: Pad, note: number): Impression {
  // Three seconds are rendered, with the note held for the first half. The pad's own gain is
  // replaced by 1, so that rolls and the start pad are compared by their sound and not by their
  // level setting.
  const frames = 3 * RATE;
  const { left, right } = soundOf({ ...pad, params: { ...pad.params, gain: 1 } }, info, note, RATE / 2, frames);
  const heard = [weighed(left), weighed(right)];
  const hop = RATE / 100;
  // The summed squares of both sides for each hundredth of a second: 300 values for the three
  // seconds.
  const power = Array.from({ length: frames / hop }, (_, at) =>
    heard.reduce((sum, side) => {
      for (let n = at * hop; n < (at + 1) * hop; n++) sum += side[n] * side[n];
      return sum;
    }, 0),
  );
  // The mean power of a tenth of a second, beginning at each hundredth. Windows that run past the
  // end are still divided by the full length, so what is missing counts as silence.
  const loud = power.map((_, at) => power.slice(at, at + 10).reduce((sum, x) => sum + x, 0) / (10 * hop));
  const loudness = Math.max(...loud);
  const powers = spectrum(left);
  // Begins just above zero, so that a silent roll doesn't divide by zero below.
  const total = powers.reduce((sum, x) => sum + x, 1e-12);
  const bin = RATE / WINDOW;
  let whistle = 0;
  // A tone between two bins spreads over its neighbours, so three bins are added up at each place
  // and the strongest trio is kept.
  for (let at = Math.ceil(2000 / bin); at < 9000 / bin; at++) {
    whistle = Math.max(whistle, (powers[at - 1] + powers[at] + powers[at + 1]) / total);
  }
  // For the length, a power of 1e-4 is 40 dB down: if window 120 is the last above it, the length
  // is 1.2 seconds. In complete silence no window passes and the length is -0.01, which does no
  // harm as faultOf asks for silence first.
  return {
    loudness: db(loudness),
    peak: 10 * Math.log10(left.reduce((most, x, n) => Math.max(most, x * x, right[n] ** 2), 1e-12)),
    length: loud.findLastIndex((x) => x > loudness * 1e-4) / 100,
    centre: centreOf(powers, RATE),
    whistle,
  };
}

/** What makes a roll a dud; nothing for a good one. */
function faultOf({ loudness, peak, length, whistle }: Impression, wanted: number, drum: boolean): string {
  // The order matters, since a roll is counted under its first fault alone. `wanted` is the
  // loudness of the start pad: at -20 dB, a roll below -28 is faint and one above -14 is loud.
  if (loudness < -45) return 'silent';
  if (loudness < wanted - 8) return 'faint';
  if (loudness > wanted + 6) return 'loud';
  if (peak > 4) return 'clips';
  if (whistle > (drum ? 0.8 : 0.5)) return 'whistles';
  // Only three seconds are rendered, so this is a sound that has hardly fallen by the end.
  if (length > 2.9) return 'endless';
  return '';
}

const order = (list: readonly number[]) => [...list].sort((one, other) => one - other);
const spread = (list: readonly number[], digits = 0): string => {
  const sorted = order(list);
  // With 200 rolls the share 0.95 reads index 190; the share 1 would read 200 and is held at 199.
  // The list must have at least one entry.
  const at = (share: number) => sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))];
  return [0, 0.05, 0.5, 0.95, 1].map((share) => at(share).toFixed(digits).padStart(5)).join(' ');
};

function report(name: string, rolls: readonly Impression[], wanted: number, drum: boolean, ms: number): void {
  const faults = new Map<string, number>();
  for (const roll of rolls) {
    const fault = faultOf(roll, wanted, drum);
    if (fault) faults.set(fault, (faults.get(fault) ?? 0) + 1);
  }
  const duds = [...faults].map(([fault, count]) => `${count} ${fault}`).join(', ') || 'none';
  console.log(
    `${name.padEnd(18)} dB ${spread(rolls.map((roll) => roll.loudness))}  Hz ${spread(rolls.map((roll) => roll.centre))}` +
      `  s ${spread(
        rolls.map((roll) => roll.length),
        1,
      )}  ${ms.toFixed(0).padStart(3)} ms  duds: ${duds}`,
  );
}

/** The demo's track that a machine's rolls begin on. */
const STARTS = { drum: 'Snare', mono: 'Bass', poly: 'Keys' } as const;

/** Of one machine, or of all. */
export function hearRolls(count: number, only?: string): void {
  const { order: tracks, pads } = project.kits.kit1;
  console.log('lowest, 5 %, middle, 95 % and highest of loudness, brightness and length; the time of one roll');
  for (const machine of ['drum', 'mono', 'poly'] as const) {
    if (only && only !== machine) continue;
    // `place` is the position in the kit's order, and the pad is taken from that same position, so
    // the two belong together in `asked`.
    const place = tracks.findIndex((id) => pads[id].name === STARTS[machine]);
    const pad = pads[tracks[place]];
    const asked: Rolled = { pad, found: pad, place, info, ids: new Ids() };
    const { vary, new: fresh } = defaultSettings(machine);
    const note = machine === 'mono' ? 45 : 60;
    // Measured just as the rolls are, at the same note and gain, which makes it the yardstick for
    // faint and loud.
    const start = impression(pad, note).loudness;
    const hear = (name: string, roll: (seed: number) => Pad) => {
      const began = cpuUsage();
      // The seeds depend on the index alone, so each run rolls the same ones and figures from
      // before and after a change of recipe can be compared. Math.imul keeps the product to 32
      // bits and the shift makes it unsigned.
      const rolled = Array.from({ length: count }, (_, at) => roll(Math.imul(at + 1, 0x9e3779b1) >>> 0));
      const { user, system } = cpuUsage(began);
      // cpuUsage counts microseconds of processor time. The rolls are all made before the clock is
      // read and heard only afterwards, so rendering isn't part of the figure.
      const ms = (user + system) / 1000 / count;
      report(
        `${machine} ${name}`,
        rolled.map((one) => impression(one, note)),
        start,
        machine === 'drum',
        ms,
      );
    };
    for (const character of characterNames(machine)) {
      const settings: NewSettings = { ...fresh, character };
      hear(character, (seed) => rollNew(asked, settings, seed, null));
    }
    for (const amount of [0.3, 1]) {
      const settings: VarySettings = { ...vary, amount };
      hear(`vary ${amount}`, (seed) => rollVary(asked, settings, seed));
    }
    // Rolls on rolls: nothing may wear away.
    let worn = asked;
    hear('vary on and on', (seed) => {
      // Each roll begins from the pad that the last one left, while `found` stays the start pad.
      // This relies on `hear` calling the function once for each seed, in order.
      worn = { ...worn, pad: rollVary(worn, vary, seed) };
      return worn.pad;
    });
  }
  hearSteps(project, count);
}
