/** Serves the built app for every journey of a run; the setting DIST names another build than `dist/`. */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { TestProject } from 'vitest/node';
// @ts-expect-error: what the commands begin with is plain JavaScript.
import { serve } from '../tools/serve.mjs';

declare module 'vitest' {
  export interface ProvidedContext {
    origin: string;
  }
}

export default async function setup(project: TestProject): Promise<() => void> {
  const dist = resolve(project.config.root, process.env.DIST || 'dist');
  if (!existsSync(join(dist, 'index.html'))) throw new Error('Build the app first: npm run build');
  const { server, url } = await serve(dist, 0);
  project.provide('origin', url);
  return () => server.close();
}
