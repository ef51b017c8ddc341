/*
 * These tests check how values that come in for parameters reach the store, the knobs and the
 * sidebar. The methods of `AppReflection` run on an object made from its prototype, whose stubs
 * write into three shared lists: edits emitted, knobs turned and sidebar draws asked for.
 * Modulator values are expected in the store at once. Voice and kit values are held back until a
 * timer runs, so the clock is faked and moved by hand.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { GLOBAL_PARAM_IDS, MOD_CC_FIELDS, PARAM_IDS } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import { AppCcMappings } from './app_cc_mappings';
import { AppReflection } from './app_reflection';

const edits: object[] = [];
const turned: unknown[] = [];
const draws: string[] = [];

/**
 * A place in a list is recorded with a `#`, so the expected lists also show which of the two
 * setters was called.
 */
const knob = (name: string, values?: readonly unknown[]) => ({
  el: { isConnected: true },
  values,
  setValue: (value: number) => turned.push([name, value]),
  setDiscreteIndex: (place: number) => turned.push([name, `#${place}`]),
});
/**
 * Turns an id back into its name by searching the table, and gives undefined for an id that is not
 * in it.
 */
const nameOf = (ids: object) => (id: number) => Object.entries(ids).find(([, one]) => one === id)?.[0];

/** Track pad1 of kit1 is on the screen; pad9 is gone. */
const view = Object.assign(Object.create(AppReflection.prototype), {
  engine: { paramNameById: nameOf(PARAM_IDS), globalParamNameById: nameOf(GLOBAL_PARAM_IDS) },
  sidebarMode: 'pad',
  _selTrack: 'pad1',
  _voiceKnobTrack: 'pad1',
  _voiceKnobByParam: new Map([['pan', knob('pan')]]),
  _kitFxKnobByKey: new Map([['outputGain', knob('outputGain')]]),
  _modKnobByKey: new Map([
    ['lfo:1:speed', knob('speed')],
    ['lfo:1:syncDiv', knob('syncDiv', ['64', '1/128'])],
  ]),
  _paramReflectTimer: null,
  _kitFxReflectTimer: null,
  _modCcKey: AppCcMappings.prototype._modCcKey,
  // `pad2` therefore has a home but is not on the screen, which is a different case from `pad9`.
  _trackHome: (track: string) => (track === 'pad9' ? null : {}),
  _curKitId: () => 'kit1',
  _emitEdit: (op: string, fields: object) => edits.push({ op, ...fields }),
  _scheduleUnaskedSidebarRender: () => draws.push('sidebar'),
}) as PelmatraApp;

beforeEach(() => {
  // The lists are emptied in place, because the stubs write to these same arrays.
  for (const list of [edits, turned, draws]) list.length = 0;
  vi.useFakeTimers();
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => vi.useRealTimers();
});

// Speed is stored as its reciprocal: 4 becomes 0.25, and 0 becomes 1,000,000 instead of infinity.
// With two divisions, place 40 is stored as the last and -3 as the first, while the knob is given
// the raw place. `attack` has no knob in the maps, so nothing turns.
test.each<[field: string, isEnv: boolean, value: number, stored: unknown, turned: unknown[]]>([
  ['speed', false, 4, 0.25, [['speed', 4]]],
  ['speed', false, 0, 1_000_000, [['speed', 0]]],
  ['syncDiv', false, 40, '1/128', [['syncDiv', '#40']]],
  ['syncDiv', false, -3, '64', [['syncDiv', '#-3']]],
  ['attack', true, 0.3, 0.3, []],
])(
  'a modulator’s %s is stored in its own units, its knob turned in the knob’s',
  (field, isEnv, value, stored, moved) => {
    const fieldId = (MOD_CC_FIELDS as readonly string[]).indexOf(field);
    view._applyModParamCc('pad1', isEnv, 1, fieldId, value);
    const mod = [isEnv ? 'env' : 'lfo', 1];
    expect([edits, turned]).toEqual([[{ op: 'setModField', pad: 'pad1', mod, field, value: stored }], moved]);
    // A track off the screen is still written, but no knob moves. A track that is gone and a field
    // id past the end are ignored, so the count of edits rises by just one.
    view._applyModParamCc('pad2', isEnv, 1, fieldId, value);
    view._applyModParamCc('pad9', isEnv, 1, fieldId, value);
    view._applyModParamCc('pad1', isEnv, 1, MOD_CC_FIELDS.length, value);
    expect([edits.length, turned]).toEqual([2, moved]);
  },
);

test('a stream of values is one write of the newest, and the panel is drawn only for what has no knob', () => {
  for (let n = 0; n <= 100; n++) {
    view._reflectVoiceParam('pad1', PARAM_IDS.pan, n / 100);
    view._reflectVoiceParam('pad9', PARAM_IDS.pan, 1);
    view._reflectKitFxParam('kit1', GLOBAL_PARAM_IDS.outputGain, n / 100);
    view._reflectKitFxParam('kit2', GLOBAL_PARAM_IDS.outputGain, 0.5);
  }
  // After 101 rounds nothing has been written, as the timers have not run yet.
  expect(edits).toEqual([]);
  vi.advanceTimersByTime(150);
  expect(edits).toEqual([
    { op: 'reflectKitParam', pad: 'pad1', name: 'pan', value: 1 },
    { op: 'reflectKitFxParam', kitId: 'kit1', name: 'outputGain', value: 1 },
    { op: 'reflectKitFxParam', kitId: 'kit2', name: 'outputGain', value: 0.5 },
  ]);
  // Each knob was turned once, to the newest value. `kit2` was written above, yet the knob on the
  // screen belongs to `kit1` and did not take its 0.5.
  expect([turned, draws]).toEqual([
    [
      ['pan', 1],
      ['outputGain', 1],
    ],
    [],
  ]);
  // `filterType` has no knob in the map, so for the shown track the sidebar has to be drawn.
  // `pad2` is not shown and adds no draw.
  view._reflectVoiceParam('pad1', PARAM_IDS.filterType, 2);
  view._reflectVoiceParam('pad2', PARAM_IDS.filterType, 2);
  // The first flush finds waiting values and answers true. The second finds none left and answers
  // false.
  expect([view._flushPendingParamReflect(), view._flushPendingParamReflect(), draws]).toEqual([
    true,
    false,
    ['sidebar'],
  ]);
});
