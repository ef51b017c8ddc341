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

interface Entry {
  tree: Project;
  /** The control's gesture that it belongs to, if it was one, or the controllers'. */
  gesture?: number;
}

/** Of an entry that no gesture may go on with, and of what controllers turn. */
const OVER = 0;
const TURNED = -1;

/** Of neighbours that show the same music one is enough: a step between them would change nothing. */
function dropEqual(entries: Entry[], from = 0): void {
  for (let i = entries.length - 1; i > from; i--) {
    if (sameMusic(entries[i - 1].tree, entries[i].tree)) entries.splice(i - 1, 1);
  }
}

/** What is known of an edit beside the trees before and after it. */
export interface Made {
  /** The view follows or tidies up, which is no gesture of the player's and must not cost a redo. */
  readonly aside?: boolean;
  /** A finger on a control, which others may be beside. */
  readonly gesture?: number;
  /** Makes the edit in an older tree too. */
  readonly again?: (tree: Project) => Project;
  /** It is made in every older tree, as if it had always been so, and no step takes it back. */
  readonly always?: boolean;
  /** A recorded note, which comes while hands and controllers go on with what they do. */
  readonly played?: boolean;
}

export class History {
  private readonly undos: Entry[] = [];
  private redos: Entry[] = [];
  private marked = false;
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

  note(before: Project, after: Project, made: Made = {}): void {
    if (before === after) return;
    const { aside, gesture, again, played } = made;
    if (!aside && !sameMusic(before, after)) {
      if (gesture !== undefined) this.join(gesture, before, again);
      else if (played || this.marked || this.closed) this.enter(before, undefined, played);
      else this.redos = [];
    }
    this.dropEmpty(after);
  }

  /** A controller has turned something: all of that is one entry, until the next edit by hand or `letGo`. */
  turn(before: Project, after: Project, again?: Made['again']): void {
    if (before === after) return;
    this.join(TURNED, before, again);
    this.dropEmpty(after);
  }

  /** What controllers turn from here on is another entry. */
  letGo(): void {
    for (const entry of this.undos) if (entry.gesture === TURNED) entry.gesture = OVER;
  }

  /** The tree to go back to; `now` takes its place on the other list. */
  undo(now: Project): Project | undefined {
    const entry = this.undos.pop();
    if (entry) this.redos.push({ tree: now });
    return this.stepped(entry?.tree);
  }

  redo(now: Project): Project | undefined {
    const entry = this.redos.pop();
    if (entry) this.undos.push({ tree: now });
    return this.stepped(entry?.tree);
  }

  /** Changes what every tree holds, as if it had always been so. `now` has it already. */
  rewrite(now: Project, change: (tree: Project) => Project): void {
    for (const list of [this.undos, this.redos]) {
      for (const entry of list) entry.tree = change(entry.tree);
      dropEqual(list);
    }
    this.dropEmpty(now);
  }

  clear(): void {
    this.undos.length = 0;
    this.redos = [];
    this.rest();
  }

  /** Into the gesture's own entry, or a new one when it has none or no longer has it. */
  private join(gesture: number, before: Project, again?: Made['again']): void {
    const own = this.undos.findIndex((entry) => entry.gesture === gesture);
    if (own >= 0 && again) this.goOn(own, again);
    else this.enter(before, gesture);
  }

  /**
   * A gesture goes on while other fingers have begun entries after its own. Their trees get the edit as well: so one step
   * takes back all that one finger did, and nothing of another's.
   */
  private goOn(own: number, again: (tree: Project) => Project): void {
    for (const entry of this.undos.slice(own + 1)) entry.tree = again(entry.tree);
    dropEqual(this.undos, own);
  }

  /** A mark that waits is for the hand's own edit, and not for what is played or turned `beside` it. */
  private enter(tree: Project, gesture?: number, beside = gesture === TURNED): void {
    const { marked } = this;
    this.rest();
    if (beside) this.marked = marked;
    else this.letGo();
    this.redos = [];
    this.undos.push({ tree, gesture });
    if (this.undos.length > DEPTH) this.undos.shift();
  }

  private rest(): void {
    this.marked = false;
    this.closed = false;
  }

  /** What was done and taken back by hand leaves no step that would change nothing. */
  private dropEmpty(now: Project): void {
    for (const list of [this.undos, this.redos]) {
      const next = list.at(-1);
      if (!next || !sameMusic(next.tree, now)) continue;
      list.pop();
      this.closed = true;
    }
  }

  /** What a finger still does to its control is another change than the one that was stepped over. */
  private stepped(tree: Project | undefined): Project | undefined {
    if (!tree) return undefined;
    this.rest();
    for (const entry of this.undos) entry.gesture = OVER;
    return tree;
  }
}
