// A MIDI track in the sidebar: the instrument it plays, what that is set to, and the knobs of its controllers.

import {
  type AtTrack,
  type EditAt,
  type EditRest,
  MIDI_TRIM_MAX_EARLY_MS,
  type ParamMap,
  type TrackId,
} from '../../vocabulary';
import type { NativePad } from '../engine/native_pad';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { SelectOption } from '../sidebar/app_sidebar_rows';
import { createEl, createSelect, eventManager, MIDI_CHANNEL_OPTS, RangeInput, textEl } from '../ui';
import { DIALOG_OVERLAY_SEL } from '../ui/html';
import type { SendBlockedLook } from './app_midi';

/**
 * This look goes to `_renderMidiSendBlocked` whenever the note under the device list is drawn.
 */
const BLOCKED_LOOK: SendBlockedLook = { tag: 'p', row: 'sb-btn-row', btn: 'sb-btn', id: 'midi-track-out-retry' };

/**
 * The value -1 stands for no byte and comes first, so the list has 129 entries and byte n sits at
 * index n + 1. Changing the order of the entries does not change what is stored, since handlers
 * parse the value and not the index.
 */
const bytes = (none: string, label: (byte: number) => string): readonly SelectOption[] => [
  [-1, none],
  ...Array.from({ length: 128 }, (_, byte): SelectOption => [byte, label(byte)]),
];
const MSB_OPTS = bytes('MSB —', (byte) => `MSB ${byte}`);
const LSB_OPTS = bytes('LSB —', (byte) => `LSB ${byte}`);
/** An instrument's manual counts from 1. */
const PROGRAM_OPTS = bytes('—', (byte) => `${byte} — Program ${byte + 1}`);

const PITCH_OPTS: readonly SelectOption[] = [
  ['note', 'Fixed'],
  ['noteTranspose', 'Follows transpose and scale'],
];

type PatchField = 'bankMsb' | 'bankLsb' | 'program';
/**
 * The literal names matter: `as const` keeps them as exact edit names, so indexing by a
 * `PatchField` gives `_emitTrackEdit` an operation it can check against `{ value }`.
 */
const PATCH_OPS = { bankMsb: 'setPadMidiBankMsb', bankLsb: 'setPadMidiBankLsb', program: 'setPadMidiProgram' } as const;

export class AppTrackMidi {
  /**
   * Rows are appended as they are made, so the order of the calls is the order on the screen.
   * Values are read through the track's position `at`, while edits are addressed by its id, which
   * still names the same track when a handler runs.
   */
  _renderSidebarPadMidi(this: PelmatraApp, sidebar: HTMLElement, pad: NativePad, params: ParamMap): void {
    // Read once: a handler runs turns later.
    const track = this._selTrack;
    if (!track) return;
    const at = this.selectedPad;
    const { channel, delay, echo } = this._padMidi(at);
    // The undo step is taken before the edit, so that it holds the state from before the change.
    // The type parameter ties the fields to the operation: a channel cannot be sent with the echo
    // edit.
    const write = <Op extends EditAt<AtTrack>>(op: Op, fields: EditRest<Op, AtTrack>) => {
      this._pushUndo();
      this._emitTrackEdit(op, track, fields);
    };

    textEl('h4', '', 'MIDI', sidebar);
    if (this._midiOutPerTrack()) this._mkMidiOutDevice(sidebar, track);
    const out = this._sbSelect(sidebar, 'Out channel', MIDI_CHANNEL_OPTS, channel, () =>
      write('setPadMidiChannel', { channel: Number.parseInt(out.value, 10) }),
    );
    this._mkMidiPatch(sidebar, track);
    // Any other value, a missing one included, is shown as "Fixed".
    const mode = params.pitchMode === 'noteTranspose' ? 'noteTranspose' : 'note';
    const pitch = this._sbSelect(
      sidebar,
      'Pitch',
      PITCH_OPTS,
      mode,
      () => {
        // The pitch mode is a parameter of the pad and is written through `setParam`, so `write`
        // does not apply and the undo step is taken by hand.
        this._pushUndo();
        pad.setParam('pitchMode', pitch.value);
      },
      { id: `pitchMode-${at}` },
    );
    new RangeInput(sidebar, 'Delay (ms)', {
      min: -MIDI_TRIM_MAX_EARLY_MS,
      max: 10_000,
      softMin: -200,
      softMax: 500,
      dialogMin: -MIDI_TRIM_MAX_EARLY_MS,
      dialogMax: 10_000,
      whole: true,
      value: delay,
      // The slider does not use `write`, which would push an undo step for each value that
      // `onChange` reports. The step is taken here, ahead of the change, and `onChange` emits
      // edits alone.
      onBeforeChange: () => this._pushUndo(),
      onChange: (ms) => this._emitTrackEdit('setPadMidiDelay', track, { delay: Math.round(ms) }),
    });
    this._sbCheck(sidebar, 'Echo input (Local Off)', `midi-chk-pad-echo-${at}`, echo, (value) => {
      write('setPadMidiEcho', { value });
      this._refreshFromStore();
    });

    const section = this._sbSection(sidebar, 'CC Controls');
    const knobs = createEl('div', { class: 'midi-cc-area' }, section);
    // The same container is handed to the click handler below, which lets `_addCcControl` redraw
    // the knobs in place without building the panel again.
    this._renderMidiCCKnobs(knobs, track);
    const row = createEl('div', { class: 'sb-btn-row' }, section);
    eventManager.on(textEl('button', 'sb-btn', '+ Add CC', row), 'click', () => this._addCcControl(track, knobs));
  }

  /** Only while each track has a device of its own. One that is away stays chosen, and offered. */
  _mkMidiOutDevice(this: PelmatraApp, sidebar: HTMLElement, track: TrackId): void {
    const { outputId: current } = this._padMidi(this.selectedPad);
    const select = this._sbSelect(sidebar, 'Out device', this._midiDeviceOpts('out', current), current, () => {
      // The id is taken now, because the callback below runs after the edit, when the list may
      // show something else.
      const id = select.value;
      this._pushUndo();
      this._emitTrackEdit('setPadMidiOutput', track, { id });
      // The panel may have been rebuilt by then. A note that has left the document is not drawn
      // into.
      this._renderAfterEdit(() => note.isConnected && draw(id));
    });
    const note = createEl('div', { class: 'midi-send-blocked' }, sidebar);
    const draw = (id: string) => {
      // `draw` runs on the same note again after a change of device, so what the last run left is
      // cleared before the new notice goes in.
      eventManager.clean(note);
      note.replaceChildren();
      this._renderMidiSendBlocked(note, id, BLOCKED_LOOK);
    };
    draw(current);
  }

  /** What is picked is heard at once, not at the next Play. */
  _mkMidiPatch(this: PelmatraApp, sidebar: HTMLElement, track: TrackId): void {
    // The engine is given the track and no bytes, so an edit has to be emitted before this is
    // called. The Send button uses it alone: it repeats the patch without an edit or an undo step.
    const send = () => this.engine.sendPadMidiPatch(track);
    const mkByte = (row: Element, field: PatchField, options: readonly SelectOption[], name: string) => {
      const select = createSelect('sb-select', options, this._padPatchByte(field, this.selectedPad), row);
      select.setAttribute('aria-label', name);
      eventManager.on(select, 'change', () => {
        this._pushUndo();
        // The "—" entries parse to -1 and are stored like any byte, which is how a bank or program
        // is taken back to none.
        this._emitTrackEdit(PATCH_OPS[field], track, { value: Number.parseInt(select.value, 10) });
        send();
      });
    };
    const mkRow = (label: string) => {
      const row = createEl('div', { class: 'sb-select-wrap' }, sidebar);
      textEl('label', '', label, row);
      return createEl('div', { class: 'midi-patch-row' }, row);
    };
    const bank = mkRow('Bank');
    mkByte(bank, 'bankMsb', MSB_OPTS, 'Bank MSB');
    mkByte(bank, 'bankLsb', LSB_OPTS, 'Bank LSB');
    const program = mkRow('Program');
    mkByte(program, 'program', PROGRAM_OPTS, 'Program');
    eventManager.on(textEl('button', 'sb-btn', 'Send', program), 'click', send);
  }

  /** Bank Select is never taken: it is CC 0 on most gear. */
  _freeCcNumber(this: PelmatraApp, track: TrackId): number | null {
    // The lowest free number wins: with 1, 2 and 4 taken the answer is 3. Null means that 1 to 127
    // are all in use.
    const taken = this._ccIdentitiesOf(this._trackCcControls(track), null);
    for (let number = 1; number <= 127; number++) if (!taken.has(`cc:${number}`)) return number;
    return null;
  }

  _addCcControl(this: PelmatraApp, track: TrackId, knobs: HTMLElement): void {
    if (this._viewedPos(track) === null) return;
    const ccNum = this._freeCcNumber(track);
    if (ccNum === null) {
      void this._openAlertDialog('No free CC number', 'Every CC number on this track already has a knob.');
      return;
    }
    // This comes after both early returns, so a refused press leaves no undo step behind.
    this._pushUndo();
    this._emitTrackEdit('addPadCcControl', track, { control: { ccNum, value: 64 } });
    // The edit carries no id for the new knob. Once the store has caught up, the knob is looked up
    // by its number, and its id opens the dialog. The track may have left the view in between, so
    // that is asked again.
    this._afterStoreReconcile(() => {
      if (this._viewedPos(track) === null) return;
      this._redrawMidiCCKnobs(knobs, track);
      // A controller may have made another knob meanwhile.
      const made = this._trackCcControls(track).find(({ kind = 'cc', ccNum: sent }) => kind === 'cc' && sent === ccNum);
      // The first of two quick presses has opened it already.
      if (made && !document.querySelector(DIALOG_OVERLAY_SEL)) this._showCCEditDialog(track, made.id, knobs);
    });
  }
}

installMixin(AppTrackMidi);
