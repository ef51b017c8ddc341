/*
 * Tests how modulators find their targets: parsing and naming a target, which targets are offered,
 * where a modulator runs, and what a step's own sound may change. Most tests build a bare view
 * around one pad and call the prototype's methods on it, with no constructor run. The last part
 * covers the arithmetic of envelope times and the asker that fetches envelope shapes, which is
 * driven by answers released by hand.
 */
import { expect, test, vi } from 'vitest';
import { ENV_DEF_DEFAULTS, LFO_DEF_DEFAULTS, type Pad, type ParamMap } from '../../vocabulary';
import { PelmatraApp } from '../shell/app';
import '../store/app_midi_model';
import '../store/app_model';
import './app_automation';
import './app_modulators';
import './app_mod_links';
import './app_mod_targets';
import { PAD_LFO_TARGETS } from '../ui/tables/targets';
import '../voice/app_step_override';
import type { DenseStep } from '../store/compose';
import { keepMoments, sustainPlaces, timeScale } from './env_curve';
import { type Shape, shapeAsker } from './shape_asker';

/**
 * `more` is spread last, so it wins over the defaults and even over `id` and `target`.
 */
const lfo = (id: number, target: string, more: object = {}) => ({ ...LFO_DEF_DEFAULTS, id, target, ...more });
const env = (id: number, target: string, more: object = {}) => ({ ...ENV_DEF_DEFAULTS, id, target, ...more });
/**
 * An envelope that carries these points counts as drawn, and shows Duration and sustain places
 * where others show attack to curve.
 */
const drawn = { points: [0, 1].map((t) => ({ t, v: t, b: 0 })) };

function viewOf(pad: Partial<Pad>, padType = 'poly'): PelmatraApp {
  const view: PelmatraApp = Object.create(PelmatraApp.prototype);
  // `pad` is spread last, so a test that gives `params` replaces the empty ones. Each call builds
  // a new pad object around the same lists.
  const given = { _snapPads: () => [{ id: 'pad1', params: {}, ...pad }], padTypes: [padType], selectedPad: 0 };
  for (const [name, value] of Object.entries(given)) Object.defineProperty(view, name, { value });
  return view;
}

// Names are matched by exact case, and the id must be a number as a whole: parseInt alone would
// read `2x` as 2. `field` is a place in `MOD_FIELDS`, not a name.
test.each([
  ['env:2:attack', { isEnv: true, id: 2, field: 4 }],
  ['lfo:2:depth', { isEnv: false, id: 2, field: 3 }],
  ['env:2:Attack', null],
  ['ENV:2:attack', null],
  ['env:2x:attack', null],
  ['env:2', null],
  ['cc:74', null],
  [undefined, null],
])('the target %s names a field, or none', (key, field) => {
  expect(viewOf({})._parseModTarget(key)).toEqual(field);
});

/**
 * `index` counts within the list of one kind, not within `modOrder`. `def` stands for a modulator
 * that is not in the list yet.
 */
const fields = (view: PelmatraApp, isEnv: boolean, index: number, def?: object) =>
  view._modLinkTargets(0, isEnv, index, def).map(({ label }) => label);

test('a modulator reaches the knobs that those above it have', () => {
  const view = viewOf({
    envs: [env(1, 'pan'), env(2, ''), env(5, 'gain', drawn)],
    lfos: [lfo(3, 'gain', { type: 'retrigger' }), lfo(4, '')],
    modOrder: [
      ['env', 1],
      ['lfo', 4],
      ['env', 2],
      ['lfo', 3],
      ['env', 5],
    ],
  });
  const adsr = ['Depth', 'Attack', 'Decay', 'Sustain', 'Release', 'Curve'];
  const named = (name: string, list: readonly string[]) => list.map((label) => `${name} › ${label}`);
  // The envelope with id 1 is first in `modOrder`, so nothing stands above it.
  expect(fields(view, true, 0)).toEqual([]);
  // An envelope moves levels, and never an LFO that runs by itself.
  expect(fields(view, true, 1)).toEqual(named('Envelope 1', ['Depth', 'Sustain', 'Curve']));
  // `lfos[0]` has id 3 and is fourth in the order, below envelope 1, LFO 4 and envelope 2. It
  // retriggers, so the knobs of the LFO that runs by itself are left out for it too.
  expect(fields(view, false, 0)).toEqual([...named('Envelope 1', adsr), ...named('Envelope 2', adsr)]);
  // One that is pasted comes to stand below all others.
  const pasted = fields(view, false, 2, { type: '' });
  // Place 2 is one past the two LFOs of the pad. The number in a name is the place in the list,
  // not the id: id 4 is LFO 2.
  expect(pasted).toContain('LFO 2 › Speed');
  // This is the envelope with id 5, third in its list and last in `modOrder`, so its knobs close
  // the list.
  expect(pasted.slice(-4)).toEqual(named('Envelope 3', ['Depth', 'Duration', 'S. Start', 'S. Length']));
  expect(fields(view, false, 2, { type: 'retrigger' })).not.toContain('LFO 2 › Speed');
});

test('a modulator runs where the one it drives does', () => {
  // Each of the two drives the other. A walk that merely followed the targets would never return;
  // this one has to end, and answers false.
  const circle = { envs: [env(1, 'lfo:2:depth')], lfos: [lfo(2, 'env:1:depth')] };
  expect(viewOf(circle)._modIsPerVoice(0, true, 0)).toBe(false);
  const view = viewOf({
    envs: [env(1, 'filterFreq'), env(2, 'pan')],
    lfos: [lfo(3, 'env:1:depth'), lfo(4, 'filterFreq'), lfo(5, 'env:9:depth'), lfo(6, 'filterQ', { type: 'hold' })],
  });
  expect([0, 1].map((i) => view._modIsPerVoice(0, true, i))).toEqual([true, false]);
  // LFO 3 runs per voice because it drives envelope 1, which does. LFO 4 sits on a filter knob but
  // runs by itself, LFO 5 aims at an envelope that does not exist, and LFO 6 is of a type that
  // runs per voice on such a knob.
  expect([0, 1, 2, 3].map((i) => view._modIsPerVoice(0, false, i))).toEqual([true, false, false, true]);
});

test('a target is called what its knob is called', () => {
  // The types decide the words: formant turns the first filter's Freq into Shift, and overdrive
  // names the effect Shaper. The second effect has no type here and keeps a general name.
  const params: ParamMap = { effectType: 'overdrive', filterType: 'formant', filter2Type: 'lowpass24' };
  const view = viewOf({ params, envs: [env(7, 'pan')] });
  const labels = Object.entries({
    effectParam1: 'Shaper Drive',
    effectMix: 'Shaper Mix',
    effect2Param1: 'Pad FX Param1',
    filterFreq: 'Filter 1 Shift',
    filter2Freq: 'Filter 2 Freq',
    allOscLevel: 'All oscs level',
    'env:7:depth': 'Envelope 1 › Depth',
    'lfo:8:speed': 'LFO (removed) › Speed',
    'cc:74': 'cc:74',
  });
  // Envelope 7 is called 1 after its place. An id that is gone still gets a readable name, and a
  // key without a label comes back as it is.
  for (const [key, label] of labels) expect(view._modTargetLabel(0, key)).toBe(label);
});

const offered = (view: PelmatraApp, isEnv: boolean) => {
  // Worked out once and handed to the check of each row, since what is offered depends on the
  // pad's present settings.
  const shown = view._padActiveParams(0);
  return PAD_LFO_TARGETS.filter((row) => view._kitModTargetOffered(0, isEnv, view.padTypes[0], row, shown)).map(
    ({ key }) => key,
  );
};
test('envelopes and machines are offered what they can move', () => {
  const synth = viewOf({ params: { osc2Type: 'sine' } });
  // `voiceAttack` is open to an LFO and closed to an envelope on the same pad, so the kind has to
  // go into the check along with the row.
  expect(offered(synth, false)).toEqual(expect.arrayContaining(['voiceAttack', 'osc2Freq', 'allOscLevel']));
  expect(offered(synth, true)).not.toContain('voiceAttack');
  expect(offered(synth, false)).not.toContain('osc1Octave');
  const drum = viewOf({ params: { clickEnable: 1 } }, 'drum');
  expect(offered(drum, false)).toContain('clickLevel');
  expect(offered(drum, true)).not.toContain('clickLevel');
  expect(offered(drum, false)).not.toContain('portamentoTime');
  // An old file may still have one there. It is silent, and so it looks.
  const old = viewOf({ envs: [env(1, 'voiceAttack')] });
  expect(old._modTargetLive(0, true, 0, 'voiceAttack')).toBe(false);
  expect(old._modTargetLive(0, false, 0, 'voiceAttack')).toBe(true);
});

test('a lane is offered what a track plays: knobs, recorded controllers and an arpeggiator that is on', () => {
  // With the recorded lanes below this makes four controllers. `cc:74` is in both sources and
  // appears once, and the list runs by number, 1, 7, 74, and not by source. NRPN 129 is 1 × 128 +
  // 1, shown as 1:1. `pan` is left out on a midi track.
  const ccControls = [{ ccNum: 74 }, { kind: 'nrpn', ccNum: 129 }, { ccNum: 7, name: 'Volume' }];
  const labels = (params: ParamMap, padType: string) => {
    const view = viewOf({ params, ccControls } as unknown as Pad, padType);
    const tracks = [{ automation: ['cc:1', 'cc:74', 'pan'].map((target) => ({ target })) }];
    Object.defineProperty(view, '_snapCurSlot', { value: { tracks } });
    return view._automationTargetOptions(0).map(({ label }) => label);
  };
  expect(labels({}, 'midi')).toEqual(['CC 1', 'Volume', 'CC 74', 'NRPN 1:1']);
  // The four controllers fill places 0 to 3, so the slice shows that the arpeggiator's entries
  // start right after them.
  expect(labels({ arpEnabled: true }, 'midi').slice(3, 5)).toEqual(['NRPN 1:1', 'Arp Type']);
  expect(labels({ effectType: 'overdrive' }, 'poly')).toEqual(expect.arrayContaining(['Attack', 'Shaper Drive']));
  expect(labels({ effectType: 'off' }, 'poly')).not.toContain('Shaper Drive');
});

/** A step with a sound of its own, of which only what matters here is told. */
const stepOf = (override: object) =>
  ({ voiceOverride: { enabled: true, voice: { params: {} }, ...override } }) as unknown as DenseStep;

test('a step moves what each voice has for itself, and of that what its track lets go', () => {
  // The pad's own LFO holds `filterFreq` and its envelope holds `filterQ`. The step's LFOs lose
  // the first and keep the second, so what an envelope drives does not block an LFO.
  const pad = {
    params: { filterType: 'lowpass', effectType: 'overdrive' },
    lfos: [lfo(1, 'filterFreq')],
    envs: [env(2, 'filterQ')],
  };
  const view = viewOf(pad);
  const lfoTargets = (override: object) => view._overrideModTargets(stepOf(override), false).map(({ key }) => key);
  const plain = lfoTargets({});
  expect(plain).toEqual(expect.arrayContaining(['allOscLevel', 'filterQ', 'effectMix']));
  for (const key of ['filterFreq', 'pan', 'effectTone', 'voiceAttack', 'osc1Start', 'osc1Octave']) {
    expect(plain).not.toContain(key);
  }
  // Once the step suppresses the pad's LFO on that knob, the knob is free for the step's own.
  expect(lfoTargets({ suppressLfoTargets: ['filterFreq'] })).toContain('filterFreq');
  expect(lfoTargets({ channelLevel: true })).toContain('pan');
});

test('an address that a fellow drives is refused, by whatever place the modulator has now', () => {
  // LFO 4 holds the address and LFO 5 is the one that will ask for it.
  const view = viewOf({ lfos: [lfo(4, 'cc:74'), lfo(5, '')] }, 'midi');
  const alert = vi.fn();
  Object.defineProperty(view, '_openAlertDialog', { value: alert });
  const context = {
    count: () => 2,
    buildTargets: () => {},
    usedTargets: (kind: 'env' | 'lfo', i: number) => view._padUsedModTargets(0, kind, i),
    indexOf: (kind: 'env' | 'lfo', id: number) => view._modIndexOf(0, kind === 'env', id),
  };
  const refused = (kind: 'env' | 'lfo', id: number) => view._refuseTakenTarget(context, kind, id, 'cc:74');
  // LFO 4 asks for the address it already has, which is no clash with itself, and no envelope has
  // the id 5. Neither may open a dialog.
  expect([refused('lfo', 4), refused('env', 5)]).toEqual([false, false]);
  expect(alert).not.toHaveBeenCalled();
  expect(refused('lfo', 5)).toBe(true);
  expect(alert).toHaveBeenCalledOnce();
});

test('a suppressed modulator silences the chain that leads to it, and no other', () => {
  const pad = {
    envs: [env(1, 'filterFreq'), env(2, 'filterQ')],
    lfos: [lfo(3, 'env:1:depth'), lfo(4, 'lfo:3:speed'), lfo(5, 'env:2:depth')],
  };
  const step = (suppressEnvTargets: string[]) => stepOf({ suppressEnvTargets });
  const view = viewOf(pad);
  // Suppressing `filterFreq` stops envelope 1, so LFO 3, which drives it, has no effect left, nor
  // has LFO 4, which drives LFO 3. LFO 5 leads to envelope 2 and stays. Envelope 1 itself is not
  // in the result.
  expect([...view._cascadedPadMods(step(['filterFreq']), 0)]).toEqual(['lfo:3', 'lfo:4']);
  expect([...view._cascadedPadMods(step([]), 0)]).toEqual([]);
});

test('an envelope made longer keeps the moments of its points and its rest', () => {
  const points = [0, 0.5, 1].map((t) => ({ t, v: 0, b: 0 }));
  expect(timeScale({}, points, 0.125)).toBe(1);
  expect(timeScale({ timeSync: true }, points, 0.125)).toBe(0.5);
  // Writes the new times into `points` itself and returns the sustain fields. At a factor of 1/2
  // the middle point goes from 0.5 to 0.25, while the last one stays at 1 as the end of the curve.
  const moved = keepMoments(points, { sustainStart: 0.5, sustainLength: 0.5 }, 1 / 2);
  expect(points.map(({ t }) => t)).toEqual([0, 0.25, 1]);
  const rests = sustainPlaces({ sustainMode: 'loop', ...moved }, points);
  expect(rests[0]).toBeCloseTo(0.25);
  // Before, the rest began at 0.5 and took half of what follows, so it ended at 0.75. Halved, that
  // is 0.375.
  expect(rests[1]).toBeCloseTo(0.375);
});

test('the picture of an envelope ends on its last shape, however late the engine answers', async () => {
  const answers: (() => void)[] = [];
  const memo = new Map<string, readonly { t: number; v: number }[]>();
  const drawn: number[] = [];
  let shape: Shape = { attack: 1, decay: 0, sustain: 0, release: 0, curve: 0 };
  const want = shapeAsker(
    () => shape,
    memo,
    (key, [attack]) =>
      new Promise((answer) => {
        // Held back until the test releases it. The memo is filled before the promise resolves, so
        // a later turn back to this shape finds it known.
        answers.push(() => {
          memo.set(key, [{ t: attack, v: 0 }]);
          answer(memo.get(key)!);
        });
      }),
    ([{ t }]) => drawn.push(t),
  );
  const turnTo = (attack: number) => {
    shape = { ...shape, attack };
    want();
  };
  const answer = async () => {
    answers.shift()?.();
    // A timer runs after the pending promise steps, so the drawing and any question that follows
    // it are done by then.
    await new Promise((next) => setTimeout(next));
  };
  want();
  await answer();
  for (const attack of [2, 3, 4]) turnTo(attack);
  // 2 is under way, so 3 and 4 only mark it as stale. When it is answered, the shape of that
  // moment is asked for, which is 4; 3 is never asked.
  expect(answers).toHaveLength(1);
  await answer();
  await answer();
  expect(drawn).toEqual([1, 2, 4]);
  // Turned on and back again while the answer is under way.
  turnTo(5);
  // 4 is known and already shown, so nothing is drawn now, but the question for 5 is marked stale.
  // Its answer draws 5, and the repeat then draws 4 from the memo without asking.
  turnTo(4);
  await answer();
  expect(drawn.at(-1)).toBe(4);
  expect(answers).toEqual([]);
});

test('an edit of a modulator that has no id goes nowhere', () => {
  const view = viewOf({});
  const missed = vi.fn(() => false as const);
  Object.defineProperty(view, '_emitMissed', { value: missed });
  expect(view._emitKitModEdit('removeLfo', 'pad1', 'lfo', 0, {})).toBe(false);
  // The pad has no LFO, so place 0 yields no id. The edit ends in the report, and the caller gets
  // false.
  expect(missed).toHaveBeenCalledWith('removeLfo', 'modulator', 0, undefined);
});
