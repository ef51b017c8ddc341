/** The import rules of the house: which room may see which. Answers the lines that break them. */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { root } from './setup.mjs';

/** For each room the rooms it may import; a room always sees itself. Longer paths first. */
const ROOMS = [
  ['vocabulary', []],
  ['app/engine', ['vocabulary']],
  ['app/ui', ['vocabulary', 'app/engine/tables.gen', 'app/engine/model_defaults.gen']],
  ['app', ['vocabulary', 'app']],
  ['host/page', ['vocabulary']],
  ['host/sound', ['vocabulary']],
  ['host/engine', ['vocabulary', 'host/sound']],
  ['host/worklet', ['vocabulary', 'host/sound']],
  ['host/render', ['vocabulary', 'host/sound']],
];

/**
 * Catches the statement, whether it is for types only, and the path. The part up to `from` is
 * optional, for imports that only run a module. It may hold no quotes, brackets or semicolons, so
 * a match can't run on into later code; `import(...)` isn't matched.
 */
const IMPORT = /(?:^|\n)\s*(import|export)\s+(type\s+)?(?:[^'"();]*?\sfrom\s+)?['"]([^'"]+)['"]/g;

function* files(folder) {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) yield* files(path);
    else if (path.endsWith('.ts') && !path.endsWith('.test.ts')) yield path;
  }
}

/**
 * The slash keeps a folder such as `app/uikit` from passing for `app/ui`.
 */
const inside = (path, room) => path === room || path.startsWith(`${room}/`);

export function brokenRules() {
  const broken = [];
  for (const top of ['vocabulary', 'app', 'host']) {
    for (const file of files(top)) {
      // The first room that fits wins, hence the longer paths first: with `app` on top, files of
      // `app/ui` would get its wider rights. A new folder beneath `host` needs an entry in ROOMS,
      // or taking the pair apart throws.
      const [room, allowed] = ROOMS.find(([name]) => inside(file, name));
      const text = readFileSync(join(root, file), 'utf8');
      for (const [, , type, from] of text.matchAll(IMPORT)) {
        // Assets and texts are left out of every rule below.
        if (/(\?worker&url|\?url|\?raw|\.md)$/.test(from)) continue;
        if (!from.startsWith('.')) {
          broken.push(`${file}: imports the package "${from}"; the product depends on nothing`);
          continue;
        }
        // From the root and with forward slashes, as rooms are written: `../sound/fft` in
        // `host/engine/a.ts` becomes `host/sound/fft`.
        const target = relative(root, resolve(root, dirname(file), from))
          .split(sep)
          .join('/');
        if (!inside(target, room) && !allowed.some((other) => inside(target, other))) {
          broken.push(`${file}: ${room} may not import ${target}`);
        }
        // The room rule lets this pass, as `app` sees itself, so it is asked separately.
        if (file === 'app/shell/app.ts' && !type && /\/app_\w+$/.test(target)) {
          broken.push(`${file}: imports the concern ${target} as more than a type`);
        }
      }
    }
  }
  return broken;
}
