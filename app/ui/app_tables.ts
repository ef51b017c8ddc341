// The view's words and numbers over what the engine defines, by subject. Each table is checked against the engine's as
// it loads, in this order, and the first that is out of step stops the start.

import './tables/osc_target_words';
import './tables/oscillators';
import './tables/targets';
import './tables/choices';
import './tables/view_constants';
import './tables/midi_names';
import './tables/midi_controls';
import './tables/effects';
import './tables/scales';

export * from './tables/choices';
export { engineVocabOptions } from './tables/coverage';
export * from './tables/effects';
export * from './tables/midi_controls';
export * from './tables/midi_names';
export * from './tables/osc_target_words';
export * from './tables/oscillators';
export * from './tables/scales';
export * from './tables/targets';
export * from './tables/view_constants';
export * from './tables/vu';
