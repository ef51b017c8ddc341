/*
 * Drives the view's engine object through the real facade onto a scripted bridge, and checks which
 * commands come out, in which order and at what moment. Each test starts with a new bridge and
 * engine from `start`, whose script sets the answer for each action. Calls then go from the engine
 * through the global facade to the bridge, where `take` yields what was sent and `push` plays an
 * event back to the listeners. Knob values wait in a queue for the next frame, so those tests
 * either wait a frame or flush first.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { ScriptedBridge, turn } from '../../tests/scripted_bridge';
import { audioEnginePlugin } from './audio_engine_plugin';
import { NativeAudioEngine } from './audio_native';

let bridge: ScriptedBridge;
let engine: NativeAudioEngine;

/**
 * Entries in the script override the defaults, so a test can change the opening rate or make one
 * action fail. The facade must be global before the engine is used, because the engine looks it up
 * there on its calls.
 */
function start(script: Record<string, unknown> = {}): void {
  bridge = new ScriptedBridge({ configure: true, init: 48000, ...script });
  globalThis.AudioEnginePlugin = audioEnginePlugin(bridge.exec);
  engine = new NativeAudioEngine();
  // Without a kit that holds the track, queued knob previews would be dropped instead of sent.
  engine.hasTrack = () => true;
}

/**
 * 30 ms outlasts one frame at 60 Hz, about 17 ms, so whatever was queued has gone out by then.
 */
const frame = () => new Promise((resolve) => setTimeout(resolve, 30));

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  start();
});

describe('bringing the stream up', () => {
  // Without a facade, bring-up returns before it sets its flags, which is why the second press can
  // still run it. The third press finds the flag set and sends the trigger alone.
  test('a press before the platform is ready costs nothing: the next one starts the engine', () => {
    globalThis.AudioEnginePlugin = undefined;
    engine.triggerPad('pad1');
    expect(engine.ready).toBe(false);
    globalThis.AudioEnginePlugin = audioEnginePlugin(bridge.exec);
    engine.triggerPad('pad1');
    engine.triggerPad('pad1');
    expect(engine.ready).toBe(true);
    const press = ['trigger', -1, 'pad1', 0, -1, 1, -1, false, -1, '', -1];
    const listeners = [['setDeviceChangeListener'], ['setStatsListener'], ['setSamplePreviewListener']];
    // The settings go ahead of init because the stream opens with them; 1, 0, 2, 0 are the
    // engine's defaults as numbers.
    expect(bridge.take()).toEqual([['configure', 1, 0, 2, 0], ['init'], ...listeners, press, press]);
  });

  test('a restart waits until its settings have been taken', async () => {
    start({ restart: 96000 });
    engine.setAudioConfig({ bufMult: 0 });
    expect(await engine.restart()).toBe(96000);
    expect(engine.sampleRate).toBe(96000);
    const staged = ['configure', 1, 0, 0, 0];
    // The settings are sent twice: once when staged and once by the restart itself, which sends
    // its own command only from the success callback of the second.
    expect(bridge.take()).toEqual([staged, staged, ['restart']]);
  });

  // An error from the bridge, a rate that is no integer and text that does not parse must each
  // reject the promise, or the caller would hang.
  test.each([
    ['loadProject', new Error('broken')],
    ['restart', new Error('broken')],
    ['restart', 1.5],
    ['persistLoad', 'no JSON'],
  ] as const)('nobody waits for ever for %s that answers %s', async (action, answer) => {
    start({ [action]: answer });
    await expect(action === 'loadProject' ? engine.loadProject('null') : engine[action]()).rejects.toThrow();
  });
});

describe('subscribers', () => {
  // Builds a raw frame of 30 numbers in which index 8 is read as cpuPct.
  const stats = (cpuPct: number) => Array(30).fill(0).with(8, cpuPct);

  test('each hears a push, whatever another throws, and a late one gets the last frame', () => {
    engine.init();
    const heard: unknown[] = [];
    // Registered first on purpose: its throw must not keep the push from the listener after it,
    // and the error still surfaces in the bridge's faults.
    engine.addStatsListener(() => {
      throw new Error('a panel broke');
    });
    engine.addStatsListener(({ cpuPct }) => heard.push(cpuPct));
    bridge.push('setStatsListener', stats(5));
    // Added after the push, so it is called from within the registration with the stored frame, to
    // which the engine has added its rate.
    engine.addStatsListener(({ cpuPct, sampleRate }) => heard.push([cpuPct, sampleRate]));
    expect(heard).toEqual([5, [5, 48000]]);
    expect(bridge.faults.map(String)).toEqual(['Error: a panel broke']);
  });

  // The fan-out walks a copy. On the live list, the panel would move from index 0 to the end,
  // "next" would slide into index 0, and the walk would call the panel again at index 1 and skip
  // "next".
  test('one that subscribes anew while it is called hears the event once', () => {
    engine.init();
    const heard: string[] = [];
    const panel = () => {
      heard.push('panel');
      engine.removeDeviceChangeListener(panel);
      engine.addDeviceChangeListener(panel);
    };
    engine.addDeviceChangeListener(panel);
    engine.addDeviceChangeListener(() => heard.push('next'));
    bridge.push('setDeviceChangeListener', JSON.stringify([{ type: 'added', sampleRate: 0 }]));
    expect(heard).toEqual(['panel', 'next']);
  });
});

describe('a knob', () => {
  // Of 100, 200 and 300 only 300 is sent, since a later value replaces the queued one of the same
  // parameter. The view hears all five writes, including osc1Frame, which sends no preview.
  test('sends the newest value of each parameter once a frame, and every value to the view', async () => {
    const values: unknown[] = [];
    engine.onPadParam = (...value) => values.push(value);
    const knob = engine.pad('pad1');
    for (const value of [100, 200, 300]) knob.setParamSmooth('filterFreq', value);
    knob.setParamSmooth('pan', 0.5);
    knob.setParamSmooth('osc1Frame', 512);
    await frame();
    expect(bridge.take()).toEqual([
      ['setPadParamRamp', -2, 'pad1', 21, 300, -1],
      ['setPadParamRamp', -2, 'pad1', 31, 0.5, -1],
    ]);
    expect(values).toHaveLength(5);
  });

  // The track is looked up when the frame fires, not when the value is queued, so removing it in
  // between is enough to drop the preview.
  test('previews nothing on a track that went before the frame', async () => {
    engine.pad('pad1').setParamSmooth('pan', 1);
    engine.hasTrack = () => false;
    await frame();
    expect(bridge.take()).toEqual([]);
  });

  // Whole-number parameters given as text are written as numbers, while the text for gain passes
  // through unchanged.
  test.each([
    ['voiceMode', '12', 12],
    ['unisonCount', '8', 8],
    ['chokeGroup', 0, 0],
    ['gain', '1.5', '1.5'],
  ])('%s %j is written as %j', (name, value, written) => {
    engine.onPadParam = vi.fn();
    engine.pad('pad1').setParam(name, value);
    expect(engine.onPadParam).toHaveBeenCalledWith('pad1', name, written);
  });

  // Plain coercion would let some of these through: "+3" would become 3 and true would become 1.
  // The check comes before the write, so the view hears nothing of a refused value.
  test.each([
    ['voiceMode', '+3', '"+3" is not 1..64'],
    ['voiceMode', true, 'true is not 1..64'],
    ['voiceMode', '', '"" is not 1..64'],
    ['chokeGroup', 9, '9 is not 0..8'],
  ])('%s refuses %j and writes nothing', (name, value, message) => {
    engine.onPadParam = vi.fn();
    expect(() => engine.pad('pad1').setParam(name, value)).toThrow(new Error(`setParam: ${name} ${message}`));
    expect(engine.onPadParam).not.toHaveBeenCalled();
  });

  // Values are queued by kit and name together, so 0.3 replaces 0.1 for kit1 but leaves kit2
  // alone, and kit1 keeps its first place. The flush empties the queue, so the later frame has
  // nothing to repeat.
  test('of a kit effect lands before the edit that ends its drag', async () => {
    engine.previewKitFxParam('kit1', 'delayMix', 0.1);
    engine.previewKitFxParam('kit2', 'delayMix', 0.2);
    engine.previewKitFxParam('kit1', 'delayMix', 0.3);
    engine.flushKitFxPreviews();
    const sent = [
      ['previewKitFxParam', 'kit1', 102, 0.3],
      ['previewKitFxParam', 'kit2', 102, 0.2],
    ];
    expect(bridge.take()).toEqual(sent);
    await frame();
    expect(bridge.take()).toEqual([]);
  });
});

describe('recording a knob', () => {
  // Ending a stroke first sends the waiting point of that parameter, here 0.2, and then the end.
  // The controller point belongs to another target and stays queued until the frame.
  test('a stroke ends with its last value, and no frame brings a point after it', async () => {
    engine.recordParamPoint('pad1', 'pan', 0.1, 7);
    expect(engine.recordParamPoint('pad1', 'pan', 0.2, 7)).toBe(31);
    engine.recordParamPoint('pad1', 'cc:7', 90, 8);
    engine.recordParamEnd('pad1', 'pan');
    const stroke = [
      ['recordParamPoint', 'pad1', 31, 0.2, 7],
      ['recordParamEnd', 'pad1', 31],
    ];
    expect(bridge.take()).toEqual(stroke);
    await frame();
    expect(bridge.take()).toEqual([['recordParamPoint', 'pad1', 16391, 90, 8]]);
  });

  // NaN is refused only when the queue is sent. The gain point and the end command still go out
  // before the error is thrown, and the bad point does not stay behind to block the next round.
  test('a refused point holds up neither its neighbours nor later ones', () => {
    engine.recordParamPoint('pad1', 'pan', Number.NaN, 7);
    engine.recordParamPoint('pad1', 'gain', 0.5, 8);
    expect(() => engine.recordEndAll()).toThrow('value NaN is not a finite number');
    engine.recordParamPoint('pad1', 'pan', 0.3, 7);
    engine.recordEndAll();
    expect(bridge.take()).toEqual([
      ['recordParamPoint', 'pad1', 30, 0.5, 8],
      ['recordEndAll'],
      ['recordParamPoint', 'pad1', 31, 0.3, 7],
      ['recordEndAll'],
    ]);
  });

  // Controller numbers are added to a base: cc:7 above gives 16391, so cc starts at 16384.
  // nrpn:16383 ends at 49151, directly below rpn:0 at 49152. A target out of range or unknown
  // gives undefined.
  test.each([
    ['pb', 65536],
    ['pb:1', undefined],
    ['cc:128', undefined],
    ['cc:x', undefined],
    ['nrpn:16383', 49151],
    ['rpn:0', 49152],
    ['constructor', undefined],
  ])('%s is number %s', (target, id) => {
    expect(engine.recordParamPoint('pad1', target, 1)).toBe(id);
  });
});

test('seconds become frames at the rate of the stream', async () => {
  start({ init: 44100 });
  engine.init();
  // The opening rate arrives with the answer to init; before that, 0.25 s would be counted at
  // 48000 and give 12000 frames instead of 11025.
  await turn();
  bridge.take();
  engine.transportPlay(0.25);
  engine.triggerPad('pad1', 0.5, -1, 60, 0, true, 48, { step: 2 });
  engine.setRecordConfig(true, 0.01, false);
  expect(bridge.take()).toEqual([
    ['transportPlay', 11025, false],
    ['trigger', -1, 'pad1', 0, 0, 0.5, 60, true, 48, '', 2],
    ['setRecordConfig', true, 441, false],
  ]);
});

test('without the platform every question has a neutral answer', async () => {
  globalThis.AudioEnginePlugin = undefined;
  const told: unknown[] = [];
  engine.applyEdit('{}', (gen) => told.push(gen));
  engine.snapshot('meta', (view) => told.push(view));
  engine.getStats(({ sampleRate, cpuPct }) => told.push([sampleRate, cpuPct]));
  // The callbacks have already run when the calls return, so no await is needed before this check.
  expect(told).toEqual([0, null, [48000, null]]);
  // False tells the caller that the registration did not take and has to be made again later.
  expect(engine.setStoreChangeListener(() => {})).toBe(false);
  expect(await engine.loadProject('null')).toEqual({ ok: true });
  expect(await engine.persistSave(true)).toEqual({ ok: false, detail: 'no bridge' });
  expect(await engine.unsavedChanges()).toBe(true);
  expect(await engine.transportFence()).toBe(0);
  // Saving to a file has no neutral answer, so it rejects instead of pretending that something was
  // written.
  await expect(engine.fileSave('project', '', 1)).rejects.toThrow('no native bridge');
});
