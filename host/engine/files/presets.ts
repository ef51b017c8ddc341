/** Files that come with the app. Only what the manifest names can be reached, and every update is seen at once. */
import { UNFETCHED } from '../../../vocabulary';
import type { Reader } from './descriptors';
import { FileTrouble } from './file_store';
import { bytesReader } from './memory';

/** Null when no such preset is packaged. */
export async function openPreset(base: string, path: string): Promise<Reader | null> {
  const folder = new URL('presets/', base);
  const load = async (address: string) => {
    const answer = await fetch(new URL(address, folder), { cache: 'no-store' }).catch(() => {
      throw new FileTrouble('IO', UNFETCHED);
    });
    return answer.ok ? answer : null;
  };
  const manifest: { readonly name: string }[] = (await (await load('manifest.json'))?.json()) ?? [];
  if (!manifest.some(({ name }) => name === path)) return null;
  const file = await load(path.split('/').map(encodeURIComponent).join('/'));
  return file && bytesReader(new Uint8Array(await file.arrayBuffer()));
}
