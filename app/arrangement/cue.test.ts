/*
 * Checks two pure functions over hand-written transport states: what picking a pattern does to the
 * queue, and what the cue button offers. The states build on one another by spreading, so a case
 * names only what differs from its base, such as a player that shows pat1 while pat2 plays.
 * Stopped and song states are covered as well, where neither function offers a cue.
 */
import { expect, test } from 'vitest';
import { type Cueing, cueButtonMode, cueOfPick } from './cue';

const stopped: Cueing = { playing: false, song: false, playingPattern: null, queued: null, shown: 'pat1' };
const player: Cueing = { ...stopped, playing: true, playingPattern: 'pat2' };
const song: Cueing = { ...player, song: true };

/** `undefined` leaves the transport alone. */
test.each<[string, Cueing, 'pat1' | 'pat2' | 'pat3', ReturnType<typeof cueOfPick>]>([
  ['the shown pattern again, neither playing nor cued', player, 'pat1', 'pat1'],
  ['the shown pattern again, which is cued', { ...player, queued: 'pat1' }, 'pat1', null],
  ['the shown pattern again, which plays', { ...player, playingPattern: 'pat1' }, 'pat1', undefined],
  [
    'the shown and playing one, another being cued',
    { ...player, playingPattern: 'pat1', queued: 'pat3' },
    'pat1',
    null,
  ],
  ['another one', player, 'pat3', 'pat3'],
  ['another one that is cued already', { ...player, queued: 'pat3' }, 'pat3', 'pat3'],
  ['the playing one', player, 'pat2', undefined],
  ['the playing one, another being cued', { ...player, queued: 'pat1' }, 'pat2', null],
  ['another one while a song runs', song, 'pat3', undefined],
  ['the shown one while a song runs', song, 'pat1', undefined],
  ['another one while stopped', stopped, 'pat3', undefined],
  ['the shown one while stopped', stopped, 'pat1', undefined],
])('picking %s', (_, state, picked, cue) => {
  // `toBe` keeps null and undefined apart: the first drops the cue, the second changes nothing.
  expect(cueOfPick(picked, state)).toBe(cue);
});

// The shown pattern is pat1 throughout. With pat2 playing and pat3 queued the mode is still
// 'play', as pat1 is neither.
test.each<[string, Cueing, ReturnType<typeof cueButtonMode>]>([
  ['stopped', stopped, null],
  ['under a song', song, null],
  ['beside the playing pattern', player, 'play'],
  ['beside the playing pattern, a third being cued', { ...player, queued: 'pat3' }, 'play'],
  ['on the cued pattern', { ...player, queued: 'pat1' }, 'cancel'],
  ['on the playing pattern', { ...player, playingPattern: 'pat1' }, null],
  ['on the playing pattern, another being cued', { ...player, playingPattern: 'pat1', queued: 'pat3' }, 'cancel'],
])('the cue button %s', (_, state, mode) => {
  expect(cueButtonMode(state)).toBe(mode);
});
