/**
 * Runs a TypeScript entry under Node, which reads none itself: bundled first, so that hot loops run as they do in the
 * app. Generators, the preset builder and the benches all come this way.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { cache, root } from './setup.mjs';

/** Bundles the module at `entry`, a path from the project's root, and answers the file: a page can import it too. */
export async function bundleTs(entry) {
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
  return join(outDir, 'main.mjs');
}

/** Answers the exports of the module at `entry`. */
export async function importTs(entry) {
  return import(`${pathToFileURL(await bundleTs(entry)).href}?${Date.now()}`);
}
