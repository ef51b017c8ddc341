/** A MIDI keyboard is played while the stream sleeps: before the page was touched, or while it is hidden. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { holdTime, Stage } from '../../../tests/fixtures/stage';

beforeAll(holdTime);
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// At 0 the key goes down just as the stream falls asleep, at 400 well into its sleep.
test.each([0, 400])('an instrument lets go of a key with the hand, %i ms after the stream fell asleep', async (ms) => {
  const stage = new Stage(1);
  stage.store.loadProject('null');
  const [{ kitId }] = stage.store.project.patterns;
  stage.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
  const [pad] = stage.store.project.kits[kitId].order;
  await stage.begin();
  stage.rig({ midiInputId: 'midi:Keys', midiOutputId: 'midi:Synth', midiInRoute: 'selected' });
  // The input is routed to the selected track, so without this selection the key would have no
  // instrument to reach.
  stage.say('setUiSelection', pad, -1, false, false, false);
  await stage.run(100);
  stage.sleep(true);
  await stage.run(ms);
  // Note on for key 60 on the first channel; 0x80 below is its note off, which must leave nothing
  // sounding on the synth.
  stage.play('Keys', 0x90, 60, 100);
  await stage.run(40);
  expect(stage.raised()).toEqual(['Synth 1: key 60']);
  stage.play('Keys', 0x80, 60, 0);
  await stage.run(40);
  expect(stage.raised()).toEqual([]);
});
