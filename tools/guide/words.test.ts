import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '../..');
const textOf = (path: string) => readFileSync(join(root, path), 'utf8');

/** What is only read out to those who cannot see it. */
const READ_OUT = /(?:\bariaLabel = |'aria-label'[:,] )(?:'[^']*'|`[^`]*`)/g;

/** All that the app can write on the screen: the texts in its code and its page. */
function onScreen(): string {
  const sources = ['app', 'vocabulary', 'host/engine/calls', 'host/page'].flatMap((room) =>
    readdirSync(join(root, room), { recursive: true, encoding: 'utf8' })
      .filter((path) => path.endsWith('.ts') && !path.endsWith('.test.ts'))
      .map((path) => textOf(join(room, path))),
  );
  return [...sources, textOf('index.html')].join('\n').replace(READ_OUT, '');
}

test('the guide calls every control by the words that stand on it', () => {
  // Where the code counts, the guide gives an example: "Insert 1".
  const code = onScreen();
  const counted = code.replace(/\$\{.*?\}/g, '0');
  const stands = (label: string) =>
    ["'", '"', '`', '>'].some(
      (mark) => code.includes(mark + label) || counted.includes(mark + label.replace(/\d/g, '0')),
    );
  const unknown = readdirSync(join(root, 'docs'))
    .filter((name) => /^(help|quick_start_\w+)\.md$/.test(name))
    .flatMap((name) =>
      [...textOf(join('docs', name)).matchAll(/\*\*(.+?)\*\*/g)].map(([, label]) => `${label} (${name})`),
    )
    .filter((found) => !stands(found.replace(/ \([^(]*$/, '')));
  expect(unknown).toEqual([]);
});
