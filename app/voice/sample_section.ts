// What only an oscillator with a sound of the project has: the sound itself, a wavetable's frame size, and a sample's
// region and loop.

import type { SampleStatus, SoundRef } from '../../vocabulary';
import { sampleRegionControls } from '../samples/region';
import { oscFrameOf, oscFrameOptions, oscSampleName } from '../samples/sample_words';
import { createEl, createSelect, eventManager, OSC_LOOP_OPTS, textEl } from '../ui';
import type { VoiceForm, VoiceKnobOptions } from './voice_form';

/** Useful fades are the first few tens of milliseconds. */
const FADE: VoiceKnobOptions = {
  curve: 'exp',
  // One decimal below 10 ms, whole numbers from there: 0.0042 reads "4.2 ms" and 0.025 reads "25
  // ms".
  format: (seconds) => {
    const ms = seconds * 1000;
    return `${ms < 10 ? ms.toFixed(1) : Math.round(ms)} ms`;
  },
  units: [{ label: 'ms', decimals: 1, fromKnob: (seconds) => seconds * 1000, toKnob: (ms) => ms / 1000 }],
};

/**
 * The sound is looked up once, in the constructor, and the `mk` methods work from those fields. An
 * instance therefore fits one drawing of the form: after another sound is picked or cleared, a new
 * one has to be made.
 */
export class SampleSection {
  /**
   * Start of every parameter key used here: with oscillator 3, "osc3" leads to "osc3Sample",
   * "osc3Loop" and so on.
   */
  private readonly pfx: `osc${number}`;
  private readonly hash: string;
  /** Null for a sound that the project does not list. */
  private readonly entry: SoundRef | null;
  private readonly status: SampleStatus | null;

  constructor(
    private readonly form: VoiceForm,
    private readonly n: number,
    private readonly isTable: boolean,
  ) {
    this.pfx = `osc${n}`;
    const stored = form.val(`${this.pfx}Sample`);
    this.hash = typeof stored === 'string' ? stored : '';
    this.entry = form.view._sampleEntry(this.hash);
    // The `&&` passes a null entry on, so the status is asked for only if the project lists the
    // sound.
    this.status = this.entry && form.view._sampleStatusRow(this.hash);
  }

  /**
   * Hash and entry together give three cases: a listed sound with its status, a hash whose sound
   * the project no longer lists, and no hash at all. Under an override the pick is shown but
   * locked, without clear button or preview.
   */
  mkSamplePick(container: Element): void {
    const { form, n, pfx, hash, entry, isTable } = this;
    const { view, ctx } = form;
    const { track } = ctx;
    const box = createEl('div', { class: 'osc-sample' }, container);
    const row = createEl('div', { class: 'sb-select-wrap sq-row' }, box);
    const name = entry ? oscSampleName((key) => form.val(key), pfx, entry) : hash ? 'Removed sample' : '— none —';
    const button = createSelect('sb-select osc-sample-btn', [['', name]], '', row);
    button.id = `${pfx}Sample`;
    button.disabled = ctx.isOverride;
    // The select holds one option, the current name, and opening it calls the view's picker
    // instead. The picker counts oscillators from 0, so oscillator 1 passes 0, while the preview
    // below is given `n` as it is.
    button.openWith = () => void (track && view._pickOscSample(track, n - 1, isTable));
    if (hash && !ctx.isOverride) this.mkClear(row);

    if (entry) {
      view._paintSampleSub(box, this.status, isTable);
      view._wantSampleStatus(hash);
      if (!ctx.isOverride) view._renderSamplePreview(box, ctx, n);
    } else {
      const sub = textEl('div', 'samples-sub', '', box);
      const silent = `silent until a ${isTable ? 'wavetable' : 'sample'} is picked`;
      if (hash) textEl('span', 'samples-mark samples-missing', 'not in this project', sub);
      else textEl('span', 'samples-caption', silent, sub);
    }
    // The sound has no value of a step's own.
    if (ctx.isOverride) textEl('div', 'samples-sub', "picked on the track's Synth tab", box);
  }

  private mkClear(row: Element): void {
    const { form, pfx } = this;
    const clear = textEl('button', 'sb-select osc-sample-clear sq-btn', '✕', row);
    clear.type = 'button';
    clear.setAttribute('aria-label', 'No sample');
    // The checkpoint has to come before both writes. The sound and its stored name go together;
    // clearing only the first would leave a name without a sound.
    eventManager.on(clear, 'click', () => {
      form.ctx.checkpoint();
      form.ctx.pad.setParam(`${pfx}Sample`, '');
      form.ctx.pad.setParam(`${pfx}SampleName`, '');
      form.view._renderSidebarAfterEdit();
    });
  }

  mkFrame(container: Element): void {
    const { form, pfx } = this;
    const key = `${pfx}Frame`;
    const size = oscFrameOf(form.ctx.p, pfx);
    // Reads `select`, which is declared only after it. That works as long as the handler runs on a
    // later change; a call while `_sbSelect` is still building would throw.
    const changed = () => {
      form.ctx.checkpoint();
      form.ctx.pad.setParam(key, Number(select.value));
      form.view._renderSidebarAfterEdit();
    };
    const select = form.view._sbSelect(container, 'Frame', oscFrameOptions(size), size, changed, { id: key });
    select.disabled = form.ctx.isOverride;
  }

  mkReverse(host: Element): void {
    const { form, pfx } = this;
    const key = `${pfx}Reverse`;
    // The switch is kept as a number: 0.5 and above shows as on, and a click writes back exactly 1
    // or 0.
    const box = form.view._sbCheck(host, 'Reverse', key, form.num(key) >= 0.5, (on) => {
      form.ctx.pushUndo();
      form.ctx.pad.setParam(key, on ? 1 : 0);
    });
    form.ctx.afterControl(box, key);
  }

  /** `row` takes Start and End. */
  mkRegion(host: Element, row: Element): void {
    const { form, pfx, status } = this;
    // A status that is missing, or that carries a negative count, becomes 0 here, so the region
    // controls can be built before anything is known about the sample.
    const [frames, rate] = [Math.max(0, status?.frames ?? 0), Math.max(0, status?.rate ?? 0)];
    const controls = sampleRegionControls(pfx, frames, rate, (key) => form.ctx.valueNow(key));
    // Each of the four positions is a knob from 0 to 1, however long the sample is; key, caption
    // and options come from the region controls.
    const mkShare = (into: Element, { key, label, opts }: (typeof controls)['start']) =>
      form.mkKnob(into, label, 0, 1, key, opts);
    mkShare(row, controls.start);
    mkShare(row, controls.end);

    const heading = textEl('h6', '', 'Loop', host);
    form.headerControl(heading, form.mkShapingSelect('Loop', `${pfx}Loop`, OSC_LOOP_OPTS, host));
    // This one key stands for the whole loop: length and fade are not checked separately and
    // appear only along with the loop's start.
    if (!form.active.has(`${pfx}LoopStart`)) return;
    const loop = form.mkRow(host);
    mkShare(loop, controls.loopStart);
    mkShare(loop, controls.loopLen);
    form.mkKnob(loop, 'Fade', 0, 0.5, `${pfx}LoopFade`, FADE);
  }
}
