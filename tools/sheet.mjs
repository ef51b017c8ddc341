/** Renders the packaged voices and says what each is like: `node tools/sheet.mjs`, `node tools/sheet.mjs basses`. */
import { importTs } from './run_ts.mjs';

const { printSheet } = await importTs('tools/presets/sheet.ts');
await printSheet(process.argv[2]);
