/**
 * The view's only door to the engine: one operation an action, grouped by subject in `actions/`. Between calls it
 * remembers the stream's rate and whether there is one, and nothing else.
 */
import {
  DELAY_TYPE_IDS,
  EFFECT_TYPE_IDS,
  ENUM_PARAM_TABLES,
  ENV_MODE_IDS,
  FILTER_TYPE_IDS,
  GLOBAL_INSERT_TYPE_IDS,
  GLOBAL_PARAM_IDS,
  LFO_TYPE_IDS,
  LFO_WAVE_IDS,
  OSC_MOD2_IDS,
  OSC_MOD3_IDS,
  OSC_MOD4_IDS,
  OSC_TYPE_IDS,
  PARAM_IDS,
  PERF_MODE_IDS,
  REVERB_TYPE_IDS,
  SHARING_IDS,
  VOICE_STEAL_IDS,
} from '../../vocabulary';
import { fileActions } from './actions/files';
import { _paramId, _paramValue, liveActions } from './actions/live';
import { midiActions } from './actions/midi';
import { offlineActions } from './actions/offline';
import { persistenceActions } from './actions/persistence';
import { pictureActions } from './actions/pictures';
import { previewActions } from './actions/previews';
import { sampleActions } from './actions/samples';
import { storeActions } from './actions/store';
import { type StreamState, streamActions } from './actions/stream';
import { transportActions } from './actions/transport';
import { type Actions, bind, caller, SERVICE } from './call';
import { type Exec, platform } from './platform';

export type * from './actions/persistence';
export type * from './actions/pictures';
export type * from './actions/stream';

const tables = {
  PARAM_IDS,
  ENUM_PARAM_TABLES,
  OSC_TYPE_IDS,
  OSC_MOD2_IDS,
  OSC_MOD3_IDS,
  OSC_MOD4_IDS,
  VOICE_STEAL_IDS,
  ENV_MODE_IDS,
  FILTER_TYPE_IDS,
  EFFECT_TYPE_IDS,
  GLOBAL_PARAM_IDS,
  GLOBAL_INSERT_TYPE_IDS,
  DELAY_TYPE_IDS,
  REVERB_TYPE_IDS,
  PERF_MODE_IDS,
  SHARING_IDS,
  LFO_TYPE_IDS,
  LFO_WAVE_IDS,
};

export function audioEnginePlugin(exec: Exec) {
  const stream: StreamState = { sampleRate: 48000, initialised: false };
  const operations = bind(caller(exec), {
    ...streamActions(stream),
    ...liveActions,
    ...midiActions,
    ...storeActions,
    ...persistenceActions,
    ...fileActions,
    ...previewActions,
    ...transportActions,
    ...offlineActions,
    ...sampleActions,
    ...pictureActions,
  } satisfies Required<Omit<Actions, 'recoveryPinImport'>>);
  return Object.assign(stream, tables, { _paramId, _paramValue }, operations);
}

export type AudioEnginePlugin = ReturnType<typeof audioEnginePlugin>;

platform()?.define(`pelmatra-audio-engine-plugin.${SERVICE}`, SERVICE, audioEnginePlugin);
