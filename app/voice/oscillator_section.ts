// One of a voice's four oscillators: the controls that its type and the track's pitch give it.

import { ACYCLIC_OSC_TYPES, OSC_MOD_KINDS } from '../../vocabulary';
import type { SampleSheetRows } from '../samples/app_sample_editor';
import { midiNoteName, type Option, OSC_SEND_OPTS, OSC_TYPE_OPTS, oscModOf, PAD_LFO_TARGET_MAP, textEl } from '../ui';
import { SampleSection } from './sample_section';
import type { OscSuffix, VoiceForm, VoiceKey, VoiceKnobOptions } from './voice_form';

/**
 * The index is also the note number, so the 128 entries cover exactly the 0 to 127 that the Root
 * knob is given below.
 */
const ROOT_NOTE_LABELS = Array.from({ length: 128 }, (_, note) => `${midiNoteName(note)} (${note})`);

/** The knobs that bend the wave itself, in the order of their row. */
const SHAPING: readonly (readonly [label: string, suffix: OscSuffix, min: number, max: number])[] = [
  ['PWM', 'PulseWidth', 0.05, 0.95],
  ['Shape', 'Shape', 0, 3],
  ['Scan', 'Scan', 0, 1],
  ['Fold', 'Fold', 0, 1],
  ['PD', 'Pd', 0, 1],
  ['Feedback', 'Feedback', 0, 1],
];

/**
 * `modOpts`: what Mod offers; null for the carrier, which is always on and modulates nothing. `sheet`: where the controls
 * of one oscillator's region stand while its sample is on a sheet.
 */
export function mkOscSection(
  form: VoiceForm,
  n: number,
  modOpts: readonly Option[] | null,
  sheet: SampleSheetRows | null,
): void {
  const key = <S extends OscSuffix>(suffix: S) => `osc${n}${suffix}` as const;
  // A control is drawn only if the form's active set holds its full key: for oscillator 2,
  // `uses('Fold')` looks for "osc2Fold".
  const uses = (suffix: OscSuffix) => form.active.has(key(suffix));
  const section = form.mkSection(`Oscillator ${n}`);
  // Only null takes 'disabled' out of the list. An empty array of modulators is truthy and would
  // still leave the oscillator a way to be switched off.
  const types = modOpts ? OSC_TYPE_OPTS : OSC_TYPE_OPTS.filter(([type]) => type !== 'disabled');
  form.headerControl(section, form.mkShapingSelect('Type', key('Type'), types, section));
  // Gain decides for the whole section: without it only the heading and the type select remain,
  // and from there another type can still be picked.
  if (!uses('Gain')) return;

  const type = form.val(key('Type'));
  const isTable = type === 'wavetable';
  // Null for the types without a sound of the project, which turns each `sample?.` call below into
  // nothing, whatever the active set holds.
  const sample = isTable || type === 'pcm' ? new SampleSection(form, n, isTable) : null;
  // The sheet serves a single oscillator. Reverse and the region move there only for a pcm type
  // whose number is the sheet's; a wavetable keeps its controls in the section.
  const regionHost = type === 'pcm' && sheet?.osc === n ? sheet.el : section;
  sample?.mkSamplePick(section);
  if (isTable) sample?.mkFrame(section);
  form.mkSelect('Send to', key('Send'), OSC_SEND_OPTS, section);
  if (uses('Reverse')) sample?.mkReverse(regionHost);
  if (uses('FixedPitch')) form.mkFixedPitch(key('FixedPitch'), section, () => form.redraw());

  const first = form.mkRow(section);
  form.mkKnob(first, 'Level', 0, 1, key('Gain'));
  if (uses('Tone')) form.mkKnob(first, 'Tone', -1, 1, key('Tone'));
  if (uses('Density')) form.mkKnob(first, 'Density', 0, 1, key('Density'));
  if (uses('Freq')) form.mkKnob(first, 'Freq', 20, 20000, key('Freq'), { log: true, decimals: 0 });
  // A pcm oscillator's first row may also have to take Start and End, so its pitch knobs get a row
  // of their own.
  const pitch = type === 'pcm' ? form.mkRow(section) : first;
  if (uses('Root')) form.mkStepped(pitch, 'Root', 0, 127, key('Root'), rootFace);
  // Tune has no check of its own: it comes and goes with Octave.
  if (uses('Octave')) {
    form.mkStepped(pitch, 'Oct', -4, 4, key('Octave'));
    form.mkStepped(pitch, 'Tune', -12, 12, key('Tune'));
  }
  if (uses('Fine')) form.mkKnob(pitch, 'Fine', -100, 100, key('Fine'), { decimals: 0 });

  // Filtered before the row is made, so a type without any of these knobs leaves no empty row
  // behind.
  const shaping = SHAPING.filter(([, suffix]) => uses(suffix));
  if (shaping.length > 0) {
    const row = form.mkRow(section);
    for (const [label, suffix, min, max] of shaping) form.mkKnob(row, label, min, max, key(suffix));
  }
  // In the section, Start and End join Level on the first row; on a sheet that row is out of
  // reach, so a new one is made there.
  if (uses('Start')) sample?.mkRegion(regionHost, regionHost === section ? first : form.mkRow(regionHost));
  if (uses('FreqEnvEnable')) drawFreqEnvelope(form, section, key);
  if (modOpts) drawModulation(form, section, n, modOpts);
}

/** "C4" on the knob, "C4 (60)" in its list. */
const rootFace: VoiceKnobOptions = { labels: ROOT_NOTE_LABELS, format: midiNoteName };

/**
 * `key` comes from the caller and already carries the oscillator's number. Amount and Decay are
 * logarithmic, which is why their ranges start just above zero and not at it.
 */
function drawFreqEnvelope(form: VoiceForm, section: Element, key: (suffix: OscSuffix) => VoiceKey): void {
  const body = form.ledSection(section, 'Frequency envelope', key('FreqEnvEnable'));
  const row = form.mkRow(body);
  form.mkKnob(row, 'Amount', 0.1, 2000, key('FreqEnv'), { log: true, decimals: 0 });
  form.mkKnob(row, 'Decay', 0.001, 16, key('FreqEnvDecay'), { log: true });
  form.mkKnob(row, 'Curve', 0, 1, key('FreqEnvCurve'));
  form.mkKnob(row, 'Snap', 0, 1, key('FreqEnvSnap'));
  form.mkKnob(row, 'Vel sens', 0, 1, key('FreqEnvVel'));
}

/**
 * Takes an unknown because the name may come straight from the store; one that `oscModOf` does not
 * resolve counts as no sync.
 */
const isSync = (n: number, name: unknown): boolean => {
  const mod = oscModOf(n, name);
  return mod !== null && OSC_MOD_KINDS[mod.kind].sync;
};

function drawModulation(form: VoiceForm, section: Element, n: number, modOpts: readonly Option[]): void {
  const key = <S extends OscSuffix>(suffix: S) => `osc${n}${suffix}` as const;
  // Without a cycle there is nothing that could restart the other's: a stored sync plays as none.
  const acyclic = ACYCLIC_OSC_TYPES.some((type) => type === form.val(key('Type')));
  // Both the stored value and the list of options go through this test, so the select is never set
  // to a sync that its list has dropped.
  const plays = (name: unknown) => !(acyclic && isSync(n, name));
  const stored = form.val(key('Mod'));
  // The name is taken from the resolved entry and not from the stored text. A stored sync under an
  // acyclic type, or a name that does not resolve, gives 'none'.
  const shown = plays(stored) ? (oscModOf(n, stored)?.name ?? 'none') : 'none';

  const heading = textEl('h6', '', 'Modulation', section);
  const options = modOpts.filter(([name]) => plays(name));
  const select = form.mkShapingSelect('Mod', key('Mod'), options, section);
  // What is shown may differ from what is stored, so it is set by hand once the select exists. No
  // parameter is written here.
  select.value = shown;
  form.headerControl(heading, select);
  if (!form.active.has(key('ModDepth'))) return;

  const { min = 0, max = 1 } = PAD_LFO_TARGET_MAP.get(key('ModDepth')) ?? {};
  const kind = oscModOf(n, shown)?.kind;
  // A kind with a depth limit of its own sets the top of the knob; without a kind, or without such
  // a limit, the modulation target's max holds.
  const top = (kind && OSC_MOD_KINDS[kind].depthMax) ?? max;
  const row = form.mkRow(section);
  const isSynced = form.active.has(key('SyncSweep'));
  // One parameter under two captions. `ccRange` keeps the target's full range even where the kind
  // gave the knob another top, so the two must not be merged.
  form.mkKnob(row, isSynced ? 'Sync Amt' : 'ModDepth', min, top, key('ModDepth'), { ccRange: [min, max] });
  if (!isSynced) return;
  const sweep = PAD_LFO_TARGET_MAP.get(key('SyncSweep'));
  form.mkKnob(row, 'Sync Swp', sweep?.min ?? 0, sweep?.max ?? 48, key('SyncSweep'), { decimals: 0 });
}
