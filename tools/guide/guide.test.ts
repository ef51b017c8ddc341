/*
 * Checks how the real manual is divided and linked, and what a small page written here turns into,
 * line by line.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
// @ts-expect-error: the build's own part is plain JavaScript.
import { manualMarkup, pageMarkup } from './markup.mjs';

test('the manual is a section a chapter, and its contents lead to every heading', () => {
  const markup: string = manualMarkup(readFileSync(join(import.meta.dirname, '../../docs/help.md'), 'utf8'));
  // One section for the title, one for the contents and 19 chapters; a new chapter in the manual
  // changes this number.
  expect(markup.match(/<div class="help-section">/g)).toHaveLength(21);
  const ids = [...markup.matchAll(/<h[23] id="(.+?)">/g)].map(([, id]) => id);
  const links = [...markup.matchAll(/<a href="#(.+?)">/g)].map(([, id]) => id);
  // Headings with the same words get the same id, which the comparison of the lists below would
  // not notice.
  expect(new Set(ids).size).toBe(43);
  expect(['help-contents', ...links]).toEqual(ids);
});

test('texts become markup', () => {
  const page = '# A & B\n\nTwo\nlines, **bold** and `<code>`.\n\n- one\n- a [link](#help)\n\n1. first';
  expect(pageMarkup(page).split('\n')).toEqual([
    '<h1>A &amp; B</h1>',
    '<p>Two lines, <strong>bold</strong> and <code>&lt;code&gt;</code>.</p>',
    '<ul>',
    '<li>one</li>',
    '<li>a <a href="#help">link</a></li>',
    '</ul>',
    '<ol>',
    '<li>first</li>',
    '</ol>',
  ]);
});
