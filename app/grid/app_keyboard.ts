// What the ribbon shows, and the controls beside its keys: octave, scale and accent. The ribbon keeps none of it; every
// value is read when it is drawn.

import { SCALE_CHROMATIC_MASK } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { addDialogRow, createNumberField, eventManager, isDoubleTap, midiNoteName, readNumber, textEl } from '../ui';
import type { KeyScale } from './key_layout';
import { OCTAVE_MAX, OCTAVE_MIN, octaveFor } from './octave_follow';
import { RibbonKeyboard } from './ribbon_keyboard';

export class AppKeyboard {
  _makeRibbon(this: PelmatraApp): RibbonKeyboard {
    return new RibbonKeyboard({
      held: this._kbHeld,
      octaves: () => this._kbOctaves(),
      octave: () => this.octave,
      noteName: midiNoteName,
      scale: () => this._kbScale(),
      latched: () => this._kbLatched,
      selected: () => this._kbSelectedNotes(),
      holdOn: () => this.kbHold,
      onHold: () => this._kbToggleHold(),
      accentOn: () => this.kbAccent,
      onAccent: (tap) => this._kbAccentTap(tap),
      onOctave: (dir) => this._kbShiftOctave(dir),
      onPress: (note) => this._kbPress(note),
      onNoteOn: (note, press) => this._kbNoteOn(note, press),
      onNoteOff: (note, release) => this._kbNoteOff(note, release),
    });
  }

  /** Notes of the selected step. */
  _kbSelectedNotes(this: PelmatraApp): Set<number> {
    const { selectedPad, selectedStep } = this;
    const step =
      selectedPad < 0 || selectedStep < 0 ? null : this._patOf(this._curSlot, selectedPad)?.steps[selectedStep];
    return new Set(step?.notes.map(({ noteNum }) => noteNum));
  }

  _kbOctaves(this: PelmatraApp): number {
    return (this.portraitMode ? 1 : 2) + (this.kbSize === 'large' ? 1 : 0);
  }

  /** The pattern's scale as fingers meet it; null where every key sounds as it is named. */
  _kbScale(this: PelmatraApp): KeyScale | null {
    const pad = this.selectedPad;
    const lens = pad >= 0 && this._padFollowsLens(pad) ? this._slotLens() : null;
    if (!lens || lens.mask === SCALE_CHROMATIC_MASK) return null;
    // The engine transposes first, so the key that sounds the root lies that much lower.
    return { root: lens.root - lens.transpose, mask: lens.mask, hide: this.kbHideOffScale };
  }

  _renderKeyboard(this: PelmatraApp, container: HTMLElement): void {
    this._ribbon.mount(container);
    const { holdButton, accentButton, octaveLabel } = this._ribbon;
    if (holdButton) holdButton.id = 'kb-hold-btn';
    if (accentButton) accentButton.id = 'kb-accent-btn';
    if (octaveLabel) octaveLabel.id = 'oct-label';
  }

  /** For another number of keys. Everything else is redrawn in place. */
  _rerenderKeyboard(this: PelmatraApp): void {
    const row = document.querySelector<HTMLElement>('.kb-row');
    if (!row) return;
    eventManager.clean(row);
    row.replaceChildren();
    this._renderKeyboard(row);
  }

  _refreshKeyboardSelection(this: PelmatraApp): void {
    this._ribbon.refresh();
  }

  _paintRibbon(this: PelmatraApp): void {
    this._ribbon.paint();
  }

  /** Latched notes stay: they can be found again and tapped off. */
  _kbShiftOctave(this: PelmatraApp, dir: -1 | 1): void {
    const octave = (this._octaveUnderWay?.octave ?? this.octave) + dir;
    if (octave < OCTAVE_MIN || octave > OCTAVE_MAX) return;
    this._pushUndo();
    this._emitEdit('setOctave', { octave });
    this._labelOctave(octave);
  }

  /** The labels follow once the store has moved. A tap that comes sooner counts from where this one goes. */
  _labelOctave(this: PelmatraApp, octave: number): void {
    const underWay = { octave };
    this._octaveUnderWay = underWay;
    this._refreshFromStore(() => {
      if (this._octaveUnderWay === underWay) this._octaveUnderWay = null;
      this._refreshKeyboardSelection();
    });
  }

  /** Brings a newly selected step's notes onto the keys. */
  _focusRibbonOctave(this: PelmatraApp, step: { readonly notes: readonly { noteNum: number }[] } | null): void {
    if (!step?.notes.length) return;
    const notes = step.notes.map(({ noteNum }) => noteNum);
    const wanted = octaveFor(notes, this._kbOctaves(), this._ribbon.layout().whites[0]?.semi ?? 0);
    if (wanted === (this._octaveUnderWay?.octave ?? this.octave)) return;
    this._releaseAllLatched();
    this._emitAside('setOctave', { octave: wanted });
    this._labelOctave(wanted);
  }

  /** Of every note that the view makes. */
  _noteVelocity(this: PelmatraApp): number {
    return this.kbAccent ? this.kbAccentVelocity : this.kbLowVelocity;
  }

  /** The second tap of a double one switches back what the first did. */
  _kbAccentTap(this: PelmatraApp, tap?: MouseEvent): void {
    this.kbAccent = !this.kbAccent;
    this._kbAccentChanged();
    if (!isDoubleTap(tap, 'accent')) return;
    // A third one begins anew.
    isDoubleTap(tap, 'its dialog');
    this._openAccentDialog();
  }

  _kbAccentChanged(this: PelmatraApp): void {
    this._refreshKeyboardSelection();
    this._syncNoteVelocityToEngine();
    this._scheduleSave();
  }

  _syncNoteVelocityToEngine(this: PelmatraApp): void {
    const velocity = this._noteVelocity();
    if (velocity === this._lastNoteVelocityPushed) return;
    this._lastNoteVelocityPushed = velocity;
    this.engine.setNoteVelocity(velocity);
  }

  _openAccentDialog(this: PelmatraApp): Promise<boolean> {
    const fieldFor = (velocity: number) => createNumberField(String(velocity), { min: 0, max: 1, step: 0.01 });
    const low = fieldFor(this.kbLowVelocity);
    const accent = fieldFor(this.kbAccentVelocity);
    return this._openDialog<boolean>({
      title: 'Note velocity',
      body: (box) => {
        addDialogRow(box, 'Low velocity').append(low);
        addDialogRow(box, 'Accent velocity').append(accent);
        const note = '0 to 1. Acct lit plays and adds notes at Accent velocity, unlit at Low velocity.';
        textEl('div', 'knob-dialog-range', note, box);
        return low;
      },
      buttons: [
        { label: 'Cancel', value: false },
        {
          label: 'OK',
          class: 'knob-dialog-ok',
          value: () => {
            this.kbLowVelocity = typedVelocity(low, this.kbLowVelocity);
            this.kbAccentVelocity = typedVelocity(accent, this.kbAccentVelocity);
            this._kbAccentChanged();
            return true;
          },
        },
      ],
      cancel: false,
    });
  }
}

function typedVelocity(field: HTMLInputElement, before: number): number {
  const typed = readNumber(field.value);
  return Number.isFinite(typed) ? Math.min(Math.max(typed, 0), 1) : before;
}

installMixin(AppKeyboard);
