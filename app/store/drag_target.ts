import type { AtKit, AtTrack } from '../../vocabulary';
import type { PendingKitEdit } from './fields';

/** What a drag sets, as a text. */
export function dragTarget(op: PendingKitEdit['op'], edit: (AtKit | AtTrack) & { readonly name: string }): string {
  return `${op} ${'pad' in edit ? edit.pad : edit.kitId} ${edit.name}`;
}
