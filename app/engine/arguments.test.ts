/*
 * Pins down which argument values the facade refuses and what the accepted ones look like when
 * they cross the bridge. One table pairs bad arguments with the complaint expected for each,
 * another pairs good arguments with the exact row sent. Both run against a recording bridge that
 * gives no answer, so the tests look at the thrown error and the list of sent commands, not at
 * results. A last test walks the shared action cases and checks that each call sends the command
 * of its own name.
 */
import { describe, expect, test } from 'vitest';
import { ACTIONS, withDescriptors } from '../../tests/actions';
import { type AudioEnginePlugin, audioEnginePlugin } from './audio_engine_plugin';
import { fileStorePlugin } from './file_store_plugin';

/** A facade on a bridge that only notes what is sent. */
function noted() {
  // One pair for each call to the bridge, in the order sent. An empty list therefore proves that a
  // refusal came before the bridge was reached.
  const sent: [action: string, args: unknown[]][] = [];
  // Neither callback is ever called, so an action that returns a promise for its answer stays
  // pending here, and a test must not await it.
  const engine = audioEnginePlugin((_success, _error, _service, action, args) => sent.push([action, args]));
  // The intersection keeps the real type and adds lookup by a plain string, which the table-driven
  // tests need.
  return { sent, engine: engine as Loose & AudioEnginePlugin };
}
/**
 * Takes unknown arguments on purpose: the facade's own signatures would stop most wrong values at
 * compile time, before the runtime checks could be tried.
 */
type Loose = Record<string, (...args: unknown[]) => unknown>;

/**
 * The message leaves out the "AudioEnginePlugin.action: " prefix, which the test adds. Strings
 * appear in quotes, so "48000" can be told from 48000. Rows with 'constructor' and 'toString' make
 * sure that names inherited by plain objects do not pass as table entries. For allNotesOff, 2.5
 * fails as a non-integer, while -5 is an integer and fails on its sign.
 */
const refused: [action: string, args: unknown[], message: string][] = [
  ['configure', [{ perfMode: null }], 'perfMode null is no known mode'],
  ['configure', [{ sharing: 'constructor' }], 'sharing "constructor" is no known mode'],
  ['configure', [{ perfMode: 1.5 }], 'perfMode 1.5 is not an integer'],
  ['configure', [{ bufMult: 2.5 }], 'bufMult 2.5 is not an integer'],
  ['configure', [{ srHint: '48000' }], 'srHint "48000" is not an integer'],
  ['setAudioOutputKey', [null], 'key null is not a string'],
  ['setStreamPaused', ['true'], 'paused "true" is not a boolean'],
  ['setPersistPaused', [0], 'paused 0 is not a boolean'],
  ['setLfoQuality', ['3'], 'quality "3" is not an integer'],
  ['setDeviceChangeListener', [], 'a listener needs a callback'],

  ['trigger', [1.5, 'pad1', 0, -1, 1], 'deck 1.5 is not an integer'],
  ['trigger', [-1, 'pad1', 0, -1, Number.NaN], 'velocity NaN is not a finite number'],
  ['trigger', [-1, 'pad1', Infinity, -1, 1], 'atSample Infinity is not a finite number'],
  ['trigger', [-1, 'pad1', 0, -1, 1, 60, 1], 'portamento 1 is not a boolean'],
  ['noteOff', [-1, 'pad1', 0, '60'], 'noteNum "60" is not an integer'],
  ['allNotesOff', [0, -5], 'releaseSamples -5 is negative'],
  ['allNotesOff', [0, 2.5], 'releaseSamples 2.5 is not an integer'],
  ['setPadParamAt', [-2, 'pad1', 12.5, 1, 0], 'param id 12.5 is not an integer'],
  ['setPadParamAt', [-2, 'pad1', 1, 'saw', 0], '"saw" is no value of 1'],
  ['setPadParamRamp', [-2, 'pad1', 'toString', 1, -1], '"toString" is not a param'],
  ['setPadParamRamp', [-2, 'pad1', 'osc1Mod', 'fm1', -1], '"osc1Mod" is not a param'],
  ['setPadParamRamp', [-2, 'pad1', 'osc2Mod', 'fm2', -1], '"fm2" is no value of "osc2Mod"'],
  ['setPadParamRamp', [-2, 'pad1', 'gain', 'loud', -1], '"loud" is no value of "gain"'],
  ['setPadParamRamp', [-2, 'pad1', 'gain', Number.NaN, -1], '"gain" NaN is not a finite number'],
  ['setParamTouch', [-2, 'pad1', 'gain', 1], 'on 1 is not a boolean'],
  ['previewKitFxParam', ['kit1', 'gain', 1], '"gain" is not a param'],
  ['previewKitFxParam', ['kit1', 'delayTimeSyncDiv', '24'], '"24" is no value of "delayTimeSyncDiv"'],
  ['setMetronomeConfig', [true, true, undefined, true], 'level undefined is not a finite number'],

  ['midiRigPatch', [[]], 'patch [] is not an object or null'],
  ['midiRigPatch', [3], 'patch 3 is not an object or null'],
  ['bleSetPrefs', [['a', 1], true], 'names ["a",1] is not a list of strings'],
  ['setUiSelection', ['', 0.5, false, false, false], 'step 0.5 is not an integer'],
  ['setUiSelection', ['', -1, 1, false, false], 'recording 1 is not a boolean'],
  ['armMidiLearn', ['', 65535, false, Number.NaN, 1], 'min NaN is not a finite number'],
  ['sendPadMidiCtrl', ['pad1', 0, 7, 1.5], 'value 1.5 is not an integer'],

  ['changedViews', [1.5, []], 'sinceGen 1.5 is not an integer'],
  ['changedViews', [0, 'meta'], 'views "meta" is not a list'],
  ['persistSave', ['true'], 'verify "true" is not a boolean'],
  ['incidentDismiss', ['now'], 'at "now" is not an integer'],

  ['fileSave', ['project', '', -1], 'fd -1 is no descriptor'],
  ['fileImport', ['project', null, { fd: -1 }, false], 'fd -1 is no descriptor'],
  ['fileImport', ['project', null, null, false], 'source null is neither {fd} nor {bytes}'],
  [
    'fileImport',
    ['project', null, { fd: 1, bytes: 'x' }, false],
    'source {"fd":1,"bytes":"x"} is neither {fd} nor {bytes}',
  ],
  ['fileImport', ['kit', 'pat1', { fd: 1 }, 1], 'withKit 1 is not a boolean'],
  ['fileImport', ['kit', 'pat1', { pin: 'a' }, true], 'source {"pin":"a"} is no recovery pin of a project'],
  [
    'fileImport',
    ['project', '', { pin: 'a', fd: 1 }, true],
    'source {"pin":"a","fd":1} is no recovery pin of a project',
  ],
  ['fileOpenHeld', [undefined], 'land undefined is not a boolean'],
  ['previewVoice', ['pad1', { pin: 'a' }], 'source {"pin":"a"} is neither {fd} nor {bytes}'],
  ['previewProgramIntoStep', ['pat1', 'pad1', null, { fd: 1 }], 'step null is not an integer'],
  ['endPreview', [1], 'commit 1 is not a boolean'],

  ['transportPlay', [0, 1], 'song 1 is not a boolean'],
  ['transportQueuePattern', ['pat1', null], 'deck null is not an integer'],
  ['offlineInitFd', [1.5, 0, 48000, 16], 'fd 1.5 is not an integer'],
  ['offlineInit', ['48000'], 'sampleRate "48000" is not a finite number'],
  ['stemPlan', [true], 'grouping true is not an integer'],

  ['importSample', [-1, 5, 'pad1', 0], 'origin 5 is not a string'],
  ['importSample', [1, 'a.wav', 'pad1', '0'], 'osc "0" is not an integer'],
  ['samplePreviewStart', [-1, null], 'origin null is not a string'],
  ['samplePeaks', ['pad1', 0, 0, 10, 2.5], 'columns 2.5 is not an integer'],
  ['adsrShape', [0, Number.NaN, 0, 0, 0], 'decay NaN is not a finite number'],
];

describe('a wrong argument is refused and nothing is sent', () => {
  test.each(refused)('%s %j', async (action, args, message) => {
    // A fresh facade and list for each row, so nothing sent by an earlier row can blur the check
    // for an empty list.
    const { engine, sent } = noted();
    // The async wrapper turns a synchronous throw into a rejection, so one assertion covers
    // actions that throw at once and those that reject. Passing an Error compares the whole
    // message, not a part of it.
    await expect((async () => engine[action](...args))()).rejects.toThrow(
      new Error(`AudioEnginePlugin.${action}: ${message}`),
    );
    // Checked after the refusal: a command sent first and refused afterwards would show up here.
    expect(sent).toEqual([]);
  });

  // The file store is a second facade with its own checks, so it gets its own recorder. Here the
  // calls throw synchronously and need no async wrapper.
  test('in the file store too', () => {
    const sent: unknown[] = [];
    const files = fileStorePlugin((...call) => sent.push(call)) as unknown as Loose;
    // The first 2 is the argument's position counted from zero, the second is the refused value.
    expect(() => files.treeReadBytes('browser', '', 2)).toThrow(
      new Error('FileStorePlugin.treeReadBytes: argument 2 2 is not a string'),
    );
    // The pattern fixes only the action, the argument name and the shown value, and leaves the
    // rest of the wording open.
    expect(() => files.treeWriteBytes('browser', '', 'a', 'text', 'text/plain')).toThrow(
      /treeWriteBytes: bytes "text" /,
    );
    expect(sent).toEqual([]);
  });
});

/**
 * The third column is the full row that crosses, with defaults filled in and names turned into
 * numbers. Positions are rounded: 1000.5 becomes 1001, and -0.5 rounds to -0, which the added 0
 * turns into plain 0. An id that is no string crosses as "?", and so does an empty pattern id
 * where a pattern is required, while an optional one stays empty. The bytes 1, 2, 3 cross as the
 * base64 text AQID.
 */
const crosses: [action: string, args: unknown[], sent: unknown[]][] = [
  ['configure', [], [1, 0, 2, 0]],
  ['configure', [null], [1, 0, 2, 0]],
  ['configure', [{ perfMode: 'powerSaving', sharing: 'exclusive', bufMult: 0, srHint: null }], [2, 1, 0, 0]],
  ['trigger', [2 ** 40, 'pad1', 1000.5, -1, 1], [2 ** 40, 'pad1', 1001, -1, 1, -1, false, -1, '', -1]],
  ['trigger', [-1, 3, -0.5, 2 ** 40 + 0.25, 1, 60, true, 48, 3, 2], [-1, '?', 0, 2 ** 40, 1, 60, true, 48, '?', 2]],
  ['allNotesOff', [0], [0, -1]],
  ['allNotesOff', [0, 0], [0, 0]],
  ['setPadParamRamp', [-2, 'pad1', 'osc2Type', 'sawtooth', -1], [-2, 'pad1', 50, 2, -1]],
  ['setPadParamAt', [-2, 'pad1', 'portamento', true, 0], [-2, 'pad1', 100, 1, 0]],
  ['previewKitFxParam', [null, 'reverbType', 'hall'], ['?', 293, 1]],
  ['midiRigPatch', [null], ['null']],
  ['changedViews', [2 ** 31, ['meta', 'kits']], ['2147483648', 'meta,kits']],
  ['changedViews', [-1, []], ['-1', '']],
  ['content', [{}], ['', '']],
  ['content', [null], ['', '']],
  ['transposeRange', ['', ''], ['?', '']],
  ['fileSave', ['project', 'pat1', 3], ['project', '', 3]],
  ['fileImport', ['pattern', null, { bytes: new Uint8Array([1, 2, 3]) }, false], ['pattern', '?', -1, 'AQID', false]],
  ['shareReport', [], ['share', '', false]],
  ['crashReportView', ['Broken'], ['Broken', '', '']],
  ['previewVoiceIntoNewTrack', ['kit1', undefined, { fd: 7 }], ['kit1', '', 7, '']],
  ['transportQueuePattern', [null], ['', -1]],
  ['transportSetSongPointer', [4], ['?']],
  ['offlineStartSongStem', [null, 2], ['', 2]],
  ['samplePreviewStart', [1, 'a.wav', { track: '', osc: 0 }], [1, 'a.wav', '?', 0]],
  ['samplePreviewStart', [1, 'a.wav'], [1, 'a.wav', '', -1]],
];

test.each(crosses)('%s %j sends %j', (action, args, expected) => {
  const { engine, sent } = noted();
  // The result is dropped because the recorder does not answer; the command is already in the list
  // when the call returns.
  void engine[action](...args);
  // The outer array also demands exactly one command for each call.
  expect(sent).toEqual([[action, expected]]);
});

test('every action passes with the arguments of its case', async () => {
  const { engine, sent } = noted();
  // The key is the action name that must reach the bridge; `by` gives the facade method to call
  // when that has another name.
  for (const [action, { args, mode, by }] of Object.entries(ACTIONS)) {
    const given = await withDescriptors(args, () => 1);
    // Actions in callback or listen mode get an empty function at the end, since a listener
    // registered without a callback is refused.
    void engine[by ?? action](...given, ...(mode === 'callback' || mode === 'listen' ? [() => {}] : []));
    // Taking the entry off leaves the list empty for the next action. If nothing was sent, the
    // result is undefined and the comparison fails.
    expect(sent.pop()?.[0]).toBe(action);
  }
});
