/** Leaves the finished app in `dist/`. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { drawIcons } from './icons.mjs';
import { packPresets } from './presets.mjs';
import { installTools, root } from './setup.mjs';

export async function buildApp({ quiet = false } = {}) {
  installTools();
  const { build } = await import('vite');
  await build({ root, configFile: join(root, 'vite.config.mjs'), logLevel: quiet ? 'warn' : 'info' });
  drawIcons(join(root, 'dist/img'));
  await packPresets(join(root, 'dist/presets'));
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await buildApp();
