/**
 * Draws the pictures of the quick start from the running app: `npm run build && node tools/guide.mjs [names]`. After a
 * change of what they show; they are committed.
 */
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { importTs } from './run_ts.mjs';
import { serve } from './serve.mjs';
import { findChromium, root } from './setup.mjs';

const { drawPictures } = await importTs('tools/guide/pictures.ts');
const { server, url } = await serve(join(root, 'dist'), 0);
const browser = await chromium.launch({ executablePath: findChromium() });
await drawPictures(browser, url, join(root, 'assets/public/img/quickstart'), process.argv.slice(2));
await browser.close();
server.close();
