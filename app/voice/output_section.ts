// The first section of a voice: how it follows notes, its channel, its envelope, and what its machine alone has.

import { type ChoiceOf, clampTo, MAX_POLYPHONY } from '../../vocabulary';
import {
  createEl,
  type Option,
  OSC_SEND_OPTS,
  PAD_LFO_TARGET_MAP,
  PITCH_BEND_RANGE_OPTS,
  PITCH_MODE_OPTS,
  textEl,
  voiceCountOptions,
} from '../ui';
import type { VoiceForm, VoiceKey, VoiceKnobOptions } from './voice_form';

/**
 * The ids return as keys of the tone captions below. That map accepts any key, so the type check
 * does not notice a kind left out there; its knob would then read "Res".
 */
const CLICK_TYPE_OPTS: readonly Option<ChoiceOf<'clickType'>>[] = [
  ['noise', 'Noise'],
  ['tick', 'Tick'],
  ['chirp', 'Chirp'],
  ['metal', 'Metal'],
  ['flam', 'Flam'],
];
/** What Tone does to each kind of click. */
const CLICK_TONE_LABELS: ReadonlyMap<unknown, string> = new Map([
  ['noise', 'Res'],
  ['tick', 'Res'],
  ['chirp', 'Sweep'],
  ['metal', 'Spread'],
  ['flam', 'Gap'],
]);
/**
 * Stored as a number: 0 is no group, 1 to 8 are the groups.
 */
const CHOKE_OPTS: readonly Option<number>[] = Array.from({ length: 9 }, (_, i) => [i, i === 0 ? 'None' : String(i)]);
const STEAL_OPTS: readonly Option<ChoiceOf<'voiceStealMode'>>[] = [
  ['quietest', 'Quietest'],
  ['oldest', 'Oldest'],
  ['newest', 'Newest'],
];
const ENV_MODE_OPTS: readonly Option<ChoiceOf<'voiceEnvMode'>>[] = [
  ['adsr', 'ADSR'],
  ['ad', 'AD (one-shot)'],
];
/**
 * The value is the number of voices, one more than the index: the first entry stores 1, a single
 * voice, and reads "Disabled"; the last stores 8.
 */
const UNISON_OPTS: readonly Option<number>[] = Array.from({ length: 8 }, (_, i) => [
  i + 1,
  i === 0 ? 'Disabled' : String(i + 1),
]);

/** What a track without a stored count plays. */
const VOICE_COUNT_DEFAULT = 24;

const TIME: VoiceKnobOptions = { log: true };

/** A fader by the range and taper of its modulation target. */
function levelKnob(form: VoiceForm, row: Element, label: string, key: 'gain' | 'clickLevel') {
  // Whatever the target has beyond its range lands in `taper`, where only the presence of an `sq`
  // key counts and not its value. A key without a target gets 0 to 1 and no taper.
  const { min = 0, max = 1, ...taper } = PAD_LFO_TARGET_MAP.get(key) ?? {};
  return form.mkKnob(row, label, min, max, key, { sq: 'sq' in taper });
}

/** The range that is stored is offered even where the list has none like it: a form that opens changes nothing. */
function bendOptions(stored: number): readonly Option<number>[] {
  // A value that is no finite number passes as listed, so that no "±NaN" is ever added to the
  // options.
  const listed = !Number.isFinite(stored) || PITCH_BEND_RANGE_OPTS.some(([range]) => range === stored);
  if (listed) return PITCH_BEND_RANGE_OPTS;
  // Spreading makes a new array, since `sort` works in place and would otherwise reorder the
  // shared list. A stored 5 that the list lacks becomes "±5" between its numeric neighbours.
  return [...PITCH_BEND_RANGE_OPTS, [stored, `±${stored}`] as const].sort(([a], [b]) => a - b);
}

/**
 * `ctx.machine` picks the extras: choke, retrigger and the click for a drum, legato for mono,
 * voice count, stealing and portamento for poly, and unison for these last two. Channel and
 * envelope are drawn for any machine.
 */
export function drawOutput(form: VoiceForm): void {
  const { ctx, view } = form;
  const { machine } = ctx;
  const section = form.mkSection('Output');
  const at = view.selectedPad;

  // A step's override gets neither of the pitch selects; the rest of the section is drawn for it
  // as well.
  if (!ctx.isOverride) {
    form.mkShapingSelect('Pitch', 'pitchMode', PITCH_MODE_OPTS, section, undefined, `pitch-mode-${at}`);
    if (form.active.has('pitchBendRange')) {
      // The select hands over text while the parameter is written as a number; text that does not
      // parse is written as 0.
      const write = (range: string) => ctx.pad.setParam('pitchBendRange', Number(range) || 0);
      const options = bendOptions(form.num('pitchBendRange'));
      form.mkSelect('Pitch bend', 'pitchBendRange', options, section, write, `pitch-bend-range-${at}`);
    }
  }
  if (machine === 'drum') form.mkSelect('Choke', 'chokeGroup', CHOKE_OPTS, section);
  if (machine === 'mono') form.mkCheckbox(section, `legato-${at}`, 'legato', 'Legato');
  if (machine === 'poly') {
    // The default steps in only for null or undefined. A stored 0 stays 0 here and is raised to 1
    // further down.
    const stored = Number(ctx.p.voiceMode ?? VOICE_COUNT_DEFAULT);
    const voices = form.mkSelect(
      'Voices',
      'voiceMode',
      voiceCountOptions(stored),
      section,
      undefined,
      `poly-voices-${at}`,
    );
    // Rounding comes first, then 1 replaces both 0 and NaN, then the clamp: a stored 0.4 shows as
    // 1, and a count above the limit shows as `MAX_POLYPHONY`. Only the select changes, not the
    // stored value.
    voices.value = clampTo(Math.round(stored) || 1, 1, MAX_POLYPHONY);
    form.mkSelect('Steal', 'voiceStealMode', STEAL_OPTS, section);
    form.mkCheckbox(section, `porta-${at}`, 'portamento', 'Portamento');
  }
  if (machine === 'drum') form.mkCheckbox(section, `retrig-${at}`, 'retriggerMode', 'Retrigger (mono)');

  drawChannel(form, section);
  drawEnvelope(form, section);
  if (machine === 'drum') renderDrumOutput(form, section);
  if (machine === 'mono' || machine === 'poly') renderUnison(form, section);
}

function drawChannel(form: VoiceForm, section: Element): void {
  const row = form.mkRow(section);
  const channel = [
    levelKnob(form, row, 'Level', 'gain'),
    form.mkKnob(row, 'Pan', -1, 1, 'pan'),
    form.mkKnob(row, 'Reverb', 0, 1, 'reverbSend'),
    form.mkKnob(row, 'Delay', 0, 1, 'delaySend'),
  ];
  // Covers just the four knobs collected above; the glide knob is added afterwards and keeps its
  // state.
  for (const { el } of channel) el.classList.toggle('sb-controls-disabled', !form.ctx.channelControls);
  // A machine that is not in this small table yields undefined and gets no glide knob.
  const glide = { mono: 'Glide time', poly: 'Porta time' }[form.ctx.machine];
  if (glide) form.mkKnob(row, glide, 0.001, 16, 'portamentoTime', TIME);
}

function drawEnvelope(form: VoiceForm, section: Element): void {
  const heading = textEl('h6', '', 'Envelope', section);
  form.headerControl(heading, form.mkShapingSelect('Env type', 'voiceEnvMode', ENV_MODE_OPTS, section));
  // Anything but 'ad' is laid out as ADSR. The one-shot form gains Hold and loses Sustain and
  // Release; Attack, Decay and Curve belong to both.
  const oneShot = form.val('voiceEnvMode') === 'ad';
  const row = form.mkRow(section);
  const time = (label: string, key: VoiceKey) => form.mkKnob(row, label, 0.001, 16, key, TIME);
  time('Attack', 'voiceAttack');
  if (oneShot) time('Hold', 'voiceHold');
  time('Decay', 'voiceDecay');
  if (!oneShot) {
    form.mkKnob(row, 'Sustain', 0, 1, 'voiceSustain');
    time('Release', 'voiceRelease');
  }
  form.mkKnob(row, 'Curve', 0, 1, 'voiceEnvCurve');
}

/** The click at the front of a drum. */
function renderDrumOutput(form: VoiceForm, section: Element): void {
  // All that follows goes into the body that `ledSection` returns, not into `section`, so it stays
  // under the Transient switch.
  const body = form.ledSection(section, 'Transient', 'clickEnable');
  form.mkShapingSelect('Type', 'clickType', CLICK_TYPE_OPTS, body);
  form.mkSelect('Send to', 'clickSend', OSC_SEND_OPTS, body);
  const row = form.mkRow(body);
  levelKnob(form, row, 'Click', 'clickLevel');
  form.mkKnob(row, 'Frequency', 100, 12000, 'clickFreq', { log: true, decimals: 0 });
  // Three decimals, because the shortest decay of 0.001 would read as zero with two.
  form.mkKnob(row, 'Decay', 0.001, 0.05, 'clickDecay', { log: true, decimals: 3 });
  const second = form.mkRow(body);
  // The caption is looked up once, while drawing, so another click type brings its own word only
  // when the section is drawn again.
  form.mkKnob(second, CLICK_TONE_LABELS.get(form.val('clickType')) ?? 'Res', 0, 1, 'clickTone');
  form.mkKnob(second, 'Variation', 0, 1, 'clickVar');
  form.mkKnob(second, 'Drive', 0, 1, 'drive');
}

function renderUnison(form: VoiceForm, section: Element): void {
  const heading = textEl('h6', '', 'Unison', section);
  const extra = createEl('div');
  // The count arrives as text, hence the comparison with '1'. This handler writes the parameter
  // itself and shows or hides the knobs in place.
  const count = form.mkShapingSelect('Unison', 'unisonCount', UNISON_OPTS, section, (voices) => {
    form.ctx.pad.setParam('unisonCount', voices);
    extra.classList.toggle('hidden', voices === '1');
  });
  form.headerControl(heading, count);
  section.append(extra);
  // Written as "not above 1" so that NaN hides the knobs too; `<= 1` would leave them visible.
  extra.classList.toggle('hidden', !(form.num('unisonCount') > 1));
  const row = form.mkRow(extra);
  form.mkKnob(row, 'Detune', 0, 1, 'unisonDetune');
  form.mkKnob(row, 'Spread', 0, 1, 'unisonSpread');
  form.mkKnob(row, 'Blend', 0, 1, 'unisonBlend');
  form.mkKnob(row, 'Curve', 0, 1, 'unisonCurve');
}
