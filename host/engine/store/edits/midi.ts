/** Edits of a track's MIDI side: its devices and channels, its CC knobs and the controllers mapped to its sound. */
import {
  type AtTrack,
  type CcControl,
  CTRL_KINDS,
  type CtrlId,
  ctrlOutputAddress,
  ctrlRange,
  MIDI_TRIM_MAX_EARLY_MS,
  PAD_MIDI_ABSENT,
  type Pad,
  type PadMidi,
  type Project,
  type TrackId,
} from '../../../../vocabulary';
import { type Edit, heldTo, Reader, strict } from '../reader';
import {
  CONTROL_FIELDS,
  controlIdentity,
  controlRecord,
  midiRecord,
  padRecord,
  readControl,
  readMapping,
} from '../records';
import { linkOf } from '../targets';
import { padOf, present, refuse, withItem, withKey, withPad } from '../tree';
import { isVoiceParam, played } from '../voice_params';
import { homeView, showing } from './operation';

/** A pad without a block gets its own, with what the missing one meant. */
function withMidi(project: Project, track: TrackId, changes: Partial<PadMidi>): Project {
  const pad = padOf(project, track);
  return withPad(
    project,
    track,
    padRecord({ ...pad, midi: midiRecord({ ...PAD_MIDI_ABSENT, ...pad.midi, ...changes }) }),
  );
}

/** The edits that write one field of the block. */
function midiField<Fields extends AtTrack>(read: (edit: Edit<Fields>) => Partial<PadMidi>) {
  return (project: Project, edit: Edit<Fields>) => withMidi(project, edit.pad, read(edit));
}

function withControls(project: Project, pad: Pad, ccControls: readonly CcControl[]): Project {
  const identities = new Set(ccControls.map(controlIdentity));
  if (identities.size < ccControls.length) refuse();
  return withPad(project, pad.id, padRecord({ ...pad, ccControls }));
}

const controlsOf = (pad: Pad) => pad.ccControls ?? [];

function controlAt(pad: Pad, edit: Edit<{ ctrl: CtrlId }>): number {
  const id = edit.id('ctrl', 'ctrl');
  const at = controlsOf(pad).findIndex((control) => control.id === id);
  return at < 0 ? refuse() : at;
}

function sentControl(edit: Edit<{ control: object }>, id: CcControl['id']): CcControl {
  return readControl(new Reader(edit.record('control'), strict).only(...CONTROL_FIELDS), id);
}

/** What a controller can be mapped to: a parameter of the voice or a field of a modulator that is there. */
function isMappable(pad: Pad, key: string): boolean {
  const link = linkOf(key);
  if (!link) return isVoiceParam(key);
  return (link.kind === 'env' ? pad.envs : pad.lfos)?.some(({ id }) => id === link.id) ?? false;
}

export const midiEdits = showing(homeView, {
  setPadMidiOutput: midiField((edit) => ({ outputId: edit.text('id') })),
  setPadMidiInput: midiField((edit) => ({ inputId: edit.text('id') })),
  setPadMidiChannel: midiField((edit) => ({ channel: edit.whole('channel', 0, 16) })),
  setPadNoteChannel: midiField((edit) => ({ noteChannel: edit.whole('channel', 0, 16) })),
  setPadMidiBankMsb: midiField((edit) => ({ bankMsb: edit.whole('value', -1, 127) })),
  setPadMidiBankLsb: midiField((edit) => ({ bankLsb: edit.whole('value', -1, 127) })),
  setPadMidiProgram: midiField((edit) => ({ program: edit.whole('value', -1, 127) })),
  setPadMidiDelay: midiField((edit) => ({ delay: edit.number('delay', -MIDI_TRIM_MAX_EARLY_MS, Number.MAX_VALUE) })),
  setPadMidiEcho: midiField((edit) => ({ echo: edit.flag('value') })),
  setPadNoteRange: midiField((edit) => {
    const ends = [edit.whole('start', 0, 127), edit.whole('end', 0, 127)];
    return { noteStart: Math.min(...ends), noteEnd: Math.max(...ends) };
  }),

  /** One track of the project records controllers. */
  setPadMidiRecord(project, edit) {
    const record = edit.flag('record');
    let next = withMidi(project, edit.pad, { record });
    if (!record) return next;
    for (const { id } of project.kitIndex) {
      for (const pad of Object.values(project.kits[id].pads)) {
        if (pad.id !== edit.pad && pad.midi?.record) next = withMidi(next, pad.id, { record: false });
      }
    }
    return next;
  },
});

export const controlEdits = showing(homeView, {
  addPadCcControl(project, edit, { ids }) {
    const pad = padOf(project, edit.pad);
    return withControls(project, pad, [...controlsOf(pad), sentControl(edit, ids.mint('ctrl'))]);
  },

  setPadCcControl(project, edit) {
    const pad = padOf(project, edit.pad);
    const at = controlAt(pad, edit);
    const old = controlsOf(pad)[at];
    const control = sentControl(edit, old.id);
    // Beyond its kind's space it stays where an old file put it, until it is given another address.
    const stays = edit.record('control').ccNum === old.ccNum && control.kind === old.kind;
    return withControls(
      project,
      pad,
      withItem(controlsOf(pad), at, stays ? { ...control, ccNum: old.ccNum } : control),
    );
  },

  removePadCcControl(project, edit) {
    const pad = padOf(project, edit.pad);
    return withControls(project, pad, controlsOf(pad).toSpliced(controlAt(pad, edit), 1));
  },

  upsertPadCcControl(project, edit, { ids }) {
    const pad = padOf(project, edit.pad);
    const kind = edit.choice(
      'kind',
      CTRL_KINDS.map(({ name }) => name),
    );
    // A knob from an old file may stand beyond its kind's space; a new one may not.
    const ccNum = kind === 'pb' ? 0 : edit.whole('ccNum', 0, Infinity);
    const value = edit.number('value', -Infinity, Infinity);
    const create = edit.flag('create', true);
    const identity = controlIdentity({ kind, ccNum });
    const at = controlsOf(pad).findIndex((control) => controlIdentity(control) === identity);
    if (at >= 0) {
      const control = controlsOf(pad)[at];
      const { lo, hi } = ctrlRange(control);
      const moved = controlRecord({ ...control, value: heldTo(value, lo, hi, true) });
      return withControls(project, pad, withItem(controlsOf(pad), at, moved));
    }
    // A knob deleted under a finger must not come back with its last movement.
    if (!create || played(pad.params, 'padType') !== 'midi') refuse();
    return withControls(project, pad, [
      ...controlsOf(pad),
      controlRecord({ id: ids.mint('ctrl'), kind, ccNum: ctrlOutputAddress(kind, ccNum), value }),
    ]);
  },

  setPadCcMapEntry(project, edit) {
    const pad = padOf(project, edit.pad);
    const key = edit.text('key');
    if (!isMappable(pad, key)) refuse();
    const entry = present(readMapping(edit.value('entry'), strict));
    return withPad(project, pad.id, padRecord({ ...pad, ccMap: withKey(pad.ccMap ?? {}, key, entry) }));
  },

  removePadCcMapEntry(project, edit) {
    const pad = padOf(project, edit.pad);
    const ccMap = withKey(pad.ccMap ?? {}, edit.text('key'), undefined);
    return withPad(project, pad.id, padRecord({ ...pad, ccMap }));
  },
});
