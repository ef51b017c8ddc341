/** Undo and redo as two lists of trees. They share what they have in common, so a long history costs little. */
import type { Project } from '../../../vocabulary';

const DEPTH = 200;

/** Whether the change moved only where the user is: the view following the music must not cost a redo. */
function onlyCursor(before: Project, after: Project): boolean {
  return (Object.keys(before) as (keyof Project)[]).every((name) => name === 'cursor' || before[name] === after[name]);
}

export class History {
  private readonly undos: Project[] = [];
  private redos: Project[] = [];
  private marked = false;
  /** The newest entry is what controllers have turned since the last edit by hand. */
  private turning = false;

  get undoDepth(): number {
    return this.undos.length;
  }

  get redoDepth(): number {
    return this.redos.length;
  }

  /** Whether the next edit by hand begins an entry. */
  get waits(): boolean {
    return this.marked;
  }

  /** The next change that gives another tree begins an entry; without a mark it joins the newest. */
  mark(): void {
    this.marked = true;
  }

  note(before: Project, after: Project, remembered: () => Project): void {
    if (before === after) return;
    if (this.marked) this.enter(remembered());
    else if (!onlyCursor(before, after)) this.redos = [];
  }

  /** A controller has turned something: all of that is one entry. A mark that waits is for the hand's own edit. */
  turn(before: Project, after: Project, remembered: () => Project): void {
    if (before === after) return;
    const { marked } = this;
    if (this.turning) this.redos = [];
    else this.enter(remembered());
    this.marked = marked;
    this.turning = true;
  }

  /** What controllers turn from here on is another entry. */
  letGo(): void {
    this.turning = false;
  }

  enter(tree: Project): void {
    this.marked = false;
    this.turning = false;
    this.redos = [];
    this.undos.push(tree);
    if (this.undos.length > DEPTH) this.undos.shift();
  }

  /** The tree to go back to; `now` takes its place on the other list. */
  undo(now: Project): Project | undefined {
    return this.step(this.undos, this.redos, now);
  }

  redo(now: Project): Project | undefined {
    return this.step(this.redos, this.undos, now);
  }

  clear(): void {
    this.undos.length = 0;
    this.redos = [];
    this.marked = false;
    this.turning = false;
  }

  private step(from: Project[], to: Project[], now: Project): Project | undefined {
    const tree = from.pop();
    if (!tree) return undefined;
    to.push(now);
    this.marked = false;
    this.turning = false;
    return tree;
  }
}
