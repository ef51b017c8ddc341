import { readFileSync } from 'node:fs';
import { defineConfig } from 'vite';
import { guideTexts } from './tools/guide/markup.mjs';

const { version } = JSON.parse(readFileSync(new URL('package.json', import.meta.url), 'utf8'));

/** Relative addresses, so that `dist/` runs from any sub-folder of any static server. */
export default defineConfig({
  base: './',
  plugins: [guideTexts()],
  publicDir: 'assets/public',
  // Settings of the environment that the page is built with: ABOUT_EMAIL.
  envPrefix: 'ABOUT_',
  define: { 'import.meta.env.ABOUT_VERSION': JSON.stringify(version) },
  build: { target: 'es2023', chunkSizeWarningLimit: 2000, reportCompressedSize: false },
  worker: { format: 'es' },
});
