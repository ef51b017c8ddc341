/*
 * Runs the engine and file store plugins against a scripted bridge, which answers each action with
 * a prepared value and collects the faults that were raised in place of being returned. Two tables
 * cover single answers, one for values that decode and one for shapes that must be refused. The
 * later tests follow what a table can't show: where a failure ends up, how listeners treat bad
 * events, and how the stream state changes over several calls. Where a call gives no promise to
 * await, the test waits with turn() before it looks at the results.
 */
import { describe, expect, test } from 'vitest';
import { ScriptedBridge, turn } from '../../tests/scripted_bridge';
import { b64ToBytes, bytesToB64 } from '../../vocabulary';
import { audioEnginePlugin } from './audio_engine_plugin';
import { fileStorePlugin } from './file_store_plugin';

/**
 * The script maps an action's name to its answer; an Error in its place makes the call fail. The
 * bridge is returned too, for its faults and for pushing events.
 */
function answering(script: Record<string, unknown>) {
  const bridge = new ScriptedBridge(script);
  return { bridge, engine: audioEnginePlugin(bridge.exec) };
}

/**
 * Builds the wire form of a float frame: 32-bit values in the machine's own byte order, as base64.
 */
const floatText = (...values: number[]) => bytesToB64(new Float32Array(values).buffer);
/**
 * A frame of a chosen byte length; 10 bytes are not a whole number of floats.
 */
const bytesText = (count: number) => bytesToB64(new Uint8Array(count));

/**
 * Lets the tables call actions by name, past their types.
 */
type Loose = Record<string, (...args: unknown[]) => Promise<unknown>>;

/**
 * Values such as 0.5 and 0.25 are exact in 32 bits, so they come back equal after the trip through
 * floatText. The entries pair normal answers with the ones that mean "nothing": empty text, -1 and
 * ready false.
 */
const decoded: [action: string, args: unknown[], answer: unknown, value: unknown][] = [
  ['offlineRenderedFrames', [], '96000', 96000],
  ['pendingIncident', [], '', null],
  ['lastExitReason', [], { reason: 4 }, { reason: 4, reasonName: 'crash' }],
  ['lastExitReason', [], { reason: 42 }, { reason: 42, reasonName: 'reason 42' }],
  ['recoveryPins', [], 'none', []],
  ['unsavedChanges', [], '{"changed":false}', false],
  ['samplePeaks', ['pad1', 0, 0, 9, 2], '', null],
  [
    'samplePeaks',
    ['pad1', 0, 0, 9, 2],
    floatText(1, 0.5, -0.5, 0.25),
    { peak: 0.5, columns: new Float32Array([-0.5, 0.25]) },
  ],
  ['sampleZeroCrossing', ['pad1', 0, 9, 2], -1, null],
  ['sampleZeroCrossing', ['pad1', 0, 9, 2], '1200', 1200],
  ['sampleOnsets', ['pad1', 0], '{"ready":false}', null],
  ['sampleOnsets', ['pad1', 0], '{"ready":true,"onsets":[[12,0.5]]}', [{ frame: 12, strength: 0.5 }]],
  ['sampleAuditionStart', ['pad1', 0], 1, true],
  ['adsrShape', [0, 0, 0, 0, 0], floatText(2, 0, 0, 1, 0), new Float32Array([0, 0, 1, 0])],
];

test.each(decoded)('%s %j decodes %j', async (action, args, answer, value) => {
  const { engine } = answering({ [action]: answer });
  expect(await (engine as unknown as Loose)[action](...args)).toEqual(value);
});

/**
 * The last column is what the error must carry. For frames this is the offending counts or the
 * length and not the raw base64: [3, 6] says that 3 columns were announced in a frame of 6 floats.
 */
const malformed: [action: string, args: unknown[], answer: unknown, shown: unknown][] = [
  ['offlineRenderedFrames', [], 1.5, 1.5],
  ['offlineRenderedFrames', [], '+3', '+3'],
  ['offlineRenderedFrames', [], null, null],
  ['stemPlan', [0], '{}', '{}'],
  ['samplePeaks', ['pad1', 0, 0, 9, 2], bytesText(10), 10],
  ['samplePeaks', ['pad1', 0, 0, 9, 2], floatText(3, 1, 0, 0, 0, 0), [3, 6]],
  ['sampleZeroCrossing', ['pad1', 0, 9, 2], -2, -2],
  ['sampleOnsets', ['pad1', 0], '{"ready":true,"onsets":[[12.5,0.3]]}', '{"ready":true,"onsets":[[12.5,0.3]]}'],
  ['sampleAuditionStart', ['pad1', 0], 2, 2],
  ['previewRender', [48000, 'pad1', 60, 1], floatText(0, 0, 0, 0, 1, 2.5, 3), [1, 2.5, 3]],
  ['previewOscs', [48000, 'pad1', 60, 1], floatText(1, 1, 1, 1, 1, 0), [1, 1, 0]],
  ['adsrShape', [0, 0, 0, 0, 0], floatText(1, 0, 0), [1, 3]],
];

// Both the message and nativeAnswer are checked, so the text for a reader and the value for a
// program stay in step.
test.each(malformed)('%s %j takes %j for a fault', async (action, args, answer, shown) => {
  const { engine } = answering({ [action]: answer });
  await expect((engine as unknown as Loose)[action](...args)).rejects.toMatchObject({
    message: `AudioEnginePlugin.${action}: malformed answer ${JSON.stringify(shown)}`,
    nativeAnswer: shown,
  });
});

test('oscillator pictures are taken apart by kind', async () => {
  // Eight values: a lowest and a highest for each of the 4 wave columns announced in the tail.
  const waves = [1, 2, 3, 4, 5, 6, 7, 8];
  // Forty values: 5 lines of 8 points.
  const table = Array.from({ length: 40 }, (_, i) => i);
  // The header gives 1 slice, 2 points, 3 cycles, rate 48000, window 900 and 2 oscillators. Then
  // come pairs of peaks, slice frames, frequencies and norms, and 2 * 1 * 2 = 4 data values.
  const frame = [1, 2, 3, 48000, 900, 2, 0.5, 0.6, 10, 11, 220, 440, 1, 1, 9, 8, 7, 6];
  // Kinds 1 and 2: a wave, then a table. The first oscillator claims 3 lines although it is a
  // wave; a reader that skipped data for them would hand the second one the wrong floats.
  const tail = [1, 2, 4, 700, 0, 500, 8, 3, 5, 0, 64, 0, 0.5, 0, 0.25, 0, 0.75, 0, 2];
  const { engine } = answering({ previewOscs: floatText(...frame, ...tail, ...waves, ...table) });
  const picture = await engine.previewOscs(48000, 'pad1', 60, 1);
  // The peaks are left out: 0.6 has no exact 32-bit form and would not compare equal.
  expect(picture).toMatchObject({ gateFrames: 500, freqs: [220, 440], data: new Float32Array([9, 8, 7, 6]) });
  expect(picture.waves).toEqual([{ columns: new Float32Array(waves), windowFrames: 700 }, null]);
  const read = { scan: 0.5, scanLo: 0.25, scanHi: 0.75, liveScale: 2, cycles: 64 };
  expect(picture.tables).toEqual([null, { lines: 5, points: 8, ...read, data: new Float32Array(table) }]);
});

describe('a call that fails', () => {
  const fault = new Error('gone wrong');

  test('rejects, or is raised where nobody waits', async () => {
    // One action of each sort: one that returns a promise, one that returns nothing to wait for,
    // and one that answers through a callback.
    const { engine, bridge } = answering({ fileSave: fault, transportStop: fault, generation: fault });
    await expect(engine.fileSave('project', '', 1)).rejects.toThrow('AudioEnginePlugin.fileSave: gone wrong');
    // The rejected promise has already told its caller, so the failure must not be raised a second
    // time.
    expect(bridge.faults).toEqual([]);
    engine.transportStop();
    // With no value to give, the callback must stay silent; the failure shows up only among the
    // faults.
    engine.generation(() => expect.unreachable());
    await turn();
    expect(bridge.faults.map(String)).toEqual([
      'Error: AudioEnginePlugin.transportStop: gone wrong',
      'Error: AudioEnginePlugin.generation: gone wrong',
    ]);
  });

  // The 0 lets a caller waiting on the edit go on, while the fault still comes to light.
  test('answers an edit with "refused" once, then is raised', async () => {
    const { engine, bridge } = answering({ applyEdit: fault });
    const answers: number[] = [];
    engine.applyEdit('{}', (gen) => answers.push(gen));
    await turn();
    expect(answers).toEqual([0]);
    expect(bridge.faults).toHaveLength(1);
  });

  test('never fails the road that reports failures', async () => {
    const { engine, bridge } = answering({ deviceInfo: fault, shareReport: fault, crashReportView: fault });
    expect(await engine.deviceInfo()).toEqual({});
    // False stands for a failure here; null would mean that the user left the share sheet.
    expect(await engine.shareReport('email', 'text')).toBe(false);
    engine.crashReportView('a', 'b', 'c');
    await turn();
    // Not even crashReportView, which has no promise to reject, may leave a trace.
    expect(bridge.faults).toEqual([]);
  });

  test('by a text that does not parse settles its promise and is reported', async () => {
    // The text breaks off in the middle. The parser's own error reaches the caller and is also
    // raised, unlike the failed fileSave above, which only rejects.
    const { engine, bridge } = answering({ persistLoad: '{"ok":' });
    await expect(engine.persistLoad()).rejects.toThrow(SyntaxError);
    expect(bridge.faults).toHaveLength(1);
  });
});

test('a misuse that the engine names in its answer rejects', async () => {
  // The bridge call itself succeeds here; the misuse is in the answer's text and still has to
  // become a rejection.
  const { engine } = answering({ fileImport: '{"misuse":"no pattern id"}' });
  await expect(engine.fileImport('kit', null, { fd: 1 }, false)).rejects.toThrow(
    'AudioEnginePlugin.fileImport: no pattern id',
  );
});

test('a listener misses only the event that has the wrong shape', () => {
  const { engine, bridge } = answering({});
  const frames: unknown[] = [];
  engine.setStatsListener(({ cpuPct, lastDryPad }) => frames.push([cpuPct, lastDryPad]));
  // Thirty zeros make a frame of the right length. slice and with return copies, so this one stays
  // all zeros for the last push.
  const frame = Array(30).fill(0);
  // One value short, then one value that is no whole number: each costs a fault and reaches no
  // callback.
  bridge.push('setStatsListener', frame.slice(1));
  bridge.push('setStatsListener', frame.with(3, 0.5));
  // Place 8 is read as cpuPct and place 20 as lastDryPad, where 7 turns into 'pad7'. The plain
  // frame after it shows that 0 means no pad, and that the listener survived both faults.
  bridge.push('setStatsListener', frame.with(8, 12).with(20, 7));
  bridge.push('setStatsListener', frame);
  expect(bridge.faults).toHaveLength(2);
  expect(frames).toEqual([
    [12, 'pad7'],
    [0, null],
  ]);
});

test('the stream state follows starts, restarts and changes of the output', async () => {
  // The first rate comes as decimal text and the second as a number, and intAnswer takes both.
  const { engine, bridge } = answering({ init: '44100', restart: 0 });
  const heard: unknown[] = [];
  engine.init((...answer) => heard.push(answer));
  await turn();
  engine.restart((rate) => heard.push(rate));
  await turn();
  // The failed restart clears initialised but leaves the rate alone.
  expect([engine.sampleRate, engine.initialised]).toEqual([44100, false]);
  engine.setDeviceChangeListener(({ type }) => heard.push([type, engine.sampleRate]));
  const events = [
    { type: 'added', sampleRate: 0 },
    { type: 'restart', sampleRate: 96000 },
  ];
  bridge.push('setDeviceChangeListener', JSON.stringify(events));
  // The rate is read inside the listener, which proves the order: still 44100 at the event with
  // rate 0, already 96000 at the event that brings it.
  expect(heard).toEqual([[true, 44100], 0, ['added', 44100], ['restart', 96000]]);
});

test('base64 has no seams', () => {
  // Long enough to show an encoder that joins its pieces badly. The values repeat every 251 bytes,
  // a prime, so a piece of a round size that is lost or doubled can't go unnoticed, and 100,000 is
  // no multiple of 3, so the padding is exercised too.
  const bytes = Uint8Array.from({ length: 100_000 }, (_, i) => i % 251);
  expect(bytesToB64(bytes)).toBe(Buffer.from(bytes).toString('base64'));
  expect(b64ToBytes(bytesToB64(bytes))).toEqual(bytes);
  expect(b64ToBytes('')).toHaveLength(0);
});

test('the file store answers bytes, and fails where there are none', async () => {
  // Each answer gets a bridge and a plugin of its own, so the cases don't affect one another.
  const read = (answer: unknown) =>
    fileStorePlugin(new ScriptedBridge({ treeReadBytes: answer }).exec).treeReadBytes('browser', '', 'a');
  // 'AQID' is base64 for the bytes 1, 2, 3.
  expect(await read({ ok: true, b64: 'AQID' })).toEqual({ ok: true, bytes: new Uint8Array([1, 2, 3]) });
  const missing = { ok: false, code: 'NOT_FOUND', message: 'No such file.' };
  // A failure that the store reports itself is a value and passes through unchanged; a success
  // without bytes, or a call that fails, rejects.
  expect(await read(missing)).toEqual(missing);
  await expect(read({ ok: true })).rejects.toThrow('treeReadBytes');
  await expect(read(new Error('busy'))).rejects.toMatchObject({
    message: 'FileStorePlugin.treeReadBytes: busy',
    nativeAnswer: 'busy',
  });
});
