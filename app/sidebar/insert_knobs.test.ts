/*
 * Checks the insert tables against the engine's vocabulary: the picker offers every type but
 * 'pass', and the keys gathered from the tables each have a declared twin for the second slot.
 */
import { expect, test } from 'vitest';
import { GLOBAL_INSERT_TYPE_IDS, GLOBAL_PARAM_IDS, PAD_REF_PARAMS } from '../../vocabulary';
import {
  COMPRESSOR_ROWS,
  DYNAMIC_EQ_BANDS,
  DYNAMIC_EQ_SHARED,
  INSERT_ROWS,
  INSERT_TYPES,
  insertKey,
} from './insert_knobs';

test('both slots offer every type of the engine, over parameters of their own', () => {
  const types = INSERT_TYPES.map(([type]) => type);
  expect([...types, 'pass'].sort()).toEqual(Object.keys(GLOBAL_INSERT_TYPE_IDS).sort());

  const rows = [
    COMPRESSOR_ROWS,
    [DYNAMIC_EQ_SHARED],
    DYNAMIC_EQ_BANDS.map(({ row }) => row),
    ...Object.values(INSERT_ROWS),
  ];
  const knobs = rows.flat(2).map(({ key }) => key);
  const keys = [...new Set([...knobs, ...DYNAMIC_EQ_BANDS.map(({ mode }) => mode), 'insertType' as const])];
  const twins = keys.map((key) => insertKey(2, key));
  expect(twins.filter((key) => !Object.hasOwn(GLOBAL_PARAM_IDS, key))).toEqual([]);
  // A key that `insertKey` returns unchanged would be one parameter edited by both slots, and
  // would leave this set short of twice the keys.
  expect(new Set([...keys, ...twins]).size).toBe(2 * keys.length);
  expect(PAD_REF_PARAMS).toContain(insertKey(2, 'compSidechainPad'));
});
