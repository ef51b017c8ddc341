// Files from the device into a browser's own storage, one after the other, each whole or not at all.

import { alert, resolveCollision } from './browser_dialogs';
import { mimeFor } from './file_facts';
import { extOf } from './file_names';
import type { FileStore, Location, Resolver } from './file_store';
import { Progress } from './progress';

/** What a browser does not list would be stored out of sight. */
async function refuseOthers(others: readonly File[], extensions: readonly string[]): Promise<void> {
  if (others.length === 0) return;
  const what = others.length === 1 ? `“${others[0].name}”` : `${others.length} files`;
  const kinds = new Intl.ListFormat('en', { type: 'disjunction' }).format(extensions);
  const msg = `${what} cannot be used here. Choose a file that ends in ${kinds}.`;
  await alert({ title: 'Upload failed', msg });
}

async function uploadOne(
  store: FileStore,
  root: Location,
  path: string,
  file: File,
  extensions: readonly string[],
  progress: Progress,
): Promise<string | null> {
  const collide: Resolver = async (name) => {
    progress.end();
    return progress.cancelled ? 'cancel' : resolveCollision(name, extensions);
  };
  const moved = (bytes: number) =>
    progress.show(`“${file.name}” — ${Math.floor((100 * bytes) / Math.max(1, file.size))}%`);
  const kept = await store
    .saveFile(root, path, file, collide, mimeFor(file.name), moved)
    .catch(
      (fault: unknown) => ({ ok: false, message: fault instanceof Error ? fault.message : String(fault) }) as const,
    )
    .finally(() => progress.end());
  if (!kept.ok) await alert({ title: 'Upload failed', msg: kept.message });
  return kept.ok && kept.action !== 'cancel' ? kept.name : null;
}

/** A Cancel ends the file at hand and those behind it. Answers what the last one is called now, if it is there. */
export async function upload(
  store: FileStore,
  root: Location,
  path: string,
  files: readonly File[],
  extensions: readonly string[],
): Promise<string | null> {
  const takesAll = !extensions.some(Boolean);
  const isKnown = ({ name }: File) => takesAll || extOf(name, extensions) !== null;
  await refuseOthers(
    files.filter((file) => !isKnown(file)),
    extensions,
  );
  const progress = new Progress('Uploading…');
  let last: string | null = null;
  for (const file of files.filter(isKnown)) {
    if (!progress.cancelled) last = await uploadOne(store, root, path, file, extensions, progress);
  }
  return last;
}
