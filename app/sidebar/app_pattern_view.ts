// The shown pattern and the kit it plays, a tab each. Both tabs are built on every render, so that what a controller moves
// finds its knob whichever is open.

import {
  type AtKit,
  BEATS,
  type EditAt,
  type EditRest,
  type Edits,
  type KitId,
  type PatternId,
  SCALES,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { patternLabel } from '../store/compose';
import { createEl, eventManager, MIDI_CHANNEL_OPTS, NOTE_NAMES, RangeInput, SCALE_LABELS, textEl } from '../ui';
import type { SelectOption } from './app_sidebar_rows';

const TRANSPOSE_MAX = 12;
/**
 * 25 entries from -12 to +12: index 0 gives -12, index 12 gives 0 without a sign, and index 24
 * gives 12, shown as +12.
 */
const TRANSPOSE_OPTS = Array.from({ length: 2 * TRANSPOSE_MAX + 1 }, (_, i): SelectOption => {
  const semitones = i - TRANSPOSE_MAX;
  return [semitones, semitones > 0 ? `+${semitones}` : String(semitones)];
});
const ROOT_OPTS = NOTE_NAMES.map((name, i): SelectOption => [i, name]);
const SCALE_OPTS = SCALES.map(({ key }): SelectOption => [key, SCALE_LABELS[key]]);

const CHAIN_MODES = [
  ['repeat', 'Repeat current pattern'],
  ['chain', 'Chain patterns'],
] as const;

const picked = ({ currentTarget }: Event) => (currentTarget as HTMLElement & { readonly value: string }).value;
/**
 * Controls hand over text. What does not parse, an empty value included, becomes 0 instead of
 * sending NaN into an edit.
 */
const wholeOf = (event: Event) => Number.parseInt(picked(event), 10) || 0;

/**
 * Builds the controls of both tabs from the current slot's snapshot. The pattern id is read once
 * per render and handed down, so a late handler still edits the pattern it was drawn for, even if
 * the view has moved on.
 */
export class AppPatternView {
  _renderSidebarPattern(this: PelmatraApp, sidebar: HTMLElement): void {
    // Anything but 'kit' counts as the pattern tab, so an unset choice needs no default elsewhere.
    const tab = this._patternSidebarTab === 'kit' ? 'kit' : 'pattern';
    this._sidebarBeginRender(sidebar, { view: 'pattern', tab, instance: this.currentSongPattern });
    // Every handler names what was on the screen when the player reached for it.
    const pattern = this._viewPattern;
    // The choice is stored before the redraw, because the strip, the title and the `hidden`
    // classes are all worked out from it while rendering.
    const openTab = (name: typeof tab) => () => {
      this._patternSidebarTab = name;
      this._renderSidebar(sidebar);
    };
    this._sbTabStrip(sidebar, [
      {
        label: 'Pattern',
        active: tab === 'pattern',
        onSelect: openTab('pattern'),
        onMore: () => this._openPatternActions(pattern),
      },
      {
        label: 'Kit',
        active: tab === 'kit',
        onSelect: openTab('kit'),
        // The kit's actions are addressed by the pattern that plays it, not by a kit id.
        onMore: () => this._openKitActions(pattern),
      },
    ]);
    if (tab === 'kit') this._mkKitTitle(sidebar);
    else this._mkPatternTitle(sidebar, pattern);

    const content = createEl('div', { class: 'sb-tab-content' }, sidebar);
    const block = (name: typeof tab) =>
      createEl('div', { class: name === tab ? 'sb-section' : 'sb-section hidden' }, content);
    this._mkPatternTab(block('pattern'), pattern);
    this._mkKitTab(block('kit'));
    this._sidebarEndRender(sidebar);
  }

  _mkKitTitle(this: PelmatraApp, sidebar: HTMLElement): void {
    const kit = this._currentKit();
    this._mkTitleInput(sidebar, {
      value: kit?.name,
      placeholder: kit ? '' : '(no kit)',
      // An emptied name is a cancel, and the field shows the kept one again.
      apply: (name) => (name ? this._applyKitName(kit, name) : this._scheduleSidebarRender()),
    });
  }

  _mkPatternTitle(this: PelmatraApp, sidebar: HTMLElement, pattern: PatternId | null): void {
    this._mkTitleInput(sidebar, {
      value: this._snapCurSlot.name,
      placeholder: patternLabel(null, this.currentSongPattern),
      // No special case for an empty name here, unlike the kit's title: it goes out as an edit
      // like any other. The undo step comes first, so that it holds the state before the edit.
      apply: (name) => {
        this._pushUndo();
        this._emitPatternEdit('setSlotName', pattern, { name });
        this._renderAfterEdit(() => {
          this._refreshKitBar();
          this._refreshPatternSelect();
          // By the time this runs the sidebar may show something else, which a new pattern name
          // does not concern.
          if (this.sidebarMode === 'pattern') this._scheduleSidebarRender();
        });
      },
    });
  }

  _mkPatternTab(this: PelmatraApp, host: HTMLElement, pattern: PatternId | null): void {
    const section = () => createEl('div', { class: 'sb-section' }, host);
    this._mkPatternKit(section(), pattern);
    this._mkPatternTempo(section(), pattern);
    this._mkPatternLength(section(), pattern);
    this._mkPatternChain(section(), pattern);
  }

  _mkPatternKit(this: PelmatraApp, host: HTMLElement, pattern: PatternId | null): void {
    const kits = this.kits.map(({ id, name }): SelectOption => [id, name]);
    // With no pattern shown, a pick is dropped.
    const pick = (event: Event) => pattern && this._switchSlotKit(pattern, picked(event) as KitId);
    const select = this._sbSelect(host, 'Kit', kits, this._snapCurSlot.kitId, pick, { selClass: 'kit-pattern-sel' });
    select.openWith = () => this._openKitList(pattern);
  }

  _mkPatternTempo(this: PelmatraApp, host: HTMLElement, pattern: PatternId | null): void {
    // The control works in whole numbers while the slot's tempo may carry a fraction, so 120.4 is
    // handed over as 120.
    new RangeInput(host, 'BPM', {
      min: 20,
      max: 999,
      softMin: 60,
      softMax: 240,
      whole: true,
      value: Math.round(this._snapCurSlot.bpm),
      onChange: (bpm) => this._emitPatternEdit('setSlotBpm', pattern, { bpm }),
      ...this._knobUndo(),
    });
  }

  /** How long the pattern is, and what it does to pitch. */
  _mkPatternLength(this: PelmatraApp, host: HTMLElement, pattern: PatternId | null): void {
    const { patternBeats, transpose, scale } = this._snapCurSlot;
    // The dialog has limits of its own and takes any step, so a length such as 3.5 beats can be
    // entered there.
    new RangeInput(host, 'Beats', {
      min: 1,
      max: 64,
      dialogMin: BEATS.min,
      dialogMax: BEATS.max,
      dialogStep: 'any',
      value: patternBeats,
      onBeforeChange: () => this._pushUndo(),
      onChange: (beats) => {
        this._emitPatternEdit('setSlotPatternBeats', pattern, { beats });
        this._refreshFromStore();
        // `bars` is declared below, so that it sits under the control. That works only because
        // this handler runs after the method has finished; called during construction, it would
        // throw. The readout uses the new number directly and need not wait for the store.
        bars.textContent = this.barsReadout(beats);
      },
    });
    const bars = textEl('div', 'sb-bars', this.barsReadout(patternBeats), host);

    // Transpose, root and scale share this order: undo step, then the edit, then a refresh that is
    // handed the follow-up work. An edit sent before the undo step would leave that step holding
    // the changed state.
    const lens = (write: (event: Event) => void) => (event: Event) => {
      this._pushUndo();
      write(event);
      this._refreshFromStore(() => this._afterLensChange());
    };
    const setTranspose = lens((event) =>
      this._emitPatternEdit('setSlotTranspose', pattern, { transpose: wholeOf(event) }),
    );
    this._sbSelect(host, 'Transpose', TRANSPOSE_OPTS, transpose || 0, setTranspose, { selClass: 'pat-transpose-sel' });
    const setRoot = lens((event) => this._emitPatternEdit('setSlotRoot', pattern, { root: wholeOf(event) }));
    // The root comes from the slot's lens, not from the snapshot's fields as the other two do.
    // Without a lens the first note name is selected.
    this._sbSelect(host, 'Root', ROOT_OPTS, this._slotLens()?.root ?? 0, setRoot, { selClass: 'pat-root-sel' });
    const setScale = lens((event) => this._emitPatternEdit('setSlotScale', pattern, { scale: picked(event) }));
    this._sbSelect(host, 'Scale', SCALE_OPTS, scale || 'chromatic', setScale, { selClass: 'pat-scale-sel' });
  }

  /** What follows the pattern when no song decides. */
  _mkPatternChain(this: PelmatraApp, host: HTMLElement, pattern: PatternId | null): void {
    const { chainMode, chainRepeat, chainNext } = this._snapCurSlot;
    textEl('h4', '', 'Playback', host);
    for (const [mode, label] of CHAIN_MODES) {
      const row = createEl('div', { class: 'sb-radio-wrap' }, host);
      // The shared `name` makes the radios one group, so checking one clears the other.
      const radio = createEl(
        'input',
        { type: 'radio', name: 'chain-mode', id: `chain-mode-${mode}`, value: mode },
        row,
      );
      radio.checked = mode === chainMode;
      textEl('label', '', label, row).htmlFor = radio.id;
      // A radio fires `change` only when it becomes the checked one, so a switch costs one undo
      // step and one edit, not two.
      eventManager.on(radio, 'change', () => {
        this._pushUndo();
        this._emitPatternEdit('setSlotChainMode', pattern, { mode });
        // Toggled by hand, as nothing here asks for a redraw. `options` is declared after the
        // loop, which is fine for a handler that runs later.
        options.classList.toggle('hidden', mode !== 'chain');
      });
    }
    const options = createEl('div', { class: 'sb-chain-opts' }, host);
    options.classList.toggle('hidden', chainMode !== 'chain');
    new RangeInput(options, 'Repeat', {
      min: 1,
      max: 16,
      dialogMax: 64,
      whole: true,
      value: chainRepeat,
      onBeforeChange: () => this._pushUndo(),
      onChange: (repeat) => this._emitPatternEdit('setSlotChainRepeat', pattern, { repeat }),
    });
    // A pattern is not offered as its own successor. Dropping it inside `flatMap` keeps the
    // others' positions in the full list: with the second of three shown, the third is still
    // labelled from position 2. Filtering first would shift it to 1.
    const others = this._snapMeta().slots.flatMap((other, pos): SelectOption[] =>
      other.id === pattern ? [] : [[other.id, patternLabel(other, pos)]],
    );
    const setNext = (event: Event) => {
      this._pushUndo();
      // The empty value of 'None (stop)' travels as null, and a null successor is turned back into
      // '' below to select that entry.
      this._emitPatternEdit('setSlotChainNext', pattern, { next: (picked(event) as PatternId) || null });
    };
    const next: SelectOption[] = [['', 'None (stop)'], ...others];
    this._sbSelect(options, 'Next', next, chainNext ?? '', setNext, { selClass: 'pat-next-sel' });
  }

  _mkKitTab(this: PelmatraApp, host: HTMLElement): void {
    // Routed to the selected track, a controller reaches the kit on every channel.
    if (!this._midiInSelected()) this._mkKitControlIn(createEl('div', { class: 'sb-section' }, host));
    this._renderKitFxSections(host);
  }

  /** Where the kit's effects take their controllers from. */
  _mkKitControlIn(this: PelmatraApp, host: HTMLElement): void {
    // Kept for the handlers: a change goes to the kit that was on screen when the section was
    // drawn.
    const kit = this._currentKit();
    // Callers give only the fields that differ, and the kit's address is added here. The cast is
    // needed because the compiler cannot see that the two parts make up the whole edit for a
    // generic `Op`.
    const send = <Op extends EditAt<AtKit>>(op: Op, fields: EditRest<Op, AtKit>) => {
      // The selects are drawn without a kit too, but then a change leaves neither an undo step nor
      // an edit.
      if (!kit) return;
      this._pushUndo();
      this._emitEdit(op, { kitId: kit.id, ...fields } as Edits[Op]);
      // With a channel the kit's knobs can learn.
      this._renderSidebarAfterEdit();
    };
    textEl('h4', '', 'Control in', host);
    const setChannel = (event: Event) => send('setKitInChannel', { channel: wholeOf(event) });
    this._sbSelect(host, 'In channel', MIDI_CHANNEL_OPTS, this.kitInChannel, setChannel);
    // The device select is offered only while input is set per track; otherwise the channel is the
    // last control here.
    if (!this._midiInPerTrack()) return;
    const device = this.kitInDeviceId;
    const setDevice = (event: Event) => send('setKitInDeviceId', { id: picked(event) });
    this._sbSelect(host, 'In device', this._midiInDeviceOpts(device), device, setDevice);
  }
}

installMixin(AppPatternView);
