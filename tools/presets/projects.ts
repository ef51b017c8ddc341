/*
 * Packages the demo as a project; its store is built on import, since the path contains the
 * project's name.
 */
import { demoStore } from '../demo/build';
import { type Preset, savedFile } from './preset';

const demo = demoStore();

export const projects: readonly Preset[] = [
  { name: `Projects/${demo.project.info.name}.pelmatra-project`, make: () => savedFile(demo, { kind: 'project' }) },
];
