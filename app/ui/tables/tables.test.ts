/** Words over the engine's vocabulary: what they read, and that a gap on either side stops the start. */
import { describe, expect, test } from 'vitest';
import { ARP_RATE_RATIOS } from '../../../vocabulary';
import * as ui from '../app_tables';
import { checkCovers, checkWords } from './coverage';

describe('a table out of step with the engine', () => {
  // Both lists are sorted before they are compared, so `b, a` is printed as `[a,b]` and order
  // alone never fails.
  test('names both sides', () => {
    expect(() => checkCovers('X does not cover', ['b', 'a'], ['a', 'b', 'c'])).toThrow(
      'X does not cover: [a,b] vs [a,b,c]',
    );
    // Repeats count: the same name twice does not match it once.
    expect(() => checkCovers('X', ['a', 'a'], ['a'])).toThrow('X: [a,a] vs [a]');
    const drifted = () => checkWords('X (T)', { a: 'A', z: 'Z' }, ['a', 'b', 'c'], 'No label for: ', 'Unknown: ');
    expect(drifted).toThrow('X (T). No label for: b, c. Unknown: z.');
  });
  const sound = { one: { Mix: 1, Tone: 0.5 } };
  // Holds Tone alone, since `checkFxLayout` adds Mix to the drawn knobs by itself.
  const knob = [{ slot: 'tone', label: 'Tone' }] as const;
  // Each row breaks one rule and leaves the earlier ones intact, in the order the check applies
  // them. In the first, `one` passes and `two` fails because only the usage has it.
  test.each([
    ['FX layout/usage disagree on type two', { one: knob }, { one: ['Mix', 'Tone'], two: [] }, sound],
    ['FX layout/usage disagree for one: [Mix,Tone] vs [Mix]', { one: knob }, { one: ['Mix'] }, sound],
    ['no FX_TYPE_DEFAULTS row for one', { one: knob }, { one: ['Mix', 'Tone'] }, {}],
    ['FX_TYPE_DEFAULTS one has no default for Tone', { one: knob }, { one: ['Mix', 'Tone'] }, { one: { Mix: 1 } }],
  ])('%s', (message, layout, usage, defaults) => {
    expect(() => ui.checkFxLayout(layout, usage, defaults)).toThrow(message);
  });
  test('is caught in families and arpeggiator rates', () => {
    // `one` has a row in `sound`, so the unknown-type check passes and the family size is what
    // fails.
    expect(() => ui.checkFxFamilies({ one: 'drive' }, sound)).toThrow('FX family drive has one member: one');
    // Only index 3 is swapped, from "3/2" to "5/2", so the parsed 2.5 meets the ratio 1.5.
    const rates = ARP_RATE_RATIOS.map((_, i) => (i === 3 ? '5/2' : ui.ARP_RATE_LABELS[i]));
    expect(() => ui.checkArpLabels(ui.ARP_TYPE_LABELS, rates, ARP_RATE_RATIOS)).toThrow(
      'arp rate label "5/2" (= 2.5) does not match the engine\'s ratio 1.5 at index 3',
    );
  });
});

test("targets are listed in the engine's order, aggregates behind their anchor", () => {
  expect(ui.PAD_LFO_TARGETS.slice(4, 10).map(({ label }) => label)).toEqual([
    'Porta time',
    'All oscs freq',
    'All oscs tune',
    'All oscs fine',
    'All oscs level',
    'Attack',
  ]);
  const labels = [
    'osc2FreqEnv',
    'osc1Gain',
    'filterDrive',
    'filter2KeyTrack',
    'effectParam1',
    'effect2Tone',
    'clickLevel',
  ];
  expect(labels.map((key) => ui.MOD_TARGET_LABELS[key])).toEqual([
    'Osc2 Freq Env',
    'Osc1 Level',
    'Filter 1 Growl',
    'Filter 2 Key',
    'Shaper Param1',
    'Pad FX Tone',
    'Click',
  ]);
  // Two different keys may share one label, so a label cannot serve as an identifier.
  expect([ui.MOD_TARGET_LABELS.arpRate, ui.MOD_TARGET_LABELS.arpRateHz]).toEqual(['Arp Rate', 'Arp Rate']);
  // `toString` is inherited by ordinary objects; null here means that an inherited member is not
  // taken for a target.
  expect([ui.modTargetMin('allOscFreq'), ui.modTargetMin('filterFreq'), ui.modTargetMin('toString')]).toEqual([
    null,
    20,
    null,
  ]);
  expect(ui.expandModTarget('allOscLevel')).toEqual(['osc1Gain', 'osc2Gain', 'osc3Gain', 'osc4Gain']);
  expect(ui.expandModTarget('pan')).toEqual(['pan']);
});

test('choices follow the engine', () => {
  expect(ui.oscModOptions(1)).toBeNull();
  // "None" plus six kinds for each lower-numbered oscillator: 1 + 6 × 1, 1 + 6 × 2, 1 + 6 × 3.
  expect([2, 3, 4].map((n) => ui.oscModOptions(n)?.length)).toEqual([7, 13, 19]);
  expect(
    ui
      .oscModOptions(3)
      ?.slice(0, 4)
      .map(([, label]) => label),
  ).toEqual(['None', 'PM osc 1', 'PM osc 2', 'FM osc 1']);
  expect(ui.oscModOf(2, 'ring1')).toMatchObject({ kind: 'ring', to: 1 });
  // Oscillator 2 has no routing from 3, and oscillator 1 has no routings at all; both end as null.
  expect([ui.oscModOf(2, 'fm3'), ui.oscModOf(1, 'fm1')]).toEqual([null, null]);
  expect(ui.voiceCountOptions(24)).toHaveLength(12);
  // 5 is off the fixed list, so it is added and sorted by number between 4 and 6.
  expect(
    ui
      .voiceCountOptions(5)
      .slice(3, 6)
      .map(([value]) => value),
  ).toEqual(['4', '5', '6']);
  // 200 is clamped to `MAX_POLYPHONY`, which is already in the set, so no entry is added.
  expect(ui.voiceCountOptions(200)).toHaveLength(12);
  // The LFO list is reversed to start with the slowest, while the delay list keeps the engine's
  // order and ends at its limit of 64 beats.
  expect([ui.LFO_SYNC_DIVISIONS[0], ui.LFO_SYNC_DIVISIONS.at(-1), ui.DELAY_SYNC_DIVISIONS.at(-1)]).toEqual([
    '64',
    '1/128',
    '16',
  ]);
  expect([ui.DELAY_SYNC_DIVISIONS.length, ui.MIDI_CHANNEL_OPTS.length, ui.ARP_PULSES_LABELS[0]]).toEqual([
    29,
    17,
    'Off',
  ]);
});

test('MIDI facts in words', () => {
  // 203 is 1 × 128 + 75, hence 1:75. A missing kind reads as CC, and pitch bend drops its address.
  expect([ui.ctrlLabel('nrpn', 203), ui.ctrlLabel(undefined, 74), ui.ctrlLabel('pb', 0)]).toEqual([
    'NRPN 1:75',
    'CC 74',
    'Pitch bend',
  ]);
  expect([60, 61, 127, 0].map(ui.midiNoteName)).toEqual(['C4', 'C#4', 'G9', 'C-1']);
  // 130 is one full bank of 128 and program 2; a negative place is clamped to the first pattern.
  expect([5, 130, -3].map(ui.midiPatternAddress)).toEqual(['0:5', '1:2', '0:0']);
  // A tempo of zero reads "none" even when locked.
  expect([ui.extClockText(0, true), ui.extClockText(119.6, false)]).toEqual(['none', '120 BPM, freewheeling']);
  const plain = { ccNum: 74, value: 64, kind: 'cc', curve: 'lin', name: '' };
  expect(ui.ccControlToSave(plain)).toEqual({ ccNum: 74, value: 64 });
  // Zero is a real setting for `inputCc` and `min`, so they are dropped only when null or
  // undefined, unlike the empty name above.
  expect(ui.ccControlToSave({ ...plain, inputCc: 0, min: 0 })).toEqual({ ccNum: 74, value: 64, inputCc: 0, min: 0 });
});

test('an export tells a tail that was cut', () => {
  const limit = 180 * 44100;
  // Reaching the limit of 180 seconds gives a fade of 88200 frames, two seconds at this rate; one
  // frame less gives none.
  expect([limit, limit - 1].map((frames) => ui.exportCutFadeFrames(true, frames, 44100))).toEqual([88200, 0]);
  expect(ui.exportTailHitGuard(false, limit, 44100)).toBe(false);
  expect([0, 1, 2, 4].map((s) => ui.beatShadeClass('1020', s))).toEqual([
    ' seq-step-beat',
    '',
    ' seq-step-halfbeat',
    '',
  ]);
});

test('a level is a bar with a colour', () => {
  const bars = [0, 0.001, 0.1, 10 ** (-12 / 20), 0.5, 10 ** (-3 / 20), 1, 2, -1, Number.NaN].map(ui.vuFromPeak);
  // The bar is linear in decibels from -60 to 0: 0.1 is -20 dB, so 40 of 60 gives 67 percent.
  // Levels above 1 stay at 100, and negative or NaN input gives an empty bar.
  expect(bars.map(({ pct }) => Math.round(pct))).toEqual([0, 0, 67, 80, 90, 95, 100, 100, 0, 0]);
  // The slice strips the wrapping around the colour's name. The values at -12 and -3 dB still take
  // the lower colour.
  expect(bars.map(({ color }) => color.slice(9, -1)).join(' ')).toBe(
    'green green green green yellow yellow red red green green',
  );
});

test('a meter holds an answer, then falls', () => {
  // One state runs through all the calls below, so their order and times matter.
  const state: ui.VuState = { hold: 0 };
  expect(ui.vuHoldStep(state, 0.5, 0)).toBe(0.5);
  for (let at = 16; at <= 64; at += 16) expect(ui.vuHoldStep(state, 0, at)).toBe(0.5);
  expect(ui.vuHoldStep(state, 0, 80)).toBeCloseTo(0.4008, 4);
  // 0.2 is below the falling value, so the fall goes on, yet 0.2 is not lost: it is the answer at
  // 160.
  expect(ui.vuHoldStep(state, 0.2, 96)).toBeCloseTo(0.3213, 4);
  expect(ui.vuHoldStep(state, 0, 160)).toBe(0.2);
  // A time earlier than the last call must not raise or lower the reading.
  expect(ui.vuHoldStep(state, 0, 100)).toBe(0.2);
});
