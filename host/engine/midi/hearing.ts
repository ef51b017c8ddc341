/** Who hears a message: the tracks whose device and channel it comes from, or the selected one. */
import type { KitBranch, Pad, TrackId } from '../../../vocabulary';
import { findPad } from '../store/tree';
import { type Desk, inputOf, isBound, type MidiDevice, midiOf } from './wiring';

export interface Ear extends Desk {
  /** The kit that sounds. */
  readonly kit: KitBranch | null;
  readonly selected: Pad | null;
}

const toSelected = ({ rig }: Desk): boolean => rig.midiInRoute === 'selected';

/** Whether the device plays the app at all, whichever track that is. */
export function playsApp({ project, rig, devices }: Desk, device: MidiDevice): boolean {
  return project.perTrackMidi.in || isBound(devices, rig.rigInputId, device);
}

/** The tracks that take what comes from there. A note has a window of its own on each. */
export function hearers(ear: Ear, device: MidiDevice, channel: number, note: number | null = null): readonly Pad[] {
  if (toSelected(ear)) return ear.selected && playsApp(ear, device) ? [ear.selected] : [];
  const pads = ear.kit?.order.map((id: TrackId) => (ear.kit as KitBranch).pads[id]) ?? [];
  return pads.filter((pad) => {
    const { inputId, noteChannel, noteStart, noteEnd } = midiOf(pad);
    if (noteChannel !== channel || !isBound(ear.devices, inputOf(ear, inputId), device)) return false;
    return note === null || (note >= noteStart && note <= noteEnd);
  });
}

export function kitHears(ear: Ear, device: MidiDevice, channel: number): boolean {
  if (toSelected(ear)) return playsApp(ear, device);
  const { kit } = ear;
  return kit?.inChannel === channel && isBound(ear.devices, inputOf(ear, kit.inDeviceId), device);
}

/** What waits for the next control that moves. No track: a kit effect. */
export interface Learn {
  readonly track: TrackId | null;
  readonly paramId: number;
  /** Names what a knob sends: the instrument itself may speak, on the channel it is played on. */
  readonly outRow: boolean;
  readonly min: number;
  readonly max: number;
}

/** The channels it listens on, null for all; none for a track that takes no input. */
export function learnChannels(ear: Ear, { track, outRow }: Learn): readonly number[] | null {
  if (toSelected(ear)) return null;
  const { cursor, kits, patterns } = ear.project;
  if (track === null) {
    // The effect is on the screen, which may show another kit than the one that sounds.
    const shown = patterns.find(({ id }) => id === cursor.currentSongPattern);
    const channel = shown ? kits[shown.kitId].inChannel : 0;
    return channel > 0 ? [channel] : [];
  }
  const pad = findPad(ear.project, track);
  const { noteChannel, channel } = pad ? midiOf(pad) : { noteChannel: 0, channel: 0 };
  if (noteChannel === 0) return [];
  return outRow && channel > 0 ? [noteChannel, channel] : [noteChannel];
}
