/** Samples as files write them, and as they are kept: interleaved, little-endian, in the depth that their file had. */

export type SoundFormat = 'int16' | 'int24' | 'float32';

export const BYTES_PER_SAMPLE: { readonly [F in SoundFormat]: number } = { int16: 2, int24: 3, float32: 4 };

/** How a file writes one sample. */
export interface SampleCode {
  readonly kind: 'signed' | 'unsigned' | 'float';
  readonly bytes: number;
  readonly little: boolean;
}

/** The depth that keeps such samples as they are; only 32-bit whole numbers and 64-bit floats are rounded. */
export function keptFormat({ kind, bytes }: SampleCode): SoundFormat {
  if (kind === 'float' || bytes === 4) return 'float32';
  return bytes === 3 ? 'int24' : 'int16';
}

export function isKept({ kind, bytes, little }: SampleCode): boolean {
  return little && (kind === 'float' ? bytes === 4 : bytes === 2 || bytes === 3);
}

/** Whole samples from a file as they are kept. */
export function keptPcm(bytes: Uint8Array<ArrayBuffer>, code: SampleCode): Uint8Array<ArrayBuffer> {
  if (isKept(code)) return bytes;
  const { kind, bytes: width, little } = code;
  const count = bytes.length / width;
  if (width === 1) {
    const samples = new Uint8Array(2 * count);
    const middle = kind === 'unsigned' ? 0x80 : 0;
    for (let i = 0; i < count; i++) samples[2 * i + 1] = bytes[i] ^ middle;
    return samples;
  }
  if (width === 8 || (width === 4 && kind === 'signed')) {
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    const samples = new Float32Array(count);
    if (width === 8) for (let i = 0; i < count; i++) samples[i] = view.getFloat64(8 * i, little);
    else for (let i = 0; i < count; i++) samples[i] = view.getInt32(4 * i, little) / 2 ** 31;
    return new Uint8Array(samples.buffer);
  }
  const samples = new Uint8Array(bytes.length);
  for (let at = 0; at < bytes.length; at += width) {
    for (let k = 0; k < width; k++) samples[at + k] = bytes[at + width - 1 - k];
  }
  return samples;
}

/** Every depth decodes one audio to the same numbers. `bytes` hold whole samples. */
export function decodedPcm(bytes: Uint8Array<ArrayBuffer>, format: SoundFormat): Float32Array<ArrayBuffer> {
  const samples = new Float32Array(bytes.length / BYTES_PER_SAMPLE[format]);
  if (format === 'float32') {
    new Uint8Array(samples.buffer).set(bytes);
  } else if (format === 'int16') {
    for (let i = 0, at = 0; i < samples.length; i++, at += 2) {
      samples[i] = ((bytes[at] << 16) | (bytes[at + 1] << 24)) / 2 ** 31;
    }
  } else {
    for (let i = 0, at = 0; i < samples.length; i++, at += 3) {
      samples[i] = ((bytes[at] << 8) | (bytes[at + 1] << 16) | (bytes[at + 2] << 24)) / 2 ** 31;
    }
  }
  return samples;
}

/** A file of floats can hold anything. */
export const orSilence = (sample: number): number => (Number.isFinite(sample) ? sample : 0);
