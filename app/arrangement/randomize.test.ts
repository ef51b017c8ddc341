/*
 * Checks which settings get through when remembered or given values do not match the defaults or
 * the controls.
 */
import { expect, test } from 'vitest';
import { randomizeRead, randomizeShow } from './randomize_form';
import { randomizeSticky } from './randomize_settings';

test('a dialog opens on what was rolled last, as far as it still says something', () => {
  const defaults = { density: 0.5, fill: false, character: 'Bass' };
  // Only `density` passes: `fill` is stored as a number where the default is a boolean, and `gone`
  // has no default.
  expect(randomizeSticky(defaults, { density: 0.7, fill: 1, gone: 3 })).toEqual({ ...defaults, density: 0.7 });
  for (const stored of [undefined, null, 'x', 7]) expect(randomizeSticky(defaults, stored)).toEqual(defaults);
});

test('a control whose field the settings lack keeps what it shows', () => {
  const shown: Record<string, unknown> = { low: 36, high: 60 };
  const control = (name: string) => ({ get: () => shown[name], set: (value: unknown) => void (shown[name] = value) });
  const fields = { low: control('low'), high: control('high') };
  randomizeShow(fields, { high: 72, density: 1 });
  // `density` has no control and is dropped; `low` is not given and stays 36.
  expect(randomizeRead(fields)).toEqual({ low: 36, high: 72 });
});
