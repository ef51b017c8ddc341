import { defineConfig } from 'vite';

/** Relative addresses, so that `dist/` runs from any sub-folder of any static server. */
export default defineConfig({
  base: './',
  publicDir: 'assets/public',
  build: { target: 'es2023', chunkSizeWarningLimit: 2000, reportCompressedSize: false },
  worker: { format: 'es' },
});
