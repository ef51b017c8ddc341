/** Which devices the project and the rig need, so that all others stay closed, and who hears and plays through them. */
import { boundMidiDevice, type LiveMidiDevice, PAD_MIDI_ABSENT, type Pad, type Project } from '../../../vocabulary';
import type { Rig } from '../store/views';

/** A device that is there. `key` names its ports to the page. */
export interface MidiDevice extends LiveMidiDevice {
  readonly id: number;
  readonly key: string;
  readonly name: string;
  readonly stableId: string;
  readonly manufacturer: string;
  readonly sendBlocked: boolean;
}

export interface Desk {
  readonly project: Project;
  readonly rig: Rig;
  readonly devices: readonly MidiDevice[];
}

/** The choices of devices to receive from and to send to, whether they are there or not. */
export interface Choices {
  readonly inputs: ReadonlySet<string>;
  readonly outputs: ReadonlySet<string>;
}

export const midiOf = (pad: Pad) => pad.midi ?? PAD_MIDI_ABSENT;
export const isMidiTrack = ({ params }: Pad): boolean => params.padType === 'midi';

/** Input by each track's own settings, from whichever device it names. */
const byTrack = ({ project, rig }: Pick<Desk, 'project' | 'rig'>) =>
  project.perTrackMidi.in && rig.midiInRoute !== 'selected';

/** Every device is heard: all may play the selected track, or a learn waits for the instrument itself. */
export function hearsAll({ project, rig }: Pick<Desk, 'project' | 'rig'>): boolean {
  return project.perTrackMidi.in && rig.midiInRoute === 'selected';
}

export function choicesOf({ project, rig }: Pick<Desk, 'project' | 'rig'>): Choices {
  const inputs = new Set<string>();
  const outputs = new Set<string>();
  if (!project.perTrackMidi.in) inputs.add(rig.rigInputId);
  if (!project.perTrackMidi.out) outputs.add(rig.rigOutputId);
  for (const kit of Object.values(project.kits)) {
    if (byTrack({ project, rig })) inputs.add(kit.inDeviceId);
    for (const pad of Object.values(kit.pads)) {
      if (byTrack({ project, rig })) inputs.add(midiOf(pad).inputId);
      if (project.perTrackMidi.out && isMidiTrack(pad)) outputs.add(midiOf(pad).outputId);
    }
  }
  if (rig.midiReceiveClock || rig.midiReceiveStartStop) inputs.add(rig.midiClockInId);
  inputs.add(rig.midiProgramChangeInId);
  for (const { stableId, sendClock, sendTransport } of rig.midiSyncDevices) {
    if (sendClock || sendTransport) outputs.add(stableId);
  }
  inputs.delete('');
  outputs.delete('');
  return { inputs, outputs };
}

/** The choice that decides where a track's notes come from, "" for none. */
export function inputOf({ project, rig }: Pick<Desk, 'project' | 'rig'>, ownChoice: string): string {
  return project.perTrackMidi.in ? ownChoice : rig.rigInputId;
}

/** The device a MIDI track plays; null without one. */
export function outputOf({ project, rig, devices }: Desk, pad: Pad): MidiDevice | null {
  return boundMidiDevice(devices, project.perTrackMidi.out ? midiOf(pad).outputId : rig.rigOutputId, true);
}

/** Whether that device is the one the choice means. */
export function isBound(devices: readonly MidiDevice[], choice: string, device: MidiDevice): boolean {
  return boundMidiDevice(devices, choice, false) === device;
}
