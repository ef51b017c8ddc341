/** Numbers as text, the way pictures cross the bridge: 32-bit floats, little-endian. */

/** A call takes only so many arguments, so the text is made in pieces. */
const PIECE = 0x8000;

export function floatsToB64(numbers: Float32Array): string {
  const bytes = new Uint8Array(numbers.buffer, numbers.byteOffset, numbers.byteLength);
  let text = '';
  for (let at = 0; at < bytes.length; at += PIECE) text += String.fromCharCode(...bytes.subarray(at, at + PIECE));
  return btoa(text);
}
