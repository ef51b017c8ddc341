import { demoStore } from '../demo/build';
import { type Preset, savedFile } from './preset';

const demo = demoStore();

export const kits: readonly Preset[] = demo.project.kitIndex.map(({ id, name }) => ({
  name: `Kits/${name}.pelmatra-kit`,
  make: () => savedFile(demo, { kind: 'kit', id }),
}));
