/** Rolls of steps, read rather than heard: how many there are, where they stand in the bar, and whether they fit. */
import { keyOf } from '../../host/engine/random/harmony';
import { defaultSettings } from '../../host/engine/random/settings';
import { rollSteps } from '../../host/engine/random/steps';
import { Ids } from '../../host/engine/store/ids';
import { inScale, type Project } from '../../vocabulary';

/**
 * How many rolls of each machine are drawn out below its figures.
 */
const SHOWN = 6;

/** One line of a roll: a letter for each step's pitch, from the lowest note up, and dashes while it lasts. */
function drawing(steps: ReturnType<typeof rollSteps>, low: number): string {
  // Steps that the current note still covers, itself included. A span of 3 sets it to 3, and the
  // two empty steps after it bring it to 2 and 1: `A--`, then dots.
  let held = 0;
  return steps
    .map((step) => {
      held = step ? (step.span ?? 1) : held - 1;
      // Only the first note of a chord is drawn. With `low` at 48, note 52 becomes E; anything 25
      // or more above `low` becomes Z.
      if (step) return String.fromCharCode(65 + Math.min(25, step.notes[0].noteNum - low));
      return held > 0 ? '-' : '.';
    })
    .join('');
}

export function hearSteps(project: Project, count: number): void {
  const { order, pads } = project.kits.kit1;
  // Every track gets the same plain bar, whatever the demo's pattern has, so that the machines'
  // figures can be compared.
  const tracks = Object.fromEntries(order.map((id) => [id, { steps: 16, beats: 4, swing: 0 }]));
  const pattern = { ...project.patterns[0], tracks };
  for (const machine of ['drum', 'mono', 'poly'] as const) {
    const track = order.find((id) => pads[id].params.padType === machine);
    if (!track) continue;
    const { steps: settings } = defaultSettings(machine);
    const { root, mask } = keyOf(project, pattern, track);
    // The pattern without any cells or lanes, so that the demo's own notes are not there for a
    // roll to go by. The key is still read from the full project above.
    const bare: Project = { ...project, patterns: [pattern], cells: { [pattern.id]: {} }, lanes: { [pattern.id]: {} } };
    const began = performance.now();
    // The same seeds in each run, as for the sounds.
    const rolls = Array.from({ length: count }, (_, at) =>
      rollSteps(bare, pattern, track, settings, Math.imul(at + 1, 0x9e3779b1) >>> 0, new Ids()),
    );
    const ms = (performance.now() - began) / count;
    // Empty steps are dropped, so each step takes its position along: the beat can't be told from
    // the flat list.
    const entries = rolls.flatMap((roll) => roll.flatMap((step, at) => (step ? [{ at, step }] : [])));
    const notes = entries.flatMap(({ step }) => step.notes);
    // 16 steps over 4 beats make 4, so steps 0, 4, 8 and 12 count as on a beat.
    const perBeat = pattern.tracks[track].steps / pattern.tracks[track].beats;
    const share = (part: number, whole: number) => `${Math.round((100 * part) / whole)} %`;
    const onBeat = entries.filter(({ at }) => at % perBeat === 0).length;
    // Counted by note and not by step: a chord with one note outside the key loses only that one.
    const fitting = notes.filter(({ noteNum }) => inScale(noteNum, root, mask)).length;
    const empty = rolls.filter((roll) => !roll.some(Boolean)).length;
    console.log(
      `${machine} steps: ${(entries.length / count).toFixed(1)} a roll, ${share(onBeat, entries.length)} on a beat, ` +
        `${share(fitting, notes.length)} in key, ${empty} empty, ${ms.toFixed(2)} ms`,
    );
    for (const roll of rolls.slice(0, SHOWN)) console.log(`  ${drawing(roll, settings.low)}`);
  }
}
