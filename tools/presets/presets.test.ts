import { expect, test } from 'vitest';
import { Documents } from '../../host/engine/files/documents';
import { bytesReader } from '../../host/engine/files/memory';
import { SoundStore } from '../../host/engine/sounds/sound_store';
import { ProjectStore } from '../../host/engine/store/store';
import { makePresets } from './index';

test('every packaged document opens whole, and a wavetable states its cycle', async () => {
  const presets = await makePresets();
  const documents = new Documents(new ProjectStore(), new SoundStore(Promise.resolve(null)));
  const kinds = new Set<string>();
  for (const { name, bytes } of presets) {
    const [folder] = name.split('/');
    kinds.add(folder);
    if (name.endsWith('.wav')) {
      const text = new TextDecoder('latin1').decode(bytes);
      expect(text).toMatch(folder === 'Wavetables' ? /^RIFF.{4}WAVEfmt .*clm .{4}<!>2048/s : /^RIFF.{4}WAVEfmt /s);
      continue;
    }
    const file = await documents.read(bytesReader(Uint8Array.from(bytes)));
    expect(file).toMatchObject({ ok: true, kind: name.split('.pelmatra-')[1], lost: [], document: { dropped: [] } });
  }
  expect([...kinds].sort()).toEqual(['Kits', 'Projects', 'Samples', 'Voices', 'Wavetables']);
  expect(new Set(presets.map(({ name }) => name)).size).toBe(presets.length);
});
