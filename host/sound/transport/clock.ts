// Musical time against frames. Nothing drifts: the anchor stays a real number and only single events are rounded.

/** Just under a half: at common tempi a cell ends exactly between two frames, and must land on one side for good. */
const HALF = 0.4999;

/** The frame on which something at this exact moment happens. */
export function frameOf(moment: number): number {
  return Math.floor(moment + HALF);
}

/** Moments before this one fall on a frame before `frame`. */
export function edgeOf(frame: number): number {
  return frame - HALF;
}

/** Beats of the pattern that plays (quarter notes), anchored in frames at pass ends and tempo changes. */
export class Clock {
  bpm = 120;
  framesPerBeat: number;
  private anchorFrame = 0;
  private anchorBeat = 0;

  constructor(private readonly rate: number) {
    this.framesPerBeat = this.framesFor(120);
  }

  framesFor(bpm: number): number {
    return (60 * this.rate) / bpm;
  }

  start(frame: number, beat: number, bpm: number): void {
    this.anchorFrame = frame;
    this.anchorBeat = beat;
    this.bpm = bpm;
    this.framesPerBeat = this.framesFor(bpm);
  }

  copy({ anchorFrame, anchorBeat, bpm }: Clock): void {
    this.start(anchorFrame, anchorBeat, bpm);
  }

  frameAt(beat: number): number {
    return this.anchorFrame + (beat - this.anchorBeat) * this.framesPerBeat;
  }

  beatAt(frame: number): number {
    return this.anchorBeat + (frame - this.anchorFrame) / this.framesPerBeat;
  }
}
