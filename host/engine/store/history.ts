/** Undo and redo as two lists of trees. They share what they have in common, so a long history costs little. */
import type { Project } from '../../../vocabulary';
import { same } from './tree';

const DEPTH = 200;

/** Whether a step from one tree to the other shows the player anything but another pattern. */
function sameMusic(one: Project, other: Project): boolean {
  return (Object.keys(one) as (keyof Project)[]).every((name) => {
    if (name === 'cursor') return one.cursor.octave === other.cursor.octave;
    // No step ever takes a device back.
    return name === 'perTrackMidi' || same(one[name], other[name]);
  });
}

export class History {
  private readonly undos: Project[] = [];
  private redos: Project[] = [];
  private marked = false;
  /** The newest entry is what controllers have turned since the last edit by hand. */
  private turning = false;
  /** The newest entry is of an earlier gesture: nothing may join it. */
  private closed = false;

  get undoDepth(): number {
    return this.undos.length;
  }

  get redoDepth(): number {
    return this.redos.length;
  }

  /** The next change that gives other music begins an entry; without a mark it joins the newest. */
  mark(): void {
    this.marked = true;
  }

  /** `aside`: the view follows or tidies up, which is no gesture of the player's and must not cost a redo. */
  note(before: Project, after: Project, remembered: () => Project, aside = false): void {
    if (before === after) return;
    if (!aside && !sameMusic(before, after)) {
      if (this.marked || this.closed) this.enter(remembered());
      else this.redos = [];
    }
    this.dropEmpty(after);
  }

  /** A controller has turned something: all of that is one entry. A mark that waits is for the hand's own edit. */
  turn(before: Project, after: Project, remembered: () => Project): void {
    if (before === after) return;
    const { marked } = this;
    if (this.turning) this.redos = [];
    else this.enter(remembered());
    this.marked = marked;
    this.turning = true;
    this.dropEmpty(after);
  }

  /** What controllers turn from here on is another entry. */
  letGo(): void {
    this.turning = false;
  }

  /** The tree to go back to; `now` takes its place on the other list. */
  undo(now: Project): Project | undefined {
    return this.step(this.undos, this.redos, now);
  }

  redo(now: Project): Project | undefined {
    return this.step(this.redos, this.undos, now);
  }

  /** Changes what every tree holds, as if it had always been so. */
  rewrite(change: (tree: Project) => Project): void {
    for (const list of [this.undos, this.redos]) list.splice(0, list.length, ...list.map(change));
  }

  clear(): void {
    this.undos.length = 0;
    this.redos = [];
    this.rest();
  }

  private enter(tree: Project): void {
    this.rest();
    this.redos = [];
    this.undos.push(tree);
    if (this.undos.length > DEPTH) this.undos.shift();
  }

  private rest(): void {
    this.marked = false;
    this.turning = false;
    this.closed = false;
  }

  /** What was done and taken back by hand leaves no step that would change nothing. */
  private dropEmpty(now: Project): void {
    for (const list of [this.undos, this.redos]) {
      const next = list.at(-1);
      if (!next || !sameMusic(next, now)) continue;
      list.pop();
      this.turning = false;
      this.closed = true;
    }
  }

  private step(from: Project[], to: Project[], now: Project): Project | undefined {
    const tree = from.pop();
    if (!tree) return undefined;
    to.push(now);
    this.rest();
    return tree;
  }
}
