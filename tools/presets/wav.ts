/** Sounds as 16-bit WAV files. */

const RATE = 44100;

/**
 * A RIFF chunk: a tag of four ASCII characters, the length in little-endian, the content, and a
 * zero byte if the content is odd. Five bytes of content give a length of 5 and one byte of
 * padding, which the length leaves out.
 */
const chunk = (tag: string, content: Uint8Array): Uint8Array[] => {
  const head = new Uint8Array(8);
  head.set(new TextEncoder().encode(tag));
  new DataView(head.buffer).setUint32(4, content.length, true);
  return [head, content, new Uint8Array(content.length % 2)];
};

/** `cycle` states how many samples one frame of a wavetable has. */
export function wavFile(channels: readonly Float32Array[], cycle?: number): Uint8Array {
  const format = new DataView(new ArrayBuffer(16));
  format.setUint16(0, 1, true);
  format.setUint16(2, channels.length, true);
  format.setUint32(4, RATE, true);
  format.setUint32(8, RATE * channels.length * 2, true);
  format.setUint16(12, channels.length * 2, true);
  format.setUint16(14, 16, true);
  // The first channel sets the length for all. Samples are interleaved: in stereo, sample 3 of the
  // right side lands at byte (3 * 2 + 1) * 2 = 14.
  const samples = new DataView(new ArrayBuffer(channels[0].length * channels.length * 2));
  channels.forEach((channel, side) => {
    channel.forEach((sample, at) => {
      // Clamped first, as setInt16 would wrap a value beyond the range round to the other sign.
      const value = Math.round(Math.max(-1, Math.min(1, sample)) * 32767);
      samples.setInt16((at * channels.length + side) * 2, value, true);
    });
  });
  const body = [
    new TextEncoder().encode('WAVE'),
    ...chunk('fmt ', new Uint8Array(format.buffer)),
    ...(cycle ? chunk('clm ', new TextEncoder().encode(`<!>${cycle} 00000000 wavetable`)) : []),
    ...chunk('data', new Uint8Array(samples.buffer)),
  ];
  return new Uint8Array(Buffer.concat(chunk('RIFF', Buffer.concat(body))));
}

export { RATE as WAV_RATE };
