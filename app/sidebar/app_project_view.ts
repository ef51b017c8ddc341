// The project as a whole: its name, its meter, how much of it a page of the grid shows, and notes about it.

import { STEPS_PER_PAGE, TIME_SIG } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, createSelect, eventManager, inNameOf, type SelectButton, textEl } from '../ui';

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);

/** A select over whole numbers. */
function numberSelect(parent: Element, numbers: readonly number[], current: number): SelectButton {
  return createSelect(
    'sb-select',
    numbers.map((number) => [number, String(number)] as const),
    current,
    parent,
  );
}

function labelledBox(parent: Element, label: string, className: string): HTMLElement {
  const row = createEl('div', { class: 'sb-select-wrap' }, parent);
  textEl('label', '', label, row);
  return createEl('div', { class: className }, row);
}

export class AppProjectView {
  _renderSidebarProject(this: PelmatraApp, sidebar: HTMLElement): void {
    this._sidebarBeginRender(sidebar, { view: 'project' });
    this._mkNameHeader(sidebar, 'Project', this.projectName, (name) => this._applyProjectName(name));
    this._mkMeterSection(sidebar);
    this._mkDescription(sidebar);
    this._sidebarEndRender(sidebar);
  }

  _applyProjectName(this: PelmatraApp, name: string): void {
    this._pushUndo();
    this._emitEdit('setProjectName', { name });
    this._renderAfterEdit(() => {
      this._refreshKitBar();
      if (this.sidebarMode === 'project') this._renderCurrentSidebar();
    });
  }

  _mkMeterSection(this: PelmatraApp, sidebar: HTMLElement): void {
    const section = createEl('div', { class: 'sb-section' }, sidebar);
    const rows = createEl('div', { class: 'sb-meter-rows' }, section);

    const meter = labelledBox(rows, 'Time signature', 'sb-time-sig');
    const num = numberSelect(meter, range(TIME_SIG.numMin, TIME_SIG.numMax), this.timeSigNum);
    textEl('span', 'sb-time-sig-slash', '/', meter);
    const den = numberSelect(meter, TIME_SIG.denominators, this.timeSigDen);
    den.ariaLabel = 'Time signature';
    // The number beside the one that was picked may have moved since this was drawn.
    eventManager.on(num, 'change', () => this._setMeter(Number(num.value), this.timeSigDen));
    eventManager.on(den, 'change', () => this._setMeter(this.timeSigNum, Number(den.value)));

    const beats = this.barBeats;
    const unit = `${beats === 1 ? 'beat' : 'beats'} (quarter notes, the unit every Beats control uses)`;
    textEl('div', 'sb-bars', `A bar is ${this._fmtBeats(beats)} ${unit}`, rows);

    const page = labelledBox(rows, 'Steps per page', 'sb-steps-page');
    const steps = numberSelect(page, range(STEPS_PER_PAGE.min, STEPS_PER_PAGE.max), this.stepsPerPage);
    eventManager.on(steps, 'change', () => {
      this._pushUndo();
      this._emitEdit('setStepsPerPage', { value: Number(steps.value) });
      this._renderSidebarAfterEdit();
    });
    textEl('p', '', 'Portrait rows (top-down sequencer off) always show 8.', section);
  }

  _setMeter(this: PelmatraApp, num: number, den: number): void {
    this._pushUndo();
    this._emitEdit('setTimeSignature', { num, den });
    this._renderSidebarAfterEdit();
    // An open automation editor draws its bars.
    this._renderAfterEdit(() => this.render());
  }

  /** The panel stays as it is: it shows the text already. */
  _mkDescription(this: PelmatraApp, sidebar: HTMLElement): void {
    const section = createEl('div', { class: 'sb-section' }, sidebar);
    textEl('h4', '', 'Description', section);
    const placeholder = 'Notes about this project…';
    const field = createEl('textarea', { class: 'sb-textarea', rows: 6, placeholder }, section);
    field.value = this.projectDescription;
    // The field's own reading of it. The store may still be behind what was sent.
    let sent = field.value;
    const commit = () => {
      const description = field.value;
      if (description === sent) return;
      sent = description;
      // The tap that ends the typing may draw this view again, before the store has answered.
      const ticket = this._editPreview('meta', [[['description'], description]]);
      inNameOf(field, () => {
        this._pushUndo();
        this._emitEdit('setProjectDescription', { description }, ticket);
      });
      this._refreshFromStore();
    };
    for (const left of ['change', 'blur']) eventManager.on(field, left, commit);
  }
}

installMixin(AppProjectView);
