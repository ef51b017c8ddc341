/**
 * Rolls the dice of Randomize a few hundred times for every machine, listens to what comes out, and says how much of it
 * is a dud: `node tools/rolls.mjs`, or with a number of rolls. Needed whenever a recipe has changed.
 */
import { importTs } from './run_ts.mjs';

const { hearRolls } = await importTs('tools/rolls/index.ts');
hearRolls(Number(process.argv[2]) || 200);
