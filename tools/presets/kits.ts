/** Both kits play the demo's patterns: one is the demo's own. */
import { demoStore } from '../demo/build';
import { KIT } from '../demo/kit';
import { FOUNDRY } from './foundry';
import { type Preset, savedFile } from './preset';

export const kits: readonly Preset[] = [FOUNDRY, KIT].map((kit) => ({
  name: `Kits/${kit.name}.pelmatra-kit`,
  make: () => {
    const store = demoStore(kit);
    return savedFile(store, { kind: 'kit', id: store.project.kitIndex[0].id });
  },
}));
