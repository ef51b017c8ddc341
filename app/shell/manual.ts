// The manual of the Help view, made from docs/help.md. The document uses headings, paragraphs, lists and bold words only.

import source from '../../docs/help.md?raw';

const idOf = (heading: string) => `help-${heading.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`.replace(/-$/, '');

function blockHtml(block: string): string {
  const text = block
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>');
  const [, marks, heading] = /^(#+) (.+)$/.exec(text) ?? [];
  if (marks === '#') return `<h1>${heading}</h1>`;
  if (marks) return `<h${marks.length} id="${idOf(heading)}">${heading}</h${marks.length}>`;
  if (!text.startsWith('- ')) return `<p>${text}</p>`;
  const items = text.slice(2).split('\n- ');
  return `<ul>${items.map((item) => `<li>${item}</li>`).join('')}</ul>`;
}

/** A section a chapter; after the title's comes the list of them all. */
export function manualHtml(markdown: string): string {
  const sections = markdown.trim().split(/\n+(?=## )/);
  const entries = sections.slice(1).map((chapter) => {
    const [title, ...parts] = [...chapter.matchAll(/^###? (.+)$/gm)].map(
      ([, heading]) => `<a href="#${idOf(heading)}">${heading}</a>`,
    );
    return `<li>${title}${parts.length > 0 ? `<ul><li>${parts.join('</li><li>')}</li></ul>` : ''}</li>`;
  });
  const contents = `<h2 id="help-contents">Contents</h2><ul class="help-index">${entries.join('')}</ul>`;
  const [title, ...chapters] = sections.map((section) =>
    section
      .split(/\n{2,}/)
      .map(blockHtml)
      .join('\n'),
  );
  return [title, contents, ...chapters].map((html) => `<div class="help-section">${html}</div>`).join('\n');
}

globalThis.HELP_HTML ??= manualHtml(source);
