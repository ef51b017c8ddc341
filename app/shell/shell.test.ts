/*
 * Checks pieces of the shell without starting the app. Methods of the page and shell classes are
 * borrowed from their prototypes and called on a recording view, so what counts is which members
 * they call and in what order. Held keys, voice names and the crash sentence run directly on plain
 * values.
 */
import { expect, test } from 'vitest';
import type { PelmatraApp } from './app';
import { AppPage } from './app_page';
import { AppShell } from './app_shell';
import { voiceNameFromFile } from './file_kinds';
import { HeldKeyMap } from './held_keys';
import { incidentSentence } from './wording';

/** A view that writes down what is called on it. */
function recordingView(fields: object) {
  const calls: string[] = [];
  const view = new Proxy(fields, {
    // Own fields read as values, and any other name answers with a function that logs that name
    // when called. A field the test forgets is therefore a truthy function, not undefined. Writes
    // land in `fields`, so state changes can be read back.
    get: (target, name: string) => (Object.hasOwn(target, name) ? Reflect.get(target, name) : () => calls.push(name)),
  });
  return { view: view as PelmatraApp, calls };
}

test.each([
  ['stopped', { playing: false, backgroundBehaviour: 'off' }, ['_stop', '_schedulePauseStream']],
  ['playing', { playing: true, backgroundBehaviour: 'off' }, ['_stop', '_stop', '_schedulePauseStream']],
  ['kept playing', { playing: true, backgroundBehaviour: 'keep' }, []],
])('a hidden page lets go of fingers, ends the audition, then saves: %s', (_, fields, transport) => {
  const { view, calls } = recordingView(fields);
  AppPage.prototype._onPageHidden.call(view);
  expect(calls).toEqual([
    '_releaseHeldKeysOnInterrupt',
    '_cancelPreviewSession',
    '_flushTypedText',
    ...transport,
    '_flushSaveNow',
    '_releaseWakeLock',
  ]);
});

test('overlapping browsers hold the view until the last one closes, which then catches up once', () => {
  const { view, calls } = recordingView({
    ...{ _viewHolds: 0, _heldPatternSelect: 'pat7', playing: false },
    _catchUpHeldView: AppShell.prototype._catchUpHeldView,
  });
  const first = AppShell.prototype._holdViewForBrowser.call(view);
  const second = AppShell.prototype._holdViewForBrowser.call(view);
  first();
  // A repeated close must not count again: with two holds it would use up the second browser's
  // too, and the view would catch up early.
  first();
  expect(calls).toEqual([]);
  second();
  expect(calls).toEqual(['_onRemotePatternSelect']);
  expect(view._heldPatternSelect).toBeNull();
});

test.each([
  ['has moved on', true, ['_meetPlayingPattern']],
  ['plays on where it was', false, []],
])('a browser that closes while the transport %s', (_, _heldFollow, moves) => {
  const { view, calls } = recordingView({ _heldPatternSelect: 'pat7', playing: true, _heldFollow });
  AppShell.prototype._catchUpHeldView.call(view);
  // Nothing is left to catch up on, so this second call must add no entry.
  AppShell.prototype._catchUpHeldView.call(view);
  expect(calls).toEqual(moves);
});

test('held keys tell of every change, and of nothing else', () => {
  const sizes: number[] = [];
  const held = new HeldKeyMap(({ size }) => sizes.push(size));
  const key = { noteNum: 60, fingerEl: null };
  held.clear();
  held.delete(1);
  held.set(1, key).set(1, key).set('mouse', key);
  held.delete(1);
  held.clear();
  // Emptying an empty map and deleting an unknown key stay silent, but setting the same key again
  // does tell, hence the second 1.
  expect(sizes).toEqual([1, 1, 2, 1, 0]);
});

test.each([
  ['presets/Voices/Bass.pelmatra-voice', 'Bass'],
  ['C:\\voices\\Kick.PELMATRA-VOICE', 'Kick'],
  ['Kit.pelmatra-kit', 'Kit.pelmatra-kit'],
  ['Lead.pelmatra-voice ', 'Lead.pelmatra-voice'],
  ['.pelmatra-voice', ''],
  ['  ', ''],
  [null, ''],
])('a voice from %j is called %j', (file, name) => {
  expect(voiceNameFromFile(file)).toBe(name);
});

test.each([
  ['playing', ' while playing. Sending'],
  ['stopped', ' while it was stopped. Sending'],
  ['', /\d\d(\s?[ap]m)?\. Sending/i],
  ['constructor', /\d\d(\s?[ap]m)?\. Sending/i],
])('a crash says what the app was doing, and never guesses: %j', (activity, part) => {
  // `constructor` is a name that plain objects inherit, so the lookup has to ask for own keys or a
  // function would end up in the sentence.
  expect(incidentSentence({ at: 1_755_600_000_000, activity })).toMatch(part);
});
