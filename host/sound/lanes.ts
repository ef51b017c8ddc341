/** What the lanes of one pattern ask of the slots of one track, wherever the music is. */
import { AGGREGATE_TARGETS, type CurvePoint, type Lane } from '../../vocabulary/index';
import { Curve } from './modulation/curve';
import { slotsOfTarget, type TrackProgram } from './program';
import { controllerMax, SLOT_COUNT, SLOT_REACH, valueAt } from './slots';

const aggregates: ReadonlySet<string> = new Set(AGGREGATE_TARGETS.map(({ key }) => key));
const curves = new WeakMap<readonly CurvePoint[], Curve>();

function curveOf(points: readonly CurvePoint[]): Curve {
  const known = curves.get(points);
  if (known) return known;
  const curve = new Curve(points);
  curves.set(points, curve);
  return curve;
}

export class Lanes {
  /** The slots that a lane plays. */
  readonly slots: Int32Array;
  private readonly laneOf: Int16Array;
  private readonly curves: readonly Curve[];

  /** A lane that aims at the very parameter goes before one that means all oscillators. */
  constructor(
    readonly list: readonly Lane[],
    readonly program: TrackProgram,
  ) {
    this.curves = list.map(({ points }) => curveOf(points));
    this.laneOf = new Int16Array(program.values.length).fill(-1);
    const slots: number[] = [];
    for (const all of [false, true]) {
      list.forEach(({ target, points }, at) => {
        if (points.length === 0 || aggregates.has(target) !== all) return;
        for (const slot of slotsOfTarget(target, program.controllers)) {
          if (this.laneOf[slot] >= 0 || !program.used[slot]) continue;
          this.laneOf[slot] = at;
          slots.push(slot);
        }
      });
    }
    this.slots = Int32Array.from(slots);
  }

  has(slot: number): boolean {
    return this.laneOf[slot] >= 0;
  }

  /** Whether a slot is played by the very lane that plays it here. */
  shares(slot: number, other: Lanes): boolean {
    return this.has(slot) && other.has(slot) && this.list[this.laneOf[slot]] === other.list[other.laneOf[slot]];
  }

  private lengthOf(slot: number): number {
    return Math.max(this.list[this.laneOf[slot]].lengthBeats, 1e-6);
  }

  /**
   * In place: the beats since the pattern was entered become the slot's value there, or the mean over as many beats from
   * there on as stand behind them.
   */
  readAt(io: Float64Array, at: number, slot: number): void {
    const curve = this.curves[this.laneOf[slot]];
    const turn = io[at] / this.lengthOf(slot);
    io[at] = turn - Math.floor(turn);
    if (io[at + 1] > 0) {
      io[at + 1] /= this.lengthOf(slot);
      curve.meanAt(io, at);
    } else curve.readAt(io, at);
    if (slot < SLOT_COUNT) valueAt(io, at, slot);
    else io[at] *= controllerMax(this.program.controllers[slot - SLOT_COUNT]);
  }

  /** Whether a straight line can stand in for such means over a stretch: beats, those of the mean and of the stretch. */
  isStraight(io: Float64Array, at: number, slot: number): boolean {
    const curve = this.curves[this.laneOf[slot]];
    const length = this.lengthOf(slot);
    const turn = io[at] / length;
    const from = turn - Math.floor(turn);
    const to = from + io[at + 2] / length;
    io[at] = from;
    io[at + 1] = to + io[at + 1] / length;
    if (io[at + 1] >= 1 || curve.turns(io, at)) return false;
    io[at + 1] = to;
    io[at + 2] = SLOT_REACH[slot] ?? 1;
    return curve.isStraight(io, at);
  }
}
