/** Samples as they are kept: interleaved, little-endian, in the depth that their file had. */

export type SoundFormat = 'int16' | 'int24' | 'float32';

export const BYTES_PER_SAMPLE: { readonly [F in SoundFormat]: number } = { int16: 2, int24: 3, float32: 4 };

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
