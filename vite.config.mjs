import { defineConfig } from 'vite';

/** Relative addresses, so that `dist/` runs from any sub-folder of any static server. */
export default defineConfig({
  base: './',
  publicDir: 'assets/public',
  // Settings of the environment that the page is built with: ABOUT_EMAIL.
  envPrefix: 'ABOUT_',
  build: { target: 'es2023', chunkSizeWarningLimit: 2000, reportCompressedSize: false },
  worker: { format: 'es' },
});
