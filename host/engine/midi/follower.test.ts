import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { holdTime, Stage } from '../../../tests/fixtures/stage';

beforeAll(holdTime);
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A browser may say nothing of its latency: here it tells 0, and a frame is heard 42 ms later. */
test.each([100, 120, 140])(
  'what instruments play behind a master at %i lies on its pulses from the first note on',
  async (bpm) => {
    const stage = new Stage(bpm);
    stage.store.loadProject('null');
    const [{ id: slot, kitId }] = stage.store.project.patterns;
    stage.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
    const [pad] = stage.store.project.kits[kitId].order;
    for (let step = 0; step < 16; step++) stage.edit('createStep', { slot, pad, step, span: 1, velocity: 1 });
    await stage.begin();
    stage.rig({
      midiOutputId: 'midi:Synth',
      midiClockInId: 'midi:Keys',
      midiReceiveClock: true,
      midiReceiveStartStop: true,
    });
    await stage.run(50);

    const pulses: number[] = [];
    const every = 2500 / bpm;
    for (let n = 0; n < 24 * 16; n++) {
      if (n === 48) stage.play('Keys', 0xfa);
      if (n >= 48) pulses.push(stage.now);
      stage.play('Keys', 0xf8);
      await stage.run(50 + every * (n + 1) - stage.now);
    }
    const notes = stage.outputs[1].sent.flatMap(({ bytes, due }) => (bytes[0] >> 4 === 9 ? [due] : []));
    const late = notes.slice(0, 50).map((due, n) => due - pulses[6 * n]);
    expect(late[0]).toBeLessThan(40);
    expect(Math.max(...late.slice(1).map(Math.abs))).toBeLessThan(6);
  },
);
