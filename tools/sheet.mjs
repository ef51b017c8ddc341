/**
 * Renders what comes with the app and says what each sound is like: `node tools/sheet.mjs`, `node tools/sheet.mjs basses`.
 * Voices play the phrase that the app lets them be heard with; those that swell hold a chord, which comes out 3 dB
 * louder. They belong within 3 dB of each other, what carries the beat above what decorates it, and below 0 dB. Equal
 * presses lie no more than 2.5 dB apart. No note may take more than 3 % of a core.
 */
import { importTs } from './run_ts.mjs';

const { printSheet } = await importTs('tools/presets/sheet.ts');
await printSheet(process.argv[2]);
