/** Every operation under the name that edits call it by. */

import type { EditName } from '../../../../vocabulary';
import { cellEdits } from './cells';
import { clipboardEdits } from './clipboards';
import { kitEdits, withKitFxParam } from './kits';
import { laneEdits } from './lanes';
import { controlEdits, midiEdits } from './midi';
import { modulatorEdits } from './modulators';
import { homeView, kitView, type Operation, type Operations, showing } from './operation';
import { overrideEdits } from './overrides';
import { patternEdits } from './patterns';
import { projectEdits } from './project';
import { songEdits } from './song';
import { timingEdits } from './timing';
import { trackEdits, withPadParam } from './tracks';

/** A controller has moved the sound already and may be further on: these only store what it did. */
const reflections = {
  ...showing(homeView, { reflectKitParam: withPadParam }),
  ...showing(kitView, { reflectKitFxParam: withKitFxParam }),
};

const table: Operations<EditName> = {
  ...projectEdits,
  ...patternEdits,
  ...kitEdits,
  ...trackEdits,
  ...timingEdits,
  ...cellEdits,
  ...overrideEdits,
  ...modulatorEdits,
  ...laneEdits,
  ...songEdits,
  ...midiEdits,
  ...controlEdits,
  ...reflections,
  ...clipboardEdits,
};

export const operations: ReadonlyMap<string, Operation> = new Map(Object.entries(table));
