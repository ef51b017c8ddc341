/** Makes room, some time after a start: sounds that nothing names any more, and files that an ended tab left half written. */
import type { Project } from '../../../vocabulary';
import type { FileStore } from '../files/file_store';
import type { SoundStore } from '../sounds/sound_store';
import type { Database } from './database';

/** In ms. A sound may lie here before a project lists it. */
const UNUSED = 24 * 3600_000;

/** Saves, their log and the copies kept aside hold a sound by its hash, wherever that stands in them. */
async function named(database: Database): Promise<Set<string>> {
  const hashes = new Set<string>();
  for (const name of ['saves', 'log', 'copies'] as const) {
    for (const { value } of await database.readAll<{ readonly text?: string }>(name)) {
      for (const [hash] of (value.text ?? JSON.stringify(value)).matchAll(/[0-9a-f]{64}/g)) hashes.add(hash);
    }
  }
  return hashes;
}

export async function tidy(
  database: Database,
  files: FileStore,
  sounds: SoundStore,
  project: () => Project,
): Promise<void> {
  await files.sweep();
  const listed = () => new Set(project().samples.map(({ hash }) => hash));
  const known = listed();
  const old = (await sounds.entries()).filter(({ hash, at }) => Date.now() - at > UNUSED && !known.has(hash));
  if (!old.length) return;
  const kept = await named(database);
  const now = listed();
  await sounds.remove(old.map(({ hash }) => hash).filter((hash) => !kept.has(hash) && !now.has(hash)));
}
