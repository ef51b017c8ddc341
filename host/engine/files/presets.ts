/** Files that come with the app. Only what the manifest names can be reached, and every update is seen at once. */
import { UNFETCHED } from '../../../vocabulary';
import type { Reader } from './descriptors';
import { FileTrouble } from './file_store';
import { bytesReader } from './memory';

/** Null when no such preset is packaged. */
export async function openPreset(base: string, path: string): Promise<Reader | null> {
  const folder = new URL('presets/', base);
  const load = async <T>(address: string, read: (answer: Response) => Promise<T>): Promise<T | null> => {
    try {
      const answer = await fetch(new URL(address, folder), { cache: 'no-store' });
      if (answer.status === 404) return null;
      if (!answer.ok) throw new Error(answer.statusText);
      return await read(answer);
    } catch {
      throw new FileTrouble('IO', UNFETCHED);
    }
  };
  const manifest = await load<readonly { readonly name: string }[]>('manifest.json', (answer) => answer.json());
  if (!manifest?.some(({ name }) => name === path)) return null;
  const bytes = await load(path.split('/').map(encodeURIComponent).join('/'), (answer) => answer.arrayBuffer());
  return bytes && bytesReader(new Uint8Array(bytes));
}
