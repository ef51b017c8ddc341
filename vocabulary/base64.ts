/** Bytes as text, for the few contents that cross the bridge: packaged presets, pictures, files the view itself holds. */

// Every thread has them, whatever else it lacks.
declare const atob: (text: string) => string;
declare const btoa: (text: string) => string;

/** A call takes only so many arguments, so the text is made in pieces. */
const B64_CHUNK = 0x8000;

/** A browser's texts end at half a gigabyte, and beyond that it would answer an empty one. */
export const B64_BYTES_MAX = 380e6;

export function bytesToB64(bytes: Uint8Array | ArrayBuffer): string {
  const all = new Uint8Array(bytes);
  if (all.length > B64_BYTES_MAX) throw new RangeError('This is too long for a text.');
  let text = '';
  for (let at = 0; at < all.length; at += B64_CHUNK) {
    text += String.fromCharCode(...all.subarray(at, at + B64_CHUNK));
  }
  return btoa(text);
}

export function b64ToBytes(text: string | null | undefined): Uint8Array<ArrayBuffer> {
  const plain = atob(text ?? '');
  const bytes = new Uint8Array(plain.length);
  for (let i = 0; i < plain.length; i++) bytes[i] = plain.charCodeAt(i);
  return bytes;
}
