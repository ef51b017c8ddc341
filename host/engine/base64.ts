/** Numbers as text, the way pictures cross the bridge: 32-bit floats, little-endian. */
import { bytesToB64 } from '../../vocabulary';

export const floatsToB64 = ({ buffer, byteOffset, byteLength }: Float32Array): string =>
  bytesToB64(new Uint8Array(buffer, byteOffset, byteLength));
