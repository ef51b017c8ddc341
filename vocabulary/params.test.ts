/*
 * Guards the number tables that engine and page share: numbers stay unique within a table, choices
 * resolve by their exact name, and lists kept in wire order match the numbers. The sync divisions
 * are checked against the arithmetic of their own labels.
 */
import { expect, test } from 'vitest';
import { FILTER_TYPE_VALUES, OSC_TYPE_VALUES, PAD_EFFECT_TYPES, REVERB_TYPE_VALUES } from './bounds';
import { OSC_MODS } from './oscillators';
import {
  type ChoiceParamName,
  EFFECT_TYPE_IDS,
  ENUM_PARAM_TABLES,
  FILTER_TYPE_IDS,
  GLOBAL_PARAM_IDS,
  MASTER_DELAY_DIV_IDS,
  namesByNumber,
  OSC_MOD2_IDS,
  OSC_MOD3_IDS,
  OSC_MOD4_IDS,
  OSC_TYPE_IDS,
  ownValue,
  PARAM_IDS,
  REVERB_TYPE_IDS,
} from './params';
import { ARP_RATE_RATIOS, PAD_DELAY_DIV_V01, PAD_DELAY_DIVISIONS, SYNC_DIVISIONS } from './sync';

test('every parameter number names one parameter, and free numbers name none', () => {
  const voice = namesByNumber(PARAM_IDS);
  const kit = namesByNumber(GLOBAL_PARAM_IDS);
  // The reverse map keeps one name for each number, so two parameters sharing a number would make
  // it smaller than the table.
  expect(voice.size).toBe(Object.keys(PARAM_IDS).length);
  expect(kit.size).toBe(Object.keys(GLOBAL_PARAM_IDS).length);
  expect([voice.get(102), kit.get(102)]).toEqual(['osc3PulseWidth', 'delayMix']);
  expect([27, 350].map((id) => voice.get(id))).toEqual([undefined, undefined]);
  expect([101, 150].map((id) => kit.get(id))).toEqual([undefined, undefined]);
});

// A choice's number depends on the parameter: "distortion" is 1 for a track effect but 2 for a kit
// insert. Oscillator 2 can act only on oscillator 1, so "fm2" has no number there.
test.each<[ChoiceParamName, string, number | undefined]>([
  ['osc2Type', 'sawtooth', 2],
  ['insertType', 'pass', 0],
  ['effectType', 'distortion', 1],
  ['insertType', 'distortion', 2],
  ['delayType', 'pingPong', 1],
  ['delayType', 'pingpong', undefined],
  ['delayTimeSyncDiv', '16', 28],
  ['delayTimeSyncDiv', '24', undefined],
  ['osc2Mod', 'fm2', undefined],
  ['filterType', 'constructor', undefined],
])('%s "%s" is sent as %s', (param, choice, id) => {
  expect(ownValue(ENUM_PARAM_TABLES[param], choice)).toBe(id);
});

test('lists that stand in wire order agree with the numbers', () => {
  const lists: [readonly string[], Readonly<Record<string, number>>][] = [
    [OSC_TYPE_VALUES, OSC_TYPE_IDS],
    [FILTER_TYPE_VALUES, FILTER_TYPE_IDS],
    [PAD_EFFECT_TYPES, EFFECT_TYPE_IDS],
    [['none', ...OSC_MODS[2].map(({ name }) => name)], OSC_MOD2_IDS],
    [['none', ...OSC_MODS[3].map(({ name }) => name)], OSC_MOD3_IDS],
    [['none', ...OSC_MODS[4].map(({ name }) => name)], OSC_MOD4_IDS],
    [SYNC_DIVISIONS.slice(0, 29).map(({ label }) => label), MASTER_DELAY_DIV_IDS],
  ];
  // Names are fetched by number from 0 up, because object keys such as '1' and '16' enumerate
  // before '1/128'. A gap in the numbers would show as undefined, and "saw" wins over "sawtooth"
  // as the first name of 2.
  for (const [names, ids] of lists)
    expect(names).toEqual([...Array(namesByNumber(ids).size).keys()].map((id) => namesByNumber(ids).get(id)));
});

test('every reverb is offered, from the smallest room on and not by its number', () => {
  expect(new Set<string>(REVERB_TYPE_VALUES)).toEqual(new Set(Object.keys(REVERB_TYPE_IDS)));
  expect(REVERB_TYPE_VALUES.slice(0, 3)).toEqual(['room', 'chamber', 'hall']);
  expect([REVERB_TYPE_IDS.hall, REVERB_TYPE_IDS.chamber]).toEqual([1, 2]);
});

test('a division lasts what its label says, and the synced delay takes a run of them', () => {
  for (const { label, beats } of SYNC_DIVISIONS) {
    // For '1/8T' this gives 4 * 1 * (2/3) / 8, a third of a quarter note. A whole label such as
    // '1T' has no denominator and takes 1.
    const [, num, den = '1', mark] = /^(\d+)(?:\/(\d+))?([TD]?)$/.exec(label) ?? [];
    const stretch = mark === 'T' ? 2 / 3 : mark === 'D' ? 3 / 2 : 1;
    expect(beats, label).toBeCloseTo((4 * Number(num) * stretch) / Number(den), 12);
  }
  expect(SYNC_DIVISIONS.map(({ beats }) => beats)).toEqual(
    SYNC_DIVISIONS.map(({ beats }) => beats).sort((a, b) => a - b),
  );
  // The track delay lists its divisions from longest to shortest, '1/4' down to '1/64'. The copy
  // matters, as reverse works in place and would turn the shared list round.
  expect([...PAD_DELAY_DIVISIONS].reverse()).toEqual(SYNC_DIVISIONS.slice(2, 15).map(({ label }) => label));
  // Thirteen divisions spread evenly over 0 to 1, rounded to ten decimals: the second stands at
  // 0.0833333333.
  expect(PAD_DELAY_DIV_V01).toEqual(PAD_DELAY_DIVISIONS.map((_, i) => Number((i / 12).toFixed(10))));
  expect(ARP_RATE_RATIOS).toHaveLength(15);
});
