/*
 * Holds the web app manifest against what it must agree with: the extensions and MIME types of the
 * file kinds, and the icons that are either drawn by the build or kept among the assets.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { FILE_EXT, FILE_MIME } from '../app/shell/file_kinds';
import type { FileKind } from '../vocabulary';
// @ts-expect-error: what the commands begin with is plain JavaScript.
import { ICONS } from './icons.mjs';

/**
 * The path starts at the working directory, so the tests have to be run from the root of the
 * repository.
 */
const manifest = JSON.parse(readFileSync('assets/public/app.webmanifest', 'utf8'));

test('an installed app is offered for the files of every kind that it opens', () => {
  const kinds: FileKind[] = ['project', 'kit', 'voice', 'pattern'];
  // Each kind gives one MIME type with a list of one extension. The comparison is exact, so a type
  // too many in the manifest fails just as a missing one does.
  const accept = Object.fromEntries(kinds.map((kind) => [FILE_MIME[kind], [FILE_EXT[kind]]]));
  expect(manifest.file_handlers).toEqual([{ action: './', accept }]);
});

test('all that the manifest names is there, whatever folder the app is served from', () => {
  const drawn = ICONS.map(({ file }: { file: string }) => `img/${file}`);
  // An icon counts as missing when `icons.mjs` does not draw it and no file of that name is among
  // the assets.
  const missing = manifest.icons.filter(
    ({ src }: { src: string }) => !drawn.includes(src) && !existsSync(`assets/public/${src}`),
  );
  expect([missing, manifest.start_url, manifest.scope]).toEqual([[], './', './']);
});
