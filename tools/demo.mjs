/** Writes the factory demo into the app: `node tools/demo.mjs`. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { importTs } from './run_ts.mjs';
import { root } from './setup.mjs';

const { demoModule } = await importTs('tools/demo/index.ts');
writeFileSync(join(root, 'app/lifecycle/default_project.gen.ts'), demoModule());
