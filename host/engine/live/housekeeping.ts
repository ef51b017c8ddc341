/** Makes room, some time after a start: sounds that nothing names any more, and files that an ended tab left half written. */
import type { FileStore } from '../files/file_store';
import type { SoundStore } from '../sounds/sound_store';
import type { Database } from './database';

/** In ms. A sound may lie here before a project lists it. */
const UNUSED = 24 * 3600_000;

/**
 * Saves, their log and the copies kept aside hold a sound by its hash, wherever that stands in them. Null when one of them
 * does not read: then nobody knows what it holds.
 */
async function named(database: Database): Promise<Set<string> | null> {
  const hashes = new Set<string>();
  for (const name of ['saves', 'log', 'copies'] as const) {
    for (const { value } of await database.readAll<{ readonly text?: string }>(name)) {
      if (value === null) return null;
      const { text = '', ...rest } = value;
      for (const part of [text, JSON.stringify(rest)]) {
        for (const [hash] of part.matchAll(/[0-9a-f]{64}/g)) hashes.add(hash);
      }
    }
  }
  return hashes;
}

/** What this tab or another has in hand is the sounds' own business: they know who has asked for them. */
export async function tidy(database: Database, files: FileStore, sounds: SoundStore): Promise<void> {
  await files.sweep();
  const since = Date.now() - UNUSED;
  const old = (await sounds.entries()).filter(({ at }) => at < since);
  if (!old.length) return;
  const kept = await named(database);
  if (!kept) return;
  const nameless = old.filter(({ hash }) => !kept.has(hash)).map(({ hash }) => hash);
  await sounds.free(nameless, since);
}
