/** `npm start`: sets up, builds and serves the app. */
import { join } from 'node:path';
import { buildApp } from './build.mjs';
import { serve } from './serve.mjs';
import { root } from './setup.mjs';

/**
 * An empty PORT counts as none and gives 5173.
 */
const port = Number(process.env.PORT || 5173);
// The build ends before serving starts, because `dist` is what gets served.
await buildApp({ quiet: true });
try {
  const { url } = await serve(join(root, 'dist'), port);
  console.log(`Pelmatra plays at ${url}  (Ctrl+C ends it)`);
} catch (error) {
  // Only a taken port gets the hint.
  if (error.code !== 'EADDRINUSE') throw error;
  console.error(`Port ${port} is taken. Choose another: PORT=5180 npm start`);
  process.exit(1);
}
