/** The rig's actions. */
import type { Actions } from '../door';
import type { Midi } from '../midi/midi';

export const midiActions = ({ rig, door }: Midi): Actions => ({
  midiListDevices: () => JSON.stringify(rig.rows()),
  midiRigPatch: (text: string) => JSON.stringify(rig.patch(JSON.parse(text))),
  midiRetryOpen: () => door.tell('retryMidi'),
});
