// Which finger holds which note: one note a finger, any number of fingers on a note. A finger is down or it is not; it
// comes by a press, moves by slides, and leaves by one release, however it was lost.

import type { HeldKey } from '../shell/held_keys';

export type Finger = number | 'mouse';

export interface Press {
  readonly id: Finger;
  /** How late the touch reached the page, in milliseconds; absent where none is fresh: for the mouse and on a slide. */
  readonly lateMs?: number;
}

export interface Release {
  readonly id: Finger;
  readonly held: HeldKey;
  /** The finger moved on to another key. */
  readonly slide: boolean;
}

/** What a press may leave on its finger until the release. */
export type PressMarks = Pick<HeldKey, 'track' | 'silent'>;

export interface NoteRoads {
  /** False takes the press: nothing is held, and a sliding finger keeps its note. */
  // biome-ignore lint/suspicious/noConfusingVoidType: a host without a say returns nothing
  onPress?(note: number, press: Press): PressMarks | false | void;
  onNoteOn(note: number, press: Press): void;
  onNoteOff(note: number, release: Release): void;
}

export class Fingers {
  constructor(
    readonly held: Map<Finger, HeldKey>,
    private readonly roads: NoteRoads,
  ) {}

  press(note: number, key: Element | null, press: Press): void {
    const marks = this.roads.onPress?.(note, press);
    if (marks === false) return;
    const left = this.held.get(press.id);
    if (left) {
      this.roads.onNoteOff(left.noteNum, { id: press.id, held: left, slide: true });
      this.held.delete(press.id);
    }
    this.held.set(press.id, { noteNum: note, fingerEl: key, ...marks });
    this.roads.onNoteOn(note, press);
  }

  /** Off the keys a finger keeps its note. What counts is where it was, not the key that its note lights. */
  slidesOnto(id: Finger, key: Element | null): key is Element {
    const held = this.held.get(id);
    return held !== undefined && key !== null && key !== held.fingerEl;
  }

  /** False when the finger held nothing. */
  release(id: Finger): boolean {
    const held = this.held.get(id);
    if (!held) return false;
    this.held.delete(id);
    this.roads.onNoteOff(held.noteNum, { id, held, slide: false });
    return true;
  }

  /** Releases the fingers that `lost` names, and answers how many. */
  releaseWhere(lost: (id: Finger) => boolean): number {
    return [...this.held.keys()].filter((id) => lost(id) && this.release(id)).length;
  }
}
