/*
 * Tests how the voice graph orders its renders when keys, edits, a track change or closing come
 * while one is still out. The engine stub notes each request and holds its answer back, and a
 * stubbed repaint notes which picture the view held. Each case compares both lists, so a needless
 * request fails as surely as an outdated picture.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TrackId } from '../../vocabulary';
import { PelmatraApp } from '../shell/app';
import { EditorFields } from '../shell/fields';
import './app_main_surface';
import './app_voice_graph';

let view: PelmatraApp;
/** What the engine was asked for, and how it answers. */
let asked: string[];
let waiting: (() => void)[];
let painted: unknown[];

beforeEach(() => {
  vi.useFakeTimers();
  [asked, waiting, painted] = [[], [], []];
  vi.stubGlobal('document', { body: { classList: { remove: () => {} } }, querySelector: () => null });
  vi.stubGlobal('AudioEnginePlugin', {
    previewRender: (rate: number, track: string, note: number, velocity: number) => {
      const picture = `${track} ${note}`;
      asked.push(picture);
      // The engine below reports a sample rate of 0, so 48000 is what the view falls back on.
      expect([rate, velocity]).toEqual([48000, 0.8]);
      return new Promise((answer) => waiting.push(() => answer(picture)));
    },
  });
  // A new `EditorFields` for each test supplies the starting values, the note 60 among them; the
  // literal comes last and wins.
  view = Object.assign(Object.create(PelmatraApp.prototype), new EditorFields(), {
    _graphOpen: true,
    _selTrack: 'pad1',
    engine: { sampleRate: 0 },
    _repaintVoiceGraph: () => painted.push(view._graphData),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const play =
  (...notes: number[]) =>
  () => {
    // The requests follow each other with no timer run between them, as in a fast run of keys.
    for (const note of notes) {
      view._graphNote = note;
      view._requestGraphNoteRender();
    }
  };
const edit = () => view._scheduleGraphRender(150);
const reopen = () => {
  view._closeVoiceGraph();
  view._graphOpen = true;
  view._scheduleGraphRender(0);
};
const select = () => {
  view._selTrack = 'pad2' as TrackId;
  view._scheduleGraphRender(0);
};

// The third column is what was asked for, the fourth what was painted. Both count the render that
// is out at the start, unless closing or leaving the track has voided its picture.
test.each([
  ['its own key again asks for nothing', play(60, 60), ['pad1 60'], ['pad1 60']],
  ['six keys ask for the last', play(61, 62, 63, 64, 65, 66), ['pad1 60', 'pad1 66'], ['pad1 60', 'pad1 66']],
  ['edits ask once more', () => [edit(), edit()], ['pad1 60', 'pad1 60'], ['pad1 60', 'pad1 60']],
  ['closed and opened again, the old picture never shows', reopen, ['pad1 60', 'pad1 60'], ['pad1 60']],
  ['nor does that of a track just left', select, ['pad1 60', 'pad2 60'], ['pad2 60']],
  ['closed, it asks no more', () => [play(61)(), view._closeVoiceGraph()], ['pad1 60'], []],
])('while a render is out: %s', async (_, meanwhile, renders, pictures) => {
  view._scheduleGraphRender(0);
  await vi.runAllTimersAsync();
  meanwhile();
  await vi.runAllTimersAsync();
  // An answer may set off the next request, which adds to `waiting`, so this goes on until none is
  // open.
  while (waiting.length > 0) {
    waiting.shift()?.();
    await vi.runAllTimersAsync();
  }
  expect(asked).toEqual(renders);
  expect(painted).toEqual(pictures);
});
