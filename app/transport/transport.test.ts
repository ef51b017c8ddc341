/*
 * Checks the transport's pure decisions without a page or an engine: reading a playhead frame,
 * judging the run that Play began, choosing the pattern to show, and finding a device that echoes.
 * The playhead tests share one encoded frame and the trail it was made from.
 */
import { describe, expect, test } from 'vitest';
import {
  type PatternId,
  PLAYHEAD_TRAIL,
  type PlayheadTrail,
  playheadFrame,
  type TrackId,
  UNSETTLED,
} from '../../vocabulary';
import { MIDI_PER_TRACK } from '../ui/tables/midi_names';
import { feedbackDevice } from './feedback';
import { patternToFollow } from './follow';
import { cellUnder, judgeFrame, moved, trailOf } from './playhead';

/**
 * The two patterns differ, as do the two last counters, so a mix-up within either pair would fail
 * the round trip.
 */
const trail: PlayheadTrail = {
  pattern: 'pat2',
  deck: 0,
  songRow: null,
  playing: 1,
  pending: null,
  repeat: -1,
  posCenti: -1,
  posMs: -1,
  locate: -1,
  pointer: null,
  pendingPattern: 'pat7',
  gen: 12,
  fence: 4,
};
const frame = playheadFrame(
  [
    ['pad3', 5],
    ['pad1', 0],
  ],
  trail,
);

test('a frame gives the transport by name, and each step to the track it names, wherever that sits', () => {
  expect(trailOf(frame)).toEqual(trail);
  // The first two tracks sit at the place asked for; pad9 is searched for in vain, and null gives
  // -1 before any search.
  const cells = (['pad3', 'pad1', 'pad9', null] as (TrackId | null)[]).map((track, i) => cellUnder(frame, track, i));
  expect(cells).toEqual([5, 0, -1, -1]);
  // Both places miss: pad3 sits at 0, and 6 lies past the two pairs. The scan over all pairs must
  // find the tracks.
  expect([cellUnder(frame, 'pad1', 0), cellUnder(frame, 'pad3', 6)]).toEqual([0, 5]);
  // A lone last entry is nobody's.
  expect(cellUnder([1, 3, 9, ...frame.slice(-PLAYHEAD_TRAIL)], 'pad9', 1)).toBe(-1);
});

test('what is no whole frame says nothing', () => {
  // The last frame is one number short of a trail.
  expect([null, undefined, [], frame.slice(-PLAYHEAD_TRAIL + 1)].map(trailOf)).toEqual([null, null, null, null]);
});

test('a field has moved when it differs, and all have for the first frame', () => {
  expect(moved(null, trail, 'pointer')).toBe(true);
  expect(moved({ ...trail }, trail, 'pointer', 'pendingPattern')).toBe(false);
  expect(moved({ ...trail, pendingPattern: null }, trail, 'pointer', 'pendingPattern')).toBe(true);
});

test.each([
  ['plays', 1, { confirmed: false, deadline: 10 }, 'mirror'],
  ['plays after all', 1, { confirmed: false, deadline: 1 }, 'mirror'],
  ['stands, before Play was applied', 0, { confirmed: false, deadline: 10 }, 'wait'],
  ['stands, long after Play', 0, { confirmed: false, deadline: 1 }, 'doubt'],
  ['stands, having played', 0, { confirmed: true, deadline: 1 }, 'ended'],
  ['is stopped or started by another machine', UNSETTLED, { confirmed: true, deadline: 1 }, 'anew'],
  ['is still to be started', UNSETTLED, { confirmed: false, deadline: 10 }, 'wait'],
  ['never began', UNSETTLED, { confirmed: false, deadline: 1 }, 'doubt'],
] as const)('a transport that %s', (_, playing, run, verdict) => {
  // The clock stands at 5, so a deadline of 10 is still ahead and one of 1 has passed. Once a run
  // is confirmed, its deadline no longer counts.
  expect(judgeFrame(playing, run, 5)).toBe(verdict);
});

describe('the view and the playing pattern', () => {
  // Unchanged, this leads to pat2; each row below changes one field at most.
  const chained = { following: true, playing: 'pat2', shown: 'pat1', queued: null, held: false } as const;
  test.each<[string, object, PatternId | null]>([
    ['goes along with the chain', {}, 'pat2'],
    ['stays where following is off', { following: false }, null],
    ['stays while a browser is open', { held: true }, null],
    ['is there already', { shown: 'pat2' }, null],
    ['stays on the pattern that comes next', { queued: 'pat1' }, null],
    ['goes when the cue itself has come', { queued: 'pat2' }, 'pat2'],
    ['has nothing to follow', { playing: null }, null],
  ])('%s', (_, change, shown) => {
    expect(patternToFollow({ ...chained, ...change })).toBe(shown);
  });
});

test('only a device that is both recorded from and played to can echo into a take', () => {
  const track = (inputId: string, outputId: string) => ({ inputId, outputId });
  expect(feedbackDevice(track('a', 'a'), [])).toBe('a');
  expect(feedbackDevice(track('a', ''), [track('', ''), track('', 'a')])).toBe('a');
  // Track input b is played to, but it counts only when the project records per track.
  expect(feedbackDevice(track('a', 'b'), [track('b', '')])).toBeNull();
  expect(feedbackDevice(track('', ''), [track('', '')])).toBeNull();
  expect(feedbackDevice(track(MIDI_PER_TRACK, MIDI_PER_TRACK), [track('', ''), track('b', 'a')])).toBeNull();
  // Per track, the inputs heard include b, which the second track plays to.
  expect(feedbackDevice(track(MIDI_PER_TRACK, MIDI_PER_TRACK), [track('b', 'a'), track('', 'b')])).toBe('b');
});
