import { demoStore } from './build';
import { moduleText, packagedDocument } from './document';

export function demoModule(): string {
  return moduleText(packagedDocument(demoStore()));
}
