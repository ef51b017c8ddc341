/** What `node tools/demo.mjs` runs. */
import { demoStore } from './build';
import { moduleText, packagedDocument } from './document';
import { listenThrough } from './listen';

/**
 * The module and the report are both made from one store, so the measured levels belong to the
 * same demo that is packaged.
 */
export function makeDemo(): { readonly module: string; readonly report: string } {
  const store = demoStore();
  const { lufs, peakDb } = listenThrough(store.project);
  return {
    module: moduleText(packagedDocument(store)),
    report: `The demo plays at ${lufs.toFixed(1)} LUFS and peaks at ${peakDb.toFixed(1)} dB.`,
  };
}
