/**
 * The app's own file browser: the one way to choose a file to load, or a folder and a name to save into. It knows
 * places, names and extensions, and nothing of what is in a file.
 */
import * as dialogs from './browser_dialogs';
import { type BrowserOptions, floorOf, type Place, rootOrder } from './browser_panel';
import * as facts from './file_facts';
import { displayName, extOf, joinPath } from './file_names';
import type { FileStore, Location } from './file_store';
import { type LoadAnswer, type LoadOptions, LoadPanel, previewSource } from './load_panel';
import { type SaveAnswer, type SaveOptions, SavePanel } from './save_panel';

/** A missing folder lists as an empty one, so its parent is asked. */
async function isFolder(store: FileStore, root: Location, path: string): Promise<boolean> {
  const cut = path.lastIndexOf('/');
  const parent = await store.list(root, path.slice(0, Math.max(cut, 0)));
  const name = path.slice(cut + 1);
  return parent.ok && parent.entries.some((entry) => entry.isDir && entry.name === name);
}

/** Where the kind was last used, as far as that place still serves. Null for a save with nowhere to go. */
async function openingPlace(
  store: FileStore,
  roots: readonly Location[],
  at: BrowserOptions['at'],
  writable: boolean,
  presets?: string,
): Promise<Place | null> {
  const known = roots.find(({ id, readOnly }) => id === at?.location && !(writable && readOnly));
  const root = known ?? (await store.defaultRoot(writable));
  if (!root) return null;
  const floor = floorOf(root, presets);
  const folder = (known && at?.folder) || '';
  const inside = folder !== '' && (!floor || folder.startsWith(`${floor}/`));
  if (inside && (await isFolder(store, root, folder))) return { root, path: folder, scroll: at?.scroll ?? 0 };
  return { root, path: floor, scroll: 0 };
}

async function opening(options: BrowserOptions & Pick<LoadOptions, 'preview' | 'play'>, writable: boolean) {
  const { store, at, presets, preview, play } = options;
  if (preview && play) throw new Error('FileBrowser: opts.preview and opts.play');
  const roots = await store.listRoots();
  const place = await openingPlace(store, roots, at, writable, presets);
  if (!place) return null;
  const listed = roots.some(({ id }) => id === place.root.id);
  return { place, roots: listed ? roots : await store.listRoots() };
}

async function openLoad(options: LoadOptions): Promise<LoadAnswer | null> {
  const open = await opening(options, false);
  return open && new LoadPanel(options, open.roots, open.place).run();
}

async function openSave(options: SaveOptions): Promise<SaveAnswer | null> {
  const open = await opening(options, true);
  return open && new SavePanel(options, open.roots, open.place).run();
}

export const FileBrowser = {
  openLoad,
  openSave,
  alert: dialogs.alert,
  choose: dialogs.choose,
  confirmGrant: dialogs.confirmGrant,
  _modalConfirm: dialogs.modalConfirm,
  _promptName: dialogs.promptName,
  _resolveCollision: dialogs.resolveCollision,
  _download: dialogs.download,
  _fmtSize: facts.fmtSize,
  _fmtDate: facts.fmtDate,
  _fmtMeta: facts.fmtMeta,
  _mimeFor: facts.mimeFor,
  _extOf: extOf,
  _displayName: displayName,
  _floor: floorOf,
  _isFolder: isFolder,
  _openingPlace: openingPlace,
  _rootOrder: rootOrder,
  _previewSource: previewSource,
  joinPath,
};
