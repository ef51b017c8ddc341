/** The rig's actions. */
import type { Actions } from '../door';
import type { MidiRig } from '../midi_rig';

export const midiActions = (rig: MidiRig): Actions => ({
  midiListDevices: () => JSON.stringify(rig.rows()),
  midiRigPatch: (text: string) => JSON.stringify(rig.patch(JSON.parse(text))),
});
