/*
 * Holds the applicability table to its promises from three sides: which keys have rules, which
 * parameters given settings switch on or off, and which input is refused. The middle part runs one
 * row at a time through `activeParamsFor`, so defaults, machine and conditions are tried together.
 * A row names only the keys it cares about; other active keys do not fail it.
 */
import { expect, test } from 'vitest';
import { _applCondHolds, APPLICABILITY_RULES, activeParamsFor, type Condition } from './applicability';
import { PARAM_IDS } from './params';

test('the rules cover every parameter but the machine itself and the slot clock', () => {
  // A set, because one key may have several rules. `legato` is added by hand below: it has a rule
  // but is no key of `PARAM_IDS`, and would fail here as a duplicate if it became one.
  const ruled = new Set(APPLICABILITY_RULES.map(({ k }) => k));
  const expected = Object.keys(PARAM_IDS).filter((key) => key !== 'padType' && key !== 'effect2Sync');
  expect([...ruled].sort()).toEqual([...expected, 'legato'].sort());
});

const osc3 = { osc3Type: 'noise' };
const sample = { osc1Type: 'pcm' };
// A row holds settings, keys that must be in use and keys that must not. In the second, 0.3 is
// below the 0.5 that `clickEnable` needs but is truthy, which is enough for `arpEnabled`. In the
// third, `free` is no number, so neither arpeggiator rate is in use.
test.each([
  [{}, 'clickLevel', 'unisonCount arpHold effect2Sync'],
  [{ clickEnable: 0.3, arpEnabled: 0.3 }, 'clickEnable arpHold arpRate', 'clickLevel drive arpRateHz'],
  [{ clickEnable: true, arpEnabled: true, arpSync: 'free' }, 'clickLevel arpHold', 'arpRate arpRateHz'],
  [{ padType: '' }, 'retriggerMode', 'legato'],
  [{ padType: 'midi', arpEnabled: 1, arpSync: 0 }, 'pitchMode arpRateHz', 'gain arpRate osc1Type'],
  [{ padType: 'mono', unisonCount: 2 }, 'legato unisonSpread', 'unisonBlend voiceMode drive'],
  [{ padType: 'poly', unisonCount: 5 }, 'unisonCurve portamentoTime', 'legato'],
  [{ osc1Type: 'noise' }, 'osc1Tone osc1Density', 'osc1FixedPitch osc1Octave osc1Freq osc1Pd osc1Fold osc1FreqEnv'],
  [{ ...sample, pitchMode: 'fixed' }, 'osc1Octave osc1Fine', 'osc1Root osc1Freq'],
  [{ ...sample, osc1FixedPitch: false }, 'osc1Root osc1Tune osc1Start', 'osc1Freq osc1LoopLen'],
  [{ osc1Type: 'sine', osc1FixedPitch: true }, 'osc1Freq', 'osc1Octave'],
  [{ osc1Type: 'disabled' }, 'osc1Gain', ''],
  [{ osc2Type: 'disabled' }, 'osc2Type', 'osc2Gain osc2Mod'],
  [{ ...osc3, osc3Mod: 'sync2' }, 'osc3Mod', 'osc3ModDepth osc3SyncSweep'],
  [{ ...osc3, osc3Mod: 'fm2' }, 'osc3ModDepth', 'osc3SyncSweep'],
  [{ osc3Type: 'saw', osc3Mod: 'softsync1' }, 'osc3ModDepth osc3SyncSweep', ''],
  [{ osc2Type: 'saw', osc2Mod: 'fm2' }, 'osc2Mod', 'osc2ModDepth'],
  [{ filterType: 'comb' }, 'filterMix filterFreq filterKeyTrack filterFb filterDamp', 'filterQ filterGain'],
  [{ filterType: 'modal' }, 'filterQ filterDisp filterFb filterDamp filterComp', 'filterDrive filterGain'],
  [{ effect2Type: 'reverb' }, 'effect2Param5 effect2ReverbType effectSend', 'effect2Tone effectMix'],
  [{ voiceEnvMode: 'ad' }, 'voiceHold', 'voiceSustain voiceRelease'],
])('%j uses %s, not %s', (cfg, used, unused) => {
  const active = activeParamsFor(cfg, 12);
  // Splitting an empty text gives one empty word; the filter drops it, so such a column asks for
  // nothing.
  const words = (text: string) => text.split(' ').filter(Boolean);
  // Comparing lists instead of booleans makes a failure name the offending keys.
  expect(words(used).filter((key) => !active.has(key))).toEqual([]);
  expect(words(unused).filter((key) => active.has(key))).toEqual([]);
});

test('a place that is none and an operator that is none are refused', () => {
  expect(() => activeParamsFor({}, 1.5)).toThrow('activeParamsFor: no pad position');
  // The cast gets an operator past the types that `Condition` does not allow.
  expect(() => _applCondHolds(() => 1, ['xor', 'gain'] as unknown as Condition)).toThrow(
    'unknown applicability op xor',
  );
});
