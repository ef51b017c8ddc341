// The way of a run through its tempi: quarter notes since its start against frames.

interface Stretch {
  readonly frame: number;
  readonly beat: number;
  readonly framesPerBeat: number;
}

export class Path {
  private readonly stretches: Stretch[] = [];

  /** From that frame, which is that beat, it goes on at another tempo, or at the same. */
  turn(frame: number, beat: number, framesPerBeat: number): void {
    this.stretches.push({ frame, beat, framesPerBeat });
  }

  private stretchAt(isBehind: (stretch: Stretch) => boolean): Stretch {
    let at = this.stretches.length - 1;
    while (at > 0 && isBehind(this.stretches[at])) at--;
    return this.stretches[at];
  }

  beatAt(at: number): number {
    const { frame, beat, framesPerBeat } = this.stretchAt((stretch) => stretch.frame > at);
    return beat + (at - frame) / framesPerBeat;
  }

  frameAt(at: number): number {
    const { frame, beat, framesPerBeat } = this.stretchAt((stretch) => stretch.beat > at);
    return frame + (at - beat) * framesPerBeat;
  }
}
