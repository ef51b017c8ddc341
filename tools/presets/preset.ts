/** A packaged file, and the writers that the app itself saves with. */
import { Documents, type Target } from '../../host/engine/files/documents';
import { MemoryWriter } from '../../host/engine/files/memory';
import { SoundStore } from '../../host/engine/sounds/sound_store';
import type { ProjectStore } from '../../host/engine/store/store';

export interface Preset {
  /** Its path, folders and extension included. */
  readonly name: string;
  readonly make: () => Uint8Array | Promise<Uint8Array>;
}

export async function savedFile(
  store: ProjectStore,
  target: Target,
  sounds = new SoundStore(Promise.resolve(null)),
): Promise<Uint8Array> {
  const out = new MemoryWriter();
  const saved = await new Documents(store, sounds).save(target, out);
  if (!saved.ok || saved.lost.length) throw new Error(`A ${target.kind} could not be packaged`);
  return out.bytes;
}
