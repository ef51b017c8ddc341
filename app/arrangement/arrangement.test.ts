/*
 * Runs single methods of the app's classes without building an app. The method under test is taken
 * off its prototype and called on a plain object that holds the fields and stubbed helpers its
 * cases need, so a method that starts to read another field of `this` needs that field added here.
 * The stubs record what the method hands on: the rows of a menu, the question of a confirm dialog,
 * the number of dialogs opened. The tables set a state beside the record expected from it.
 */
import { expect, test, vi } from 'vitest';
import type { PelmatraApp } from '../shell/app';
import { AppDialogs } from '../shell/app_dialogs';
import { AppActionMenus, type MenuItem } from './app_action_menus';
import { AppPatterns } from './app_patterns';
import { AppTrackTools } from './app_track_tools';
import { AppTracks } from './app_tracks';

/**
 * The cast goes through `unknown`, so the compiler reports no missing field; it turns up as
 * undefined when the method runs.
 */
const viewOf = (fields: object) => fields as unknown as PelmatraApp;

const nothing = { _clipboard: {}, _stepClipboard: false, _trackCount: 3, padTypes: ['drum'], _viewedPos: () => 0 };
const steps = { ...nothing, _clipboard: { pattern: { kind: 'steps' } } };
const whole = { ...nothing, _clipboard: { pattern: { kind: 'full' } } };

test.each([
  ['Pattern, before any copy', '_openPatternActions', nothing, ['Paste', 'Paste steps']],
  ['Pattern, after a copy of its steps', '_openPatternActions', steps, ['Paste']],
  ['Pattern, after a copy', '_openPatternActions', whole, []],
  ['Pattern, on a kit without tracks', '_openPatternActions', { ...whole, _trackCount: 0 }, ['Paste steps']],
  ['Track, before any copy', '_openTrackActions', nothing, ['Paste track', 'Paste all', 'Paste page']],
  ['Track, after a copy of steps', '_openTrackActions', { ...nothing, _stepClipboard: true }, ['Paste track']],
  ['Synth, before any copy', '_openVoiceActions', nothing, ['Paste']],
] as const)('the menu of %s greys what cannot be done', (_, menu, state, greyed) => {
  let items: readonly MenuItem[] = [];
  const view = viewOf({ ...state, _openActionMenu: (_title: string, rows: typeof items) => (items = rows) });
  if (menu === '_openPatternActions') AppActionMenus.prototype[menu].call(view, 'pat1');
  else AppActionMenus.prototype[menu].call(view, {} as HTMLElement, 'pat1', 'pad1');
  // A row may be falsy or carry no label, hence the guards. Labels are compared in menu order.
  expect(items.flatMap((item) => (item && 'label' in item && item.disabled ? [item.label] : []))).toEqual(greyed);
});

test.each([
  ['alone and empty', 1, [], null],
  ['alone with music', 1, ['pad1'], 'Delete track "Kick" and its steps?'],
  [
    'shared and empty',
    2,
    [],
    'Track "Kick" is in use by 1 other pattern and will be removed there too. Are you sure you want to continue?',
  ],
  [
    'shared by several, with music',
    3,
    ['pad1'],
    'Track "Kick" is in use by 2 other patterns and will be removed there too, with its steps. ' +
      'Are you sure you want to continue?',
  ],
])('deleting a track that is %s asks only for what would be lost', async (_, users, lanes, question) => {
  const asked: string[] = [];
  const home = { kit: { id: 'kit1' }, pos: 0 };
  const view = viewOf({
    _viewPattern: 'pat1',
    _trackHome: () => home,
    _trackName: () => 'Kick',
    // The list counts the pattern in view: 3 users are pat1, pat2 and pat3, and the question
    // speaks of 2 others.
    _patternsOn: () => Array.from({ length: users }, (_each, at) => ({ id: `pat${at + 1}` })),
    engine: { content: async () => ({ steps: [], lanes }) },
    _openConfirmDialog: async (_title: string, message: string) => {
      asked.push(message);
      return false;
    },
    // Throwing marks that the deletion went past the question and stops it there. The dialog
    // answers false, so only the case that asks nothing gets this far.
    _flushPadQueuedWrites: () => {
      throw new Error('deleted');
    },
  });
  const deleted = AppTracks.prototype._deleteTrack.call(view, 'pad1');
  if (question === null) await expect(deleted).rejects.toThrow('deleted');
  else await deleted;
  expect(asked).toEqual(question === null ? [] : [question]);
});

test.each([
  [400, false],
  [600, true],
])('a level that takes %i ms to measure says so: %s', async (ms, says) => {
  vi.useFakeTimers();
  const _openDialog = vi.fn();
  // `setTimeout` hands its third argument to the callback, so the promise resolves with `{ ok:
  // true }`.
  const measureVoiceLevel = () => new Promise((done) => setTimeout(done, ms, { ok: true }));
  const { _openWaitDialog } = AppDialogs.prototype;
  const view = viewOf({ engine: { measureVoiceLevel }, _openDialog, _openWaitDialog });
  void AppTrackTools.prototype._measureVoiceLevel.call(view, 'pad1');
  // The async form lets promise callbacks run between timers. 1000 ms outlasts both measurements,
  // so a dialog that opens late is counted too.
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  expect(_openDialog).toHaveBeenCalledTimes(Number(says));
});

test.each([
  ['by its own name, wherever it has moved meanwhile', [{}], ['Song pat1 has content. Delete anyway?']],
  ['by no word while it is empty', [], []],
])('a pattern is asked about %s', async (_, steps, questions) => {
  let order = ['pat1', 'pat2'];
  const asked: string[] = [];
  const view = viewOf({
    _patternPos: (id: string) => order.indexOf(id),
    _snapMeta: () => ({ slots: order.map((id) => ({ id, name: `Song ${id}` })) }),
    engine: {
      content: async () => {
        // The patterns swap places while the content is read: pat1 goes from index 0 to 1. A
        // position taken before the wait would then name pat2.
        order = ['pat2', 'pat1'];
        return { steps, lanes: [] };
      },
    },
    _pushUndo: () => {},
    _deletePattern: () => {},
    _openConfirmDialog: async (_title: string, message: string) => {
      asked.push(message);
      return false;
    },
  });
  await AppPatterns.prototype._confirmDeletePattern.call(view, 'pat1');
  expect(asked).toEqual(questions);
});
