// The compressor on a track's own mix. It can listen to another track, and so make room for it.

import type { VoiceForm } from './voice_form';

/**
 * Every control is built whatever the state of the switch; the context decides only whether the
 * section carries the disabled class.
 */
export function drawCompressor(form: VoiceForm): void {
  const section = form.mkSection('Sidechain comp');
  section.classList.toggle('sb-controls-disabled', !form.ctx.channelControls);
  const heading = section.querySelector<HTMLElement>('h5') ?? section;
  // The switch returns the container for what it governs, so the source select and both rows of
  // knobs go in there.
  const body = form.powerSwitch(heading, 'padCompEnable', `sccomp-en-${form.view.selectedPad}`);
  const sources = form.view._padRefOptions('padCompSidechain', 'Self');
  form.mkSelect('Sidechain', 'padCompSidechain', sources, body);
  const row = form.mkRow(body);
  form.mkKnob(row, 'Threshold', -60, 0, 'padCompThreshold', { decimals: 1 });
  form.mkKnob(row, 'Ratio', 1, 20, 'padCompRatio', { decimals: 1 });
  form.mkKnob(row, 'Knee', 0, 40, 'padCompKnee', { decimals: 1 });
  const second = form.mkRow(body);
  // Attack spans four decades, from 0.0001 to 1, hence the logarithmic scale; its lower end must
  // stay above zero.
  form.mkKnob(second, 'Attack', 0.0001, 1, 'padCompAttack', { log: true, decimals: 4 });
  form.mkKnob(second, 'Release', 0.01, 2, 'padCompRelease', { log: true, decimals: 3 });
  form.mkKnob(second, 'Makeup', 0, 4, 'padCompMakeup');
}
