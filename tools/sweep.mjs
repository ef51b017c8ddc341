/** `node tools/sweep.mjs`: drives every modulation target on every machine, and prints those that do not answer. */
import { importTs } from './run_ts.mjs';
import { installTools } from './setup.mjs';

installTools();
const { sweepModulation } = await importTs('tools/sweep/modulation.ts');
const faults = sweepModulation((line) => console.log(line));
for (const fault of faults) console.log(fault);
process.exitCode = faults.length ? 1 : 0;
