/** Puts the packaged presets beside the built app. They are made anew only when what they are made of has changed. */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { bundleTs } from './run_ts.mjs';
import { cache } from './setup.mjs';

export async function packPresets(folder) {
  const maker = await bundleTs('tools/presets/index.ts');
  // The hash of the bundle names the cached folder: a change that reaches the bundle gives another
  // name, which is not found, and so the presets are made anew.
  const made = createHash('sha256').update(readFileSync(maker)).digest('hex');
  const kept = join(cache, 'presets');
  if (!existsSync(join(kept, made))) {
    const { makePresets } = await import(pathToFileURL(maker).href);
    // All is written to a folder of this process's own and renamed at the end, so a run that
    // breaks off leaves nothing half-filled under the hash.
    const fresh = join(cache, `presets-${process.pid}`);
    const manifest = [];
    for (const { name, bytes } of await makePresets()) {
      mkdirSync(dirname(join(fresh, made, name)), { recursive: true });
      writeFileSync(join(fresh, made, name), bytes);
      // The size is in bytes. The manifest does not list itself.
      manifest.push({ name, size: bytes.length });
    }
    writeFileSync(join(fresh, made, 'manifest.json'), JSON.stringify(manifest));
    // A folder with files in it cannot be renamed over, so the old one goes first, and with it the
    // presets of earlier hashes.
    rmSync(kept, { recursive: true, force: true });
    renameSync(fresh, kept);
  }
  cpSync(join(kept, made), folder, { recursive: true });
}
