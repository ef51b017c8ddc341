/*
 * Reads the generated manual as text: the ids of its second- and third-level headings must equal
 * the in-page link targets, in order and without repeats.
 */
import { expect, test } from 'vitest';

test('each heading of the manual is in its contents once, and every link there finds its heading', async () => {
  await import('./manual');
  const found = (pattern: RegExp) => [...(globalThis.HELP_HTML ?? '').matchAll(pattern)].map(([, id]) => id);
  const headings = found(/<h[23] id="([^"]+)"/g).filter((id) => id !== 'help-contents');
  expect(headings.length).toBeGreaterThan(10);
  expect(found(/href="#([^"]+)"/g)).toEqual(headings);
  expect(new Set(headings).size).toBe(headings.length);
});
