/*
 * Takes one edited project through changeBetween and changed, with structuredClone standing for
 * the crossing between threads, and checks what arrives for equality, for kept identity and for
 * how little was sent.
 */
import { expect, test } from 'vitest';
import { changeBetween, changed } from './changes';
import { cells, project, step } from './fixture';

test('an edit travels alone, and what it did not touch stays the same object on the other side', () => {
  const before = project({
    kits: { kit1: { pad1: { gain: 1 }, pad2: {} } },
    patterns: [{ tracks: { pad1: { cells: cells(16, { 0: step([60]) }) }, pad2: { cells: cells(16, {}) } } }],
    song: [{}, {}],
  });
  const there = structuredClone(before);
  const { pad1, pad2 } = before.kits.kit1.pads;
  // JSON.parse makes "__proto__" an own key, where an object literal would set the prototype. The
  // song goes from two rows to one, so that list travels whole.
  const after = {
    ...before,
    kits: { kit1: { ...before.kits.kit1, pads: { pad2, pad1: { ...pad1, params: JSON.parse('{"__proto__":1}') } } } },
    song: before.song.slice(1),
  };
  const change = structuredClone(changeBetween(before, after)!);
  const arrived = changed(there, change) as typeof after;
  expect(arrived).toEqual(after);
  expect(Object.hasOwn(arrived.kits.kit1.pads.pad1.params, '__proto__')).toBe(true);
  expect(arrived.kits.kit1.pads.pad2).toBe(there.kits.kit1.pads.pad2);
  expect(arrived.cells).toBe(there.cells);
  expect(JSON.stringify(change)).not.toContain('noteNum');
  expect(changeBetween(after, after)).toBeNull();
});
