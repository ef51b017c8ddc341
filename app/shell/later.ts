// What the app does not do yet. Whoever builds an action takes its member out of the class, and the last one deletes this
// file.

import { installMixin } from './app';

/** Asked by whoever draws a control whose member may still be one of these: a button that does nothing is worse. */
export function isBuilt(member: string): boolean {
  return !Object.hasOwn(AppLater.prototype, member);
}

export class AppLater {
  // Start
  _openQuickStartDialog(): void {}
}

installMixin(AppLater);
