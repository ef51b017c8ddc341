/**
 * `npm run soak`: plays the demo for ten minutes while a finger edits it at random, goes through every screen, dialog and
 * file action and takes everything back. Watches for errors, gaps in the sound, notes that hang, dialogs that stay and
 * what may not grow. `--minutes 2` makes it shorter, `--seed 7` repeats a run.
 */
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { buildApp } from './build.mjs';
import { importTs } from './run_ts.mjs';
import { serve } from './serve.mjs';
import { findChromium, installTools, root } from './setup.mjs';

const { values } = parseArgs({
  options: { minutes: { type: 'string', default: '10' }, seed: { type: 'string', default: String(Date.now() % 1e6) } },
});

installTools();
if (!process.env.DIST) await buildApp({ quiet: true });
const { server, url } = await serve(process.env.DIST || join(root, 'dist'), 0);
const { chromium } = await import('playwright-core');
const browser = await chromium.launch({ executablePath: findChromium() });
const { soak } = await importTs('tools/soak/soak.ts');
const faults = await soak(browser, url, Number(values.minutes), Number(values.seed));
await browser.close();
server.close();

console.log(faults.length ? `\nFAILED (seed ${values.seed})\n  ${faults.join('\n  ')}` : '\nHolds.');
process.exitCode = faults.length ? 1 : 0;
