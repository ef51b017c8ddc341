/** What incoming MIDI has done, waiting for the view to ask. Of a control that streams only the newest value waits. */
import { type MidiUiFields, type MidiUiName, midiUiNumbers } from '../../../vocabulary';

/** How many fields name what has moved, of the records that merge. */
const IDENTITY: { readonly [N in MidiUiName]?: number } = {
  transportState: 0,
  extClock: 0,
  patternSelect: 0,
  extBeat: 0,
  padCcKnob: 3,
  paramReflect: 2,
  modParam: 4,
  kitFxReflect: 2,
};
const ROOM = 1000;

export class Outcomes {
  private waiting = new Map<string, number[]>();
  private count = 0;

  add<N extends MidiUiName>(name: N, fields: MidiUiFields<N>): void {
    const numbers = midiUiNumbers(name, fields);
    const named = IDENTITY[name];
    const key = named !== undefined ? numbers.slice(0, 1 + named).join(' ') : `#${++this.count}`;
    // The newest comes last. Nobody asks while the page is hidden.
    this.waiting.delete(key);
    if (this.waiting.size < ROOM) this.waiting.set(key, numbers);
  }

  drain(): number[] {
    if (this.waiting.size === 0) return [];
    const frame = [...this.waiting.values()].flat();
    this.waiting.clear();
    return frame;
  }
}
