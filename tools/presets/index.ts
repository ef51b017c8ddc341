/** What comes with the app: a module for each folder, which lists its files and how each is made. */
import { drumSamples } from './drum_samples';
import { kits } from './kits';
import type { Preset } from './preset';
import { projects } from './projects';
import { voices } from './voices';
import { wavetables } from './wavetables';

const ALL: readonly Preset[] = [...projects, ...kits, ...voices, ...drumSamples, ...wavetables];

export async function makePresets(): Promise<{ readonly name: string; readonly bytes: Uint8Array }[]> {
  const made = [];
  for (const { name, make } of ALL) made.push({ name, bytes: await make() });
  return made;
}
