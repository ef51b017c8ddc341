/**
 * What a sound is called on every device: a hash of its decoded samples, so that one audio from two files, of whatever
 * depth, is one sound.
 */
import { BYTES_PER_SAMPLE, decodedPcm } from '../../sound/pcm';
import type { SoundEntry } from './sound_store';

/** Samples that are decoded and hashed at a time; a long sound never stands in memory twice. */
const PIECE = 2 ** 18;

const digest = async (bytes: BufferSource) => new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));

export async function soundHash(
  { rate, channels, format }: Pick<SoundEntry, 'rate' | 'channels' | 'format'>,
  audio: Uint8Array<ArrayBuffer>,
): Promise<string> {
  const step = PIECE * BYTES_PER_SAMPLE[format];
  const digests = [new Uint8Array(new Float64Array([rate, channels]).buffer)];
  for (let at = 0; at < audio.length; at += step) {
    digests.push(await digest(decodedPcm(audio.subarray(at, at + step), format)));
  }
  const whole = await digest(await new Blob(digests).arrayBuffer());
  return Array.from(whole, (byte) => byte.toString(16).padStart(2, '0')).join('');
}
