import type { BrowserContext, Page } from 'playwright-core';

/** For whoever has seen the quick start: it is not offered again in this run of the app. */
export function passQuickStart(pages: BrowserContext | Page): Promise<unknown> {
  return pages.addInitScript(() => {
    // A page without an address has no storage.
    if (location.protocol.startsWith('http')) sessionStorage.setItem('pelmatra.quickStartOffered', '1');
  });
}
