/** The project as the user's last named file holds it. Looking at another pattern is no change. */
import type { Project } from '../../../vocabulary';
import { same } from './tree';

export const sameWork = (one: Project, other: Project): boolean =>
  (Object.keys(other) as (keyof Project)[]).every((name) => name === 'cursor' || same(one[name], other[name]));

export class SavedMark {
  private staged: Project | null = null;

  constructor(private saved: Project | null) {}

  set(tree: Project): void {
    this.saved = tree;
  }

  holds(tree: Project): boolean {
    return this.saved !== null && sameWork(this.saved, tree);
  }

  /** A file has been written with this tree; it counts once the file is where the user wanted it. */
  stage(tree: Project): void {
    this.staged = tree;
  }

  commit(): boolean {
    const { staged } = this;
    if (staged) this.set(staged);
    this.staged = null;
    return staged !== null;
  }
}
