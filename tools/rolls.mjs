/**
 * Rolls the dice of Randomize a few hundred times for every machine, listens to what comes out, and says how much of it
 * is a dud: `node tools/rolls.mjs`, `node tools/rolls.mjs 50 poly`. Needed whenever a recipe has changed.
 */
import { importTs } from './run_ts.mjs';

const { hearRolls } = await importTs('tools/rolls/index.ts');
const [count, machine] = process.argv.slice(2);
hearRolls(Number(count) || 200, machine);
