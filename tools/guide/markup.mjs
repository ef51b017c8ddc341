/**
 * Turns the texts of `docs/` that come with the app, the manual and the pages of the quick start, into the markup that it
 * shows. They use a small part of Markdown: headings, paragraphs, lists, **strong**, *em*, `code`, links and pictures.
 */
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { root } from '../setup.mjs';

const escaped = (text) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** A picture says its size, so that the text under it stands still while it loads. */
function picture(alt, src) {
  const png = readFileSync(join(root, 'assets/public', src));
  return `<img alt="${alt}" src="${src}" width="${png.readUInt32BE(16)}" height="${png.readUInt32BE(20)}">`;
}

const inline = (text) =>
  escaped(text)
    .replace(/!\[(.*?)\]\((.*?)\)/g, (_, alt, src) => picture(alt, src))
    .replace(/\[(.*?)\]\((.*?)\)/g, '<a href="$2">$1</a>')
    .replace(/`(.+?)`/g, '<code>$1</code>')
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>')
    .replace(/\*(.+?)\*/g, '<em>$1</em>');

const LIST_MARK = /^(?:-|\d+\.) /;

/** The blocks of a text: what stands between empty lines, each as its element's name and its content. */
function blocks(markdown) {
  return markdown
    .trim()
    .split(/\n{2,}/)
    .map((block) => {
      const heading = /^(#+) (.*)$/.exec(block);
      if (heading) return { name: `h${heading[1].length}`, text: heading[2] };
      if (!LIST_MARK.test(block)) return { name: 'p', text: block.replaceAll('\n', ' ') };
      const items = block.split(/\n(?=- |\d+\. )/).map((item) => item.replace(LIST_MARK, '').replace(/\n\s*/g, ' '));
      return { name: block.startsWith('-') ? 'ul' : 'ol', items };
    });
}

const element = ({ name, text, items }, attributes = '') => {
  const content = items ? items.map((item) => `\n<li>${inline(item)}</li>`).join('') : inline(text);
  return `<${name}${attributes}>${content}${items ? '\n' : ''}</${name}>`;
};

/** One page of the quick start: its blocks, one after another. */
export const pageMarkup = (markdown) =>
  blocks(markdown)
    .map((block) => element(block))
    .join('\n');

const idOf = (heading) =>
  `help-${heading
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')}`;

/** The manual: a section for the title, one for the contents, and one a chapter. */
export function manualMarkup(markdown) {
  const sections = [[]];
  const chapters = [];
  for (const block of blocks(markdown)) {
    const { name, text } = block;
    if (name === 'h2') {
      sections.push([]);
      chapters.push({ text, within: [] });
    } else if (name === 'h3') chapters.at(-1).within.push({ text });
    sections.at(-1).push(element(block, name === 'h2' || name === 'h3' ? ` id="${idOf(text)}"` : ''));
  }
  const entry = ({ text, within = [] }) =>
    `<li><a href="#${idOf(text)}">${inline(text)}</a>${within.length > 0 ? `<ul>${within.map(entry).join('\n')}</ul>` : ''}</li>`;
  const contents = [
    '<h2 id="help-contents">Contents</h2>',
    `<ul class="help-index">\n${chapters.map(entry).join('\n')}\n</ul>`,
  ];
  sections.splice(1, 0, contents);
  return sections.map((lines) => `<div class="help-section">\n${lines.join('\n')}\n</div>`).join('\n');
}

/** For the build: an import of one of these texts answers its markup. */
export const guideTexts = () => ({
  name: 'guide-texts',
  transform(text, id) {
    if (!id.endsWith('.md')) return null;
    const markup = basename(id) === 'help.md' ? manualMarkup(text) : pageMarkup(text);
    return { code: `export default ${JSON.stringify(markup)};`, map: null };
  },
});
