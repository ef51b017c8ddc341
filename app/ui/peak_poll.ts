/**
 * A level meter's questions to the engine: one every fourth frame, and never two at once. One that stays unanswered is
 * let go after a while, or a single lost answer would leave the meter empty for good.
 */

const FRAMES = 4;
const PATIENCE_MS = 1000;

export class PeakPoll {
  private frames = 0;
  private question = 0;
  /** When the open question went out; null while there is none. */
  private askedAt: number | null = null;

  /** Once a frame. `ask` sends the question, `heard` gets its answer. */
  tick(nowMs: number, ask: (answered: (peak: number) => void) => void, heard: (peak: number) => void): void {
    this.frames = (this.frames + 1) % FRAMES;
    if (this.frames !== 0) return;
    if (this.askedAt !== null && nowMs - this.askedAt < PATIENCE_MS) return;
    this.askedAt = nowMs;
    this.question += 1;
    const asked = this.question;
    ask((peak) => {
      if (asked !== this.question) return;
      this.askedAt = null;
      heard(peak);
    });
  }
}
