/** Leaves the finished app in `dist/`. */
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { drawIcons } from './icons.mjs';
import { packPresets } from './presets.mjs';
import { installTools, root } from './setup.mjs';

const TYPEFACE = 'node_modules/@fontsource-variable/noto-sans';

/**
 * Calling installTools comes before the import of Vite, which is why Vite is loaded here and not
 * at the top.
 */
export async function buildApp({ quiet = false } = {}) {
  installTools();
  const { build } = await import('vite');
  await build({ root, configFile: join(root, 'vite.config.mjs'), logLevel: quiet ? 'warn' : 'info' });
  // Whoever gives the typeface on gives its licence along.
  copyFileSync(join(root, TYPEFACE, 'LICENSE'), join(root, 'dist/assets/noto-sans-licence.txt'));
  // Icons and presets go straight into dist, past Vite, once its build has finished.
  drawIcons(join(root, 'dist/img'));
  await packPresets(join(root, 'dist/presets'));
}

// Importing this module, as tools/browsers.mjs does, builds nothing.
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await buildApp();
