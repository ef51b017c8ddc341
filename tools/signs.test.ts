/*
 * Holds the table of signs against the sources that show them and against the font file on disk.
 * Source paths are relative, so it has to run from the project's root.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
// @ts-expect-error: what the commands begin with is plain JavaScript.
import { drawSigns, SIGNS, SIGNS_FILE } from './signs.mjs';

test('every sign that the interface shows is in its own font, as drawn last', () => {
  const under = (folder: string) =>
    (readdirSync(folder, { recursive: true }) as string[])
      .filter((file) => /\.(ts|css)$/.test(file))
      .map((file) => join(folder, file));
  const files = ['index.html', ...under('app'), ...under('assets/styles')];
  // The range leaves out U+2212, the minus sign, so the font need not have it.
  const shown = new Set(
    files.flatMap((file) => readFileSync(file, 'utf8').match(/[\u2190-\u2211\u2213-\u2bff]/g) ?? []),
  );
  expect([...shown].filter((sign) => !(sign in SIGNS))).toEqual([]);
  // Compares byte for byte: a changed table fails here until the font is drawn again.
  expect(readFileSync(SIGNS_FILE).equals(drawSigns())).toBe(true);
});
