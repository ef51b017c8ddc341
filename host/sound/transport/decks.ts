// The kit that plays, and those that it has left ringing: each rings out on its own, untouched by the next one.

import { idToWire, type KitId } from '../../../vocabulary/index';
import { EVENT } from '../events';
import type { Course } from './course';
import type { Sink } from './notes';

/** Old kits that may ring beside the one that plays. */
const RINGING = 2;
const FADE_SECONDS = 0.05;

export class Decks {
  /** Changes between 0 and 1 with every kit that follows another one. */
  number = 0;

  constructor(
    private readonly sink: Sink,
    private readonly rate: number,
    private readonly course: Course,
  ) {}

  /** New notes go to this kit now. Answers the one that they went to before, if any. */
  take(kit: KitId, frame: number): KitId | undefined {
    const [before] = this.course.kits;
    const kits = [kit, ...this.course.kits.filter((one) => one !== kit)];
    if (kits.length > RINGING + 1) this.fadeOut(idToWire(kits.pop() as KitId), frame);
    this.course.kits = kits;
    return before;
  }

  private fadeOut(kit: number, frame: number): void {
    const fade = Math.floor(FADE_SECONDS * this.rate);
    this.sink.post(frame, EVENT.releaseAll, kit, fade);
    this.sink.post(frame + fade, EVENT.cutTails, kit);
  }
}
