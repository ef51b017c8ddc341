/** Styles and pages know each other by nothing but names: one that is misspelt on either side would simply do nothing. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '..');
/**
 * Joins every matching file under the folder, subfolders included, into one text. Test files are
 * left out, so a name that only a test mentions does not count as made.
 */
const read = (folder: string, kind: RegExp) =>
  readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
    .filter((file) => kind.test(file) && !file.includes('.test.'))
    .map((file) => readFileSync(join(root, folder, file), 'utf8'))
    .join('\n');

/**
 * Comments go first, so that names in prose are not taken for selectors.
 */
const styles = read('assets/styles', /\.css$/).replace(/\/\*[\s\S]*?\*\//g, '');
const pages = ['app', 'host/page', 'tools/guide'].map((folder) => read(folder, /\.(ts|mjs)$/));
const code = [...pages, readFileSync(join(root, 'index.html'), 'utf8')].join('\n');
/**
 * Each pattern must hold the name in its first group.
 */
const names = (text: string, pattern: RegExp) => new Set([...text.matchAll(pattern)].map(([, name]) => name));

/** What code puts together, like `mix-${label}-btn`. */
const composed = [...code.matchAll(/([\w-]{2,})\$\{[^}]+\}([\w-]*)/g)].map(
  ([, head, tail]) => new RegExp(`^${head}[\\w-]+${tail}$`),
);
/**
 * The plain search also finds a name inside a longer word. Failing that, `mix-${label}-btn` has
 * become `^mix-[\w-]+-btn$`, which accepts `mix-low-btn`.
 */
const isMade = (name: string) => code.includes(name) || composed.some((form) => form.test(name));

test('every class, id and attribute that the styles know is made by a page', () => {
  // The lookahead wants a `{` before any `;` or `}`, so a colour such as `#fff;` is no id.
  // Attributes are sought as `dataset` spells them: `data-foo-bar` becomes `fooBar`.
  const known = [
    ...names(styles, /[.#]([a-zA-Z][\w-]+)(?=[^{};]*\{)/g),
    ...[...names(styles, /\[data-([\w-]+)/g)].map((name) => name.replace(/-(\w)/g, (_, one) => one.toUpperCase())),
  ];
  expect(known.filter((name) => !isMade(name))).toEqual([]);
});

test('every variable of the styles is set and read', () => {
  const set = new Set([...names(styles, /(--[\w-]+)\s*:/g), ...names(code, /['"`](--[\w-]+)/g)]);
  const used = names(styles + code, /(?:var\(|getPropertyValue\(['"])(--[\w-]+)/g);
  // A name found on one side only is listed, so a failure names it.
  const alone = [...set, ...used].filter((name) => !(set.has(name) && used.has(name)));
  expect(alone).toEqual([]);
});
