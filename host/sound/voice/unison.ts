/** The stacked copies of a voice's oscillators: how far each is detuned, where it stands and how loud it is. */
import { exp2, log2 } from '../maths';
import { SLOT } from '../slots';

/**
 * Where in its cycle each copy begins, by how many there are. Begun all at once they would bark, and begun by chance no two
 * notes would be alike. These places were searched for: from the first cycle on a stack is about as loud, as bright and as
 * wide as chance would make it on average, begins with all of its lower partials, and leans to neither side.
 */
const STARTS: readonly (readonly number[])[] = [
  [],
  [0],
  [0.5, 0.17],
  [0.91, 0.02, 0.66],
  [0.3, 0.91, 0.2, 0.88],
  [0.94, 0.83, 0.19, 0.63, 0.65],
  [0.77, 0.89, 0.58, 0.12, 0.57, 0.49],
  [0.87, 0.53, 0.48, 0.75, 0.95, 0.51, 0.35],
  [0.11, 0.7, 0.85, 0.74, 0.04, 0.26, 0.73, 0.58],
];

/**
 * Where in its cycle a copy of one of the oscillators begins. Every other oscillator takes the places in reverse: in step,
 * two of them would make the low partials louder than the high ones.
 */
export function startOf(copies: number, osc: number, copy: number): number {
  return STARTS[copies][osc % 2 === 0 ? copy : copies - 1 - copy];
}

export class Unison {
  copies = 1;
  readonly ratios: Float64Array;
  readonly lefts: Float64Array;
  readonly rights: Float64Array;
  /** What the levels were in the stretch before. */
  readonly formerLefts: Float64Array;
  readonly formerRights: Float64Array;
  private moved = false;
  private detune = -1;
  private spread = -1;
  private blend = -1;
  private curve = -1;

  constructor(readonly room: number) {
    this.ratios = new Float64Array(room).fill(1);
    this.lefts = new Float64Array(room).fill(1);
    this.rights = new Float64Array(room).fill(1);
    this.formerLefts = new Float64Array(room).fill(1);
    this.formerRights = new Float64Array(room).fill(1);
  }

  start(copies: number, values: Float64Array): void {
    this.copies = copies;
    this.detune = -1;
    this.ratios[0] = 1;
    this.lefts[0] = 1;
    this.rights[0] = 1;
    this.place(values);
    this.settle();
  }

  private settle(): void {
    this.formerLefts.set(this.lefts);
    this.formerRights.set(this.rights);
    this.moved = false;
  }

  /** Whether the copies stand where these values want them, and have come to rest there. */
  rests(values: Float64Array): boolean {
    if (this.moved) return false;
    if (this.copies === 1) return true;
    return (
      values[SLOT.unisonDetune] === this.detune &&
      values[SLOT.unisonSpread] === this.spread &&
      values[SLOT.unisonBlend] === this.blend &&
      values[SLOT.unisonCurve] === this.curve
    );
  }

  place(values: Float64Array): void {
    const { copies } = this;
    if (this.moved) this.settle();
    if (this.rests(values)) return;
    this.moved = true;
    this.detune = values[SLOT.unisonDetune];
    this.spread = values[SLOT.unisonSpread];
    this.blend = values[SLOT.unisonBlend];
    this.curve = values[SLOT.unisonCurve];
    const { detune, spread } = this;
    const blend = copies > 2 ? this.blend : 1;
    const curve = copies > 4 ? this.curve : 0;
    const loud = 1 / Math.sqrt(copies);
    for (let c = 0; c < copies; c++) {
      const x = (2 * c) / (copies - 1) - 1;
      const out = Math.abs(x);
      const crowded = out > 0 ? x * exp2(3 * curve * log2(out)) : 0;
      this.ratios[c] = exp2((detune * crowded) / 12);
      const level = loud * (1 - (1 - blend) * out);
      this.lefts[c] = level * Math.sqrt(Math.max(0, 1 - x * spread));
      this.rights[c] = level * Math.sqrt(Math.max(0, 1 + x * spread));
    }
  }
}
