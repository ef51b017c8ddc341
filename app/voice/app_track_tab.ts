// A track as a lane of the arrangement: its kind, its length and swing in the shown pattern, and what MIDI reaches it.

import { BEATS, clampTo, type PatternId, TRACK_ABSENT, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  createEl,
  createSelect,
  DEFAULT_NOTE_OPTS,
  eventManager,
  MIDI_CHANNEL_NONE,
  MIDI_CHANNEL_OPTS,
  midiNoteName,
  type Option,
  RangeInput,
  type SelectButton,
  textEl,
} from '../ui';

const KIND_OPTS: readonly Option[] = [
  ['voice', 'Synth'],
  ['midi', 'MIDI'],
];
/**
 * An option's index equals its note number, and the range selects below rely on that when they
 * disable options by index.
 */
const NOTE_OPTS: readonly Option<number>[] = Array.from({ length: 128 }, (_, note) => [
  note,
  `${midiNoteName(note)} (${note})`,
]);
const STEPS_MAX = 4096;

/**
 * Builds the settings tab of one track. Edits name the track by its id, while values are read by
 * its position at the time of drawing. The timing controls also need the pattern, and they read
 * its present values again whenever they calculate.
 */
export class AppTrackTab {
  _mkTrackTab(this: PelmatraApp, host: HTMLElement, track: TrackId, pattern: PatternId | null): void {
    const at = this.selectedPad;
    textEl('h4', '', 'Settings', host);
    const kind = this._sbSelect(host, 'Type', KIND_OPTS, this.padTypes[at] === 'midi' ? 'midi' : 'voice', () =>
      this._changePadType(track, kind.value),
    );
    // The undo entry is pushed before the edit, so that it can hold the state that the edit
    // replaces.
    const setParam = (name: string, value: string | boolean) => {
      this._pushUndo();
      this._emitTrackEdit('setKitParam', track, { name, value });
    };
    const seed = this._padParams(at).defaultNote ?? 'c4';
    const add = this._sbSelect(host, 'Add note', DEFAULT_NOTE_OPTS, seed, () => setParam('defaultNote', add.value), {
      id: `default-note-${at}`,
    });
    this._mkTrackTiming(host, track, pattern);
    this._mkTrackMidiIn(host, track, (on) => setParam('midiVelocity', on));
    this._renderAutomationSection(host, track);
  }

  _mkTrackTiming(this: PelmatraApp, host: HTMLElement, track: TrackId, pattern: PatternId | null): void {
    // By the time that a dialog is answered another pattern may be on the screen.
    const now = () => this._laneTiming(pattern, track) ?? TRACK_ABSENT;
    // Beats that are missing or 0 count as 4, which also keeps the remainder in the dialog check
    // from dividing by zero.
    const beatsNow = () => now().beats || 4;
    const bracket = this._knobUndo();

    // Takes fractions, since the beats dialog passes the result of a division: the count is
    // rounded and is at least 1. The store is read back before the page is worked out and the
    // steps area is drawn again.
    const applyTrackSteps = (typed: number) => {
      const steps = Math.max(1, Math.round(typed));
      this._emitSlotTrackEdit('setTrackSteps', pattern, track, { steps });
      this._refreshFromStore();
      // A shorter track may no longer have the page on view. With pages of 16, cutting 64 steps to
      // 20 gives ceil(20 / 16) - 1 = 1, so page index 3 moves back to 1.
      const lastPage = Math.max(0, Math.ceil(steps / this._pageSize) - 1);
      this._setPageOf(pattern, track, Math.min(this._pageOf(pattern, track), lastPage));
      this._scheduleStepsAreaRender();
    };
    // Changes the beats alone and leaves the steps as they are. It uses `bars`, which is declared
    // further down, so it must not run before that line has been reached.
    const applyTrackBeats = (beats: number) => {
      this._emitSlotTrackEdit('setTrackBeats', pattern, track, { beats });
      bars.textContent = this.barsReadout(beats);
    };
    new RangeInput(host, 'Beats', {
      min: 1,
      max: 64,
      dialogMin: BEATS.min,
      dialogMax: BEATS.max,
      dialogStep: 'any',
      value: beatsNow(),
      onChange: applyTrackBeats,
      ...bracket,
      dialogCheck: {
        label: 'Update steps',
        // Offered only if the steps divide evenly by the beats: 16 steps over 4 beats qualify, 15
        // do not.
        enabled: () => now().steps % beatsNow() === 0,
        // Keeps the number of steps in a beat. Going from 4 beats to 6 with 16 steps gives 16 / 4
        // * 6 = 24.
        run: (beats, before) => {
          applyTrackSteps((now().steps / before) * beats);
          this._renderSidebarAfterEdit();
        },
      },
    });
    const bars = textEl('div', 'sb-bars', this.barsReadout(beatsNow()), host);
    new RangeInput(host, 'Steps', {
      min: 1,
      max: STEPS_MAX,
      softMax: 64,
      whole: true,
      value: now().steps,
      onChange: applyTrackSteps,
      ...bracket,
    });
    new RangeInput(host, 'Swing %', {
      min: 0,
      max: 50,
      whole: true,
      value: Math.round((now().swing || 0) * 100),
      // Swing is stored as a fraction and shown as a percentage: 25 on the control is written as
      // 0.25.
      onChange: (percent) => this._emitSlotTrackEdit('setTrackSwing', pattern, track, { swing: percent / 100 }),
      ...bracket,
    });
  }

  /** Only what the project's own routing leaves to the track. */
  _mkTrackMidiIn(this: PelmatraApp, host: HTMLElement, track: TrackId, setVelocity: (on: boolean) => void): void {
    const at = this.selectedPad;
    const { inputId, noteChannel, noteStart, noteEnd } = this._padMidi(at);
    const ownRoute = !this._midiInSelected();
    if (this._midiInPerTrack()) {
      const device = this._sbSelect(host, 'In device', this._midiInDeviceOpts(inputId), inputId, () => {
        this._pushUndo();
        this._emitTrackEdit('setPadMidiInput', track, { id: device.value });
      });
    }
    if (ownRoute) {
      const channel = this._sbSelect(host, 'In channel', MIDI_CHANNEL_OPTS, noteChannel, () => {
        this._pushUndo();
        this._emitPadNoteChannel(track, Number.parseInt(channel.value, 10));
        // The note range exists only while a channel is chosen, so the sidebar is drawn again to
        // add or remove it.
        this._renderSidebarAfterEdit();
      });
    }
    // A missing value counts as on; only an explicit false switches it off.
    const keepsVelocity = this._padParams(at).midiVelocity !== false;
    this._sbCheck(host, 'Use MIDI keyboard velocity', `midi-velocity-${at}`, keepsVelocity, setVelocity);
    if (ownRoute && noteChannel !== MIDI_CHANNEL_NONE) this._mkNoteRange(host, track, noteStart, noteEnd);
  }

  _mkNoteRange(this: PelmatraApp, host: HTMLElement, track: TrackId, start: number, end: number): void {
    const row = createEl('div', { class: 'sb-select-wrap' }, host);
    textEl('label', '', 'In range', row);
    const box = createEl('div', { class: 'sb-range-selects' }, row);
    const buildNoteOpt = (parent: Element, note: number) =>
      createSelect('sb-select sb-note-sel', NOTE_OPTS, note, parent);
    // Stored ends are brought into 0 to 127, so that each matches one of the options.
    const from = buildNoteOpt(box, clampTo(start, 0, 127));
    const to = buildNoteOpt(box, clampTo(end, 0, 127));
    const noteOf = (select: SelectButton) => Number.parseInt(select.value, 10);
    /** The ends never cross. */
    const bar = () => {
      // With a range of 36 to 60, the first select loses 61 and up, the second 35 and down. Equal
      // ends stay possible, for a range of one note.
      const [low, high] = [noteOf(from), noteOf(to)];
      for (const [note, option] of from.options.entries()) option.disabled = note > high;
      for (const [note, option] of to.options.entries()) option.disabled = note < low;
    };
    // Run once at the start, so the limits hold before the first change.
    bar();
    // Either select writes both ends in a single edit, then the limits are set anew from the
    // values just picked.
    eventManager.on([from, to], 'change', () => {
      this._pushUndo();
      this._emitPadNoteRange(track, noteOf(from), noteOf(to));
      bar();
    });
  }
}

installMixin(AppTrackTab);
