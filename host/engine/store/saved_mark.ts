/** The project as the user's last named file holds it. Looking at another pattern is no change. */
import type { Project } from '../../../vocabulary';
import { same } from './tree';

export class SavedMark {
  private saved: Project | null = null;
  private staged: Project | null = null;

  set(tree: Project | null): void {
    this.saved = tree;
    this.staged = null;
  }

  holds(tree: Project): boolean {
    const { saved } = this;
    if (!saved) return false;
    return (Object.keys(tree) as (keyof Project)[]).every((name) => name === 'cursor' || same(saved[name], tree[name]));
  }

  /** A file has been written with this tree; it counts once the file is where the user wanted it. */
  stage(tree: Project): void {
    this.staged = tree;
  }

  commit(): boolean {
    const { staged } = this;
    if (staged) this.set(staged);
    return staged !== null;
  }
}
