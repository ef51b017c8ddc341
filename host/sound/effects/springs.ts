/**
 * What makes a spring twang: it carries low tones faster than high ones, so every click becomes a quick rising chirp. A
 * long row of all-passes does the same.
 */
import { STRETCH, settled } from './effect';

const STAGES = 44;
const TURN = 0.72;

export class Springs {
  /** Frames that each stage looks back: sets where the chirp ends. */
  private readonly back: number;
  /** A row per stage and one for the input: the last `back` frames, then the stretch. */
  private readonly rows: Float64Array;
  private readonly row: number;

  constructor(rate: number) {
    this.back = Math.max(1, Math.floor(rate / 9000 + 0.5));
    this.row = this.back + STRETCH;
    this.rows = new Float64Array((STAGES + 1) * this.row);
  }

  render(io: Float64Array, frames: number): void {
    const { rows, row, back } = this;
    for (let i = 0; i < frames; i++) rows[back + i] = io[i];
    for (let n = 0; n < STAGES; n++) {
      const from = n * row;
      const to = from + row;
      for (let i = 0; i < frames; i++) {
        rows[to + back + i] = TURN * (rows[from + back + i] - rows[to + i]) + rows[from + i];
      }
    }
    const last = STAGES * row + back;
    for (let i = 0; i < frames; i++) io[i] = rows[last + i];
    for (let n = 0; n <= STAGES; n++) {
      const at = n * row;
      for (let i = 0; i < back; i++) rows[at + i] = settled(rows[at + frames + i]);
    }
  }

  clear(): void {
    this.rows.fill(0);
  }
}
