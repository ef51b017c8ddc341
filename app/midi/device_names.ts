/** What to call a saved device that has not been seen: the maker and product, or the name, that its id is made of. */
export function savedDeviceName(selection: string): string {
  if (selection.startsWith('midi:')) return selection.slice('midi:'.length);
  if (!selection.startsWith('usb:')) return selection;
  const parts = selection.slice('usb:'.length).split('|');
  // The third and last is a serial number.
  return (parts.length > 2 ? parts.slice(0, -1) : parts).join(' ');
}
