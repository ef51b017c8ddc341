/** Writes the factory demo into the app, and says how loud it is: `node tools/demo.mjs`. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { importTs } from './run_ts.mjs';
import { root } from './setup.mjs';

const { makeDemo } = await importTs('tools/demo/index.ts');
const { module, report } = makeDemo();
writeFileSync(join(root, 'app/lifecycle/default_project.gen.ts'), module);
console.log(report);
