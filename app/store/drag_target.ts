import type { PendingKitEdit } from './fields';

/** What a drag sets, as a text. */
export function dragTarget(
  op: PendingKitEdit['op'],
  { kitId, pad, name }: Omit<PendingKitEdit['args'], 'value'>,
): string {
  return `${op} ${kitId ?? pad} ${name}`;
}
