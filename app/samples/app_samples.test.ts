/*
 * Plays the view's sample handling against a fake engine whose answers are held back until a test
 * gives them. The engine's stubs log what they are asked, so an expectation checks the calls and
 * their order together, and reading the log empties it for the next look. Held questions queue
 * oldest first, and a test settles them in the order it wants to try. Timers are faked, so retries
 * and frames come due only when a test moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SampleStatus } from '../../vocabulary';
import { BUILTIN_ROOT } from '../files/file_store';
import { PelmatraApp } from '../shell/app';
import { viewFields } from '../shell/fields';
import './app_sample_marks';
import './app_samples';
import { markDrag } from './app_sample_marks';

let view: PelmatraApp;
/** What was asked of the engine and of the neighbours, in order. */
let log: string[];
/** Questions that the engine has not answered yet. */
let waiting: ((answer: unknown) => void)[];
let showsSample: boolean;

const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
/**
 * Settles the question at place `at` of the queue, 0 being the oldest, then lets the code behind
 * its `await` run before the test looks.
 */
const answer = async (value: unknown, at = 0) => {
  waiting.splice(at, 1)[0](value);
  await wait();
};
/** Everything asked since the last look. */
const heard = () => log.splice(0);

const row = (hash: string, state: SampleStatus['state'], tooLong = false): SampleStatus => {
  return { hash, state, tooLong, rate: 44100, channels: 2, frames: 882_000, bytes: 1 };
};

beforeEach(() => {
  vi.useFakeTimers();
  log = [];
  waiting = [];
  showsSample = true;
  vi.stubGlobal('document', { querySelector: () => (showsSample ? {} : null) });
  // Logs the third argument, or the first where the third is null or absent: a file is opened as
  // `open One.wav`, a preview without a table starts as `start 1`, and a status question is the
  // bare `status`.
  const asks = (name: string) => (first: unknown, _osc: unknown, frame: unknown) => {
    log.push([name, frame ?? first].filter((part) => part !== undefined).join(' '));
    return new Promise((done) => waiting.push(done));
  };
  const notes = (name: string) => () => void log.push(name);
  const facts = { pfx: 'osc1', frames: 1000, cycle: 0, track: 'pad1', osc: 1 };
  view = Object.assign(Object.create(PelmatraApp.prototype), viewFields(), {
    engine: {
      samplesStatus: asks('status'),
      sampleZeroCrossing: asks('crossing'),
      samplePreviewStart: asks('start'),
      samplePreviewStop: notes('stop'),
    },
    _fileStore: { openReadFd: asks('open') },
    _snap: () => [
      { hash: 'a', name: 'Choir.wav' },
      { hash: 'b', name: 'Rain.wav' },
    ],
    _scheduleSidebarRender: notes('sidebar'),
    _renderSidebarAfterEdit: notes('edited'),
    _sampleEditSync: notes('surfaces'),
    _openAlertDialog: (title: string, text: string) => log.push(title, ...(text.match(/"\S+"/g) ?? [])),
    // The region is all 1000 frames, so a start marker at frame 300 writes 0.3.
    _sampleEditTarget: () => ({ ...facts, val: (key: string) => ({ osc1End: 1 })[key] ?? 0 }),
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a sound that loads is asked about again while it is on screen, and only the newest answer counts', async () => {
  view._wantSampleStatus('a');
  view._wantSampleStatus('b');
  expect(heard()).toEqual(['status']);
  // A refresh asks even while a question is out, which makes the first answer, `missing`,
  // outdated: no row is kept from it.
  view._refreshSamplesViews();
  await answer([row('a', 'missing')]);
  expect([heard(), view._sampleStatusRow('a')]).toEqual([['status'], null]);
  await answer([row('a', 'loading')]);
  expect(heard()).toEqual(['sidebar', 'surfaces']);
  await wait(1000);
  await answer([row('a', 'loading')]);
  expect(heard()).toEqual(['status']);
  await wait(1000);
  await answer([row('a', 'resident')]);
  expect(heard()).toEqual(['status', 'sidebar', 'surfaces']);

  await wait(5000);
  view._wantSampleStatus('a');
  expect(heard()).toEqual([]);
  // A track is edited out of sight: what reads the sound there may be another kind of oscillator when it is shown again.
  showsSample = false;
  // Nothing is on screen, so this only marks the rows stale; the next control drawn asks, and its
  // question clears the mark.
  view._samplesStatusAges();
  showsSample = true;
  expect(heard()).toEqual([]);
  view._wantSampleStatus('a');
  await answer([row('a', 'resident')]);
  view._wantSampleStatus('a');
  expect(heard()).toEqual(['status']);

  // The engine reads it anew, for an oscillator that asks something else of it.
  view._sampleBuildUnready('a');
  await answer([row('a', 'loading')]);
  showsSample = false;
  // The `loading` row booked a retry, but when it comes due nothing shows a sound, so it asks
  // nothing.
  await wait(5000);
  expect(heard()).toEqual(['status', 'sidebar', 'surfaces']);
  view._refreshSamplesViews();
  expect([heard(), view._sampleStatusRow('a')]).toEqual([[], null]);
});

test('sounds too long for a wavetable are told of together, and once', async () => {
  const rows = ['a', 'b', 'gone'].map((hash) => row(hash, 'resident', true));
  const told = async (found: readonly SampleStatus[]) => {
    void view._askSamplesStatus();
    await answer(found);
    return heard().filter((entry) => /^"|^Too/.test(entry));
  };
  expect(await told(rows.slice(0, 1))).toEqual(['Too long for a wavetable', '"Choir.wav"']);
  // `a` was too long in the rows before, so only the other two are named, in one dialog; `gone` is
  // not in the project and goes by its hash.
  expect(await told(rows)).toEqual(['Too long for a wavetable', '"Rain.wav"', '"gone"']);
  expect(await told(rows)).toEqual([]);
});

test('a preview that another one overtakes is stopped right behind its start, and says nothing', async () => {
  const file = (name: string) => ({ name, root: BUILTIN_ROOT, sub: '' });
  void view._startSamplePreview(file('One.wav'), null);
  void view._startSamplePreview(file('Two.wav'), null);
  await wait();
  await answer({ ok: true, fd: 1 });
  // The second file opens although the first start has no answer yet: the queue waits for the
  // opening and the handover alone.
  expect(heard()).toEqual(['open One.wav', 'start 1', 'stop', 'open Two.wav']);
  await answer({ ok: true, fd: 2 }, 1);
  expect(heard()).toEqual(['start 2']);
  // There is no page here on which this could be shown.
  await answer({ ok: false, message: 'Overtaken' });
});

test('a lifted marker waits for its last crossing, and no late one moves it back', async () => {
  const drag = markDrag('start');
  drag.write = { apply: (value) => log.push(`at ${value}`), hooks: { onRelease: () => void log.push('lands') } };
  const move = (frame: number) => view._sampleMarkMove(drag, view._sampleEditTarget()!, frame, 50, 24);
  move(100);
  move(200);
  await wait(16);
  move(300);
  view._sampleMarkRelease(drag);
  // Two moves within a frame leave one question, for 200; the release asks for 300 without waiting
  // for a frame.
  expect(heard()).toEqual(['crossing 200', 'crossing 300']);
  await answer(210);
  expect(heard()).toEqual([]);
  // None is near: it stands where the finger was.
  await answer(null);
  expect(heard()).toEqual(['at 0.3', 'lands', 'edited']);
  view._sampleMarkEnd(drag);
  view._sampleMarkPlaceNow(drag, 400);
  expect(heard()).toEqual([]);
});
