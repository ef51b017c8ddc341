/*
 * Checks how a sparsely stored sound is filled in. The default tables are first compared with the
 * parameter id lists, then single lookups run through `padParamValue`, and last come the rows that
 * picking an effect type or filter mode writes. The tests share no state of their own.
 */
import { expect, test } from 'vitest';
import { FILTER_TYPE_DEFAULTS, KIT_FX_LEGACY_DEFAULTS, PAD_PARAM_DEFAULTS, TRACK_ABSENT } from './defaults';
import { GLOBAL_PARAM_IDS, PARAM_IDS } from './params';
import { effectTypeRow, filterTypeRow, padParamValue } from './values';

test('every parameter the engine knows has a default, and nothing else has', () => {
  // `voiceMode` has an id but no default, so its lookup below gives undefined.
  const stored = Object.keys(PARAM_IDS).filter((key) => key !== 'voiceMode');
  expect(Object.keys(PAD_PARAM_DEFAULTS.base).sort()).toEqual(stored.sort());
  expect(Object.keys(KIT_FX_LEGACY_DEFAULTS).sort()).toEqual([...Object.keys(GLOBAL_PARAM_IDS), 'masterGain'].sort());
  // A place may only override keys that the base has; otherwise the key would be undefined at
  // other places.
  for (const place of PAD_PARAM_DEFAULTS.byIndex) {
    expect(Object.keys(place).filter((key) => !Object.hasOwn(PAD_PARAM_DEFAULTS.base, key))).toEqual([]);
  }
});

test('the shared absent blocks cannot be written', () => {
  expect(() => (TRACK_ABSENT.pattern.steps as unknown[]).push({})).toThrow();
});

// Stored values win even when 0 or empty, then the slot's effect type, then the place, then the
// base. `constructor` must not reach inherited properties.
test.each([
  [null, 0, 'osc1Freq', 60],
  [{}, 12, 'osc1Freq', 80],
  [{}, 4, 'osc1FreqEnv', 100],
  [{ osc1Freq: 0 }, 0, 'osc1Freq', 0],
  [{ padType: '' }, 0, 'padType', ''],
  [{ effect2Type: 'chorus' }, 0, 'effect2Mix', 0.3],
  [{ effect2Type: 'chorus' }, 0, 'effect2Tone', 0.5],
  [{ effect2Type: 'reverb' }, 0, 'effect2Mix', 0.25],
  [{ effect2Type: 'delay' }, 0, 'effectParam1', 0.5],
  [{ effectType: 'delay' }, 0, 'effect2Param1', 0.5],
  [{ effectType: 'constructor' }, 0, 'effectMix', 0.5],
  [{}, 0, 'voiceMode', undefined],
  [{}, 0, 'legato', undefined],
  [{}, 0, 'constructor', undefined],
])('%j at place %i plays %s as %s', (params, place, key, value) => {
  expect(padParamValue(params, place, key)).toBe(value);
});

test('a change between two guises of one effect keeps the knobs as they sound', () => {
  const overdriven = { effectType: 'overdrive', effectParam2: 0.9 };
  // Param1 is not stored, so overdrive's default 0.3 stays instead of distortion's 0.25.
  expect(effectTypeRow(overdriven, 'effect', 'distortion')).toMatchObject({ Param1: 0.3, Param2: 0.9 });
  expect(effectTypeRow(overdriven, 'effect', 'bitcrusher')).toEqual({ Mix: 1, Param1: 0.25 });
  expect(effectTypeRow(overdriven, 'effect2', 'distortion')).toMatchObject({ Param1: 0.25, Param2: 0.5 });
  expect(effectTypeRow(overdriven, 'effect', 'none')).toEqual({});
});

test('a filter mode starts at its own values, a null at the bottom of the knob', () => {
  // Freq is null in the table, so it becomes 20, the minimum of `filter2Freq` in `MOD_TARGETS`.
  expect(filterTypeRow('filter2', 'highpass')).toEqual({ Mix: 1, Freq: 20, Q: 1, KeyTrack: 0 });
  expect(filterTypeRow('filter', 'disable')).toEqual({});
  expect(FILTER_TYPE_DEFAULTS.highpass.Freq).toBeNull();
});
