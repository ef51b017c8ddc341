/*
 * Checks which knobs an automation lane holds, and which stored kit values go back to the engine
 * when the lane is removed or emptied. The methods run on a bare view whose slot, kit and engine
 * are stubs. Edits, checkpoints and engine values land in one list, so their order is tested along
 * with their content.
 */
import { expect, test } from 'vitest';
import type { LaneId, TrackId } from '../../vocabulary';
import { PelmatraApp } from '../shell/app';
import '../store/app_model';
import './app_modulation';

const track = 'pad1' as TrackId;

/** A track with one lane, in a kit that stores its cutoff. `sent` are the edits in their order. */
function viewWith(target: string): { view: PelmatraApp; sent: string[] } {
  const sent: string[] = [];
  const lane = { id: 'lane1', target, points: [{ t: 0, v: 1, b: 0 }] };
  const slot = { tracks: [{ automation: [lane] }] };
  const view: PelmatraApp = Object.create(PelmatraApp.prototype);
  const given = {
    _snapCurSlot: slot,
    _snapSlot: () => slot,
    _viewPattern: 'pat1',
    _viewedPos: () => 0,
    _trackHome: () => ({ pos: 0 }),
    _homePad: () => ({ params: { filterFreq: 500 } }),
    // An id that is not in the list gives -1, which `??` lets through; 0 comes only from a call
    // without a list.
    resolveId: (_kind: string, id: string, list?: { id: string }[]) => list?.findIndex((item) => item.id === id) ?? 0,
    engine: { pad: () => ({ setParam: (name: string, value: number) => sent.push(`${name} ${value}`) }) },
    _checkpoint: () => sent.push('checkpoint'),
    _editPreview: () => null,
    _patternView: () => null,
    _emitSlotTrackEdit: (op: string) => sent.push(op),
    _setLanePoints: () => sent.push('setLanePoints'),
    _refreshFromStore: () => {},
  };
  // Own properties shadow what the prototype has under the same name, accessors included.
  for (const [name, value] of Object.entries(given)) Object.defineProperty(view, name, { value });
  return { view, sent };
}

test.each([
  ['filterFreq', ['filterFreq'], ['filterFreq 500']],
  ['filterQ', ['filterQ'], []],
  ['allOscLevel', ['osc1Gain', 'osc4Gain'], []],
  ['cc:74', [], []],
])('a lane on %s holds its knobs, and gives back what the kit stores', (target, knobs, back) => {
  const keys = ['filterFreq', 'filterQ', 'osc1Gain', 'osc4Gain', 'cc:74'];
  const { view, sent } = viewWith(target);
  expect(keys.filter((key) => view._isParamLaneLocked(0, key))).toEqual(knobs);
  expect(view._removeAutomationLane(track, 'lane1' as LaneId)).toBe(true);
  expect(view._clearAutomationPoints(track, 'lane1' as LaneId)).toBe(true);
  // The stubs record and change nothing, so lane1 is still there for the second call. For
  // filterFreq the 500 follows each edit; filterQ has no stored value, so nothing follows.
  expect(sent).toEqual(['checkpoint', 'removeLane', ...back, 'checkpoint', 'setLanePoints', ...back]);
  expect(view._removeAutomationLane(track, 'lane2' as LaneId)).toBe(false);
});
