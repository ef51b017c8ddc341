/**
 * Runs a TypeScript entry under Node, which reads none itself: bundled first, so that hot loops run as they do in the
 * app. Generators, the preset builder and the benches all come this way.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { cache, root } from './setup.mjs';

/** Answers the exports of the module at `entry`, a path from the project's root. */
export async function importTs(entry) {
  const { build } = await import('vite');
  const outDir = join(cache, 'run', entry.replace(/\W+/g, '_'));
  await build({
    root,
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: {
      ssr: join(root, entry),
      outDir,
      emptyOutDir: true,
      target: 'node20',
      minify: false,
      rolldownOptions: { output: { entryFileNames: 'main.mjs' } },
    },
  });
  return import(`${pathToFileURL(join(outDir, 'main.mjs')).href}?${Date.now()}`);
}
