/*
 * Pins the target tables: which parameters they hold, in which order, and with which range and
 * flags. Targets are looked up by key in MOD_TARGETS, and whole rows are compared, so an added
 * flag fails too.
 */
import { expect, test } from 'vitest';
import { MOD_FIELDS, OSC_COUNT } from './bounds';
import { PARAM_IDS, type ParamName } from './params';
import { AGGREGATE_TARGETS, MOD_CC_FIELDS, MOD_TARGETS } from './targets';

/**
 * Undefined for a key without a row, which lets it serve as a filter below.
 */
const target = (key: ParamName) => MOD_TARGETS.find((row) => row.key === key);

test('every target is a voice parameter, once, in the order of the lists', () => {
  const keys = MOD_TARGETS.map(({ key }) => key);
  expect(new Set(keys).size).toBe(keys.length);
  expect(keys.filter((key) => !Object.hasOwn(PARAM_IDS, key))).toEqual([]);
  // Places count from 0, so a target inserted early shifts every landmark behind it.
  const landmarks = {
    gain: 0,
    osc1Gain: 21,
    osc2Gain: 40,
    osc4SyncSweep: 102,
    filterMix: 103,
    effectMix: 125,
    arpShift: 156,
  };
  expect(Object.fromEntries(Object.keys(landmarks).map((key) => [key, keys.indexOf(key as ParamName)]))).toEqual(
    landmarks,
  );
  for (const { members, after } of AGGREGATE_TARGETS) {
    // Members without a row drop out before the count.
    expect(members.filter(target)).toHaveLength(OSC_COUNT);
    expect(after).toBe('portamentoTime');
  }
});

test('targets carry their taper and who may reach them', () => {
  expect(target('gain')).toEqual({ key: 'gain', min: 0, max: 4, sq: true, perVoiceChannel: true });
  expect(target('osc3FreqEnv')).toEqual({
    key: 'osc3FreqEnv',
    min: 0.1,
    max: 2000,
    log: true,
    drumOnly: true,
    noEnv: true,
  });
  expect(target('osc2Octave')).toEqual({ key: 'osc2Octave', min: -4, max: 4, lockOnly: true });
  expect(target('effectTone')).toEqual({ key: 'effectTone', min: 0, max: 1 });
  expect(MOD_TARGETS.some(({ key }) => String(key) === 'osc1ModDepth')).toBe(false);
  // The log taper divides by min and wins over the square one, so a log row needs a min above 0
  // and no `sq`.
  expect(MOD_TARGETS.filter(({ log, sq, min }) => log && (sq || min <= 0))).toEqual([]);
});

test('modulator fields stand in wire order', () => {
  expect(MOD_FIELDS.map(({ name }) => name)).toEqual(MOD_CC_FIELDS);
});
