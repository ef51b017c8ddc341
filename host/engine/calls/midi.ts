/** The rig, and what passes between the view and outside instruments. */
import { CTRL_KINDS } from '../../../vocabulary';
import { answering, asJson } from '../door';
import { idOf, idOrNone, numberOf } from '../fault';
import type { Midi } from '../midi/midi';

export const midiActions = (midi: Midi) =>
  answering({
    midiListDevices: () => asJson(midi.rig.rows()),
    // Malformed text throws in JSON.parse, before the rig is asked to change anything.
    midiRigPatch: (text: string) => asJson(midi.rig.patch(JSON.parse(text))),
    midiRetryOpen: () => midi.door.tell('retryMidi'),
    drainMidiUiEvents: () => midi.drain(),
    setNoteVelocity: (velocity: number) => {
      midi.receiver.velocity = numberOf(velocity, 0, 1);
    },

    // The track may be empty here, unlike in sendPadMidiCtrl, which needs a real one.
    armMidiLearn: (track: string, paramId: number, outRow: boolean, min: number, max: number) =>
      midi.receiver.arm({
        track: idOrNone('pad', track),
        paramId: numberOf(paramId),
        outRow,
        min: numberOf(min),
        max: numberOf(max),
      }),
    cancelMidiLearn: () => midi.receiver.disarm(),
    setLearnListenAll: (on: boolean) => midi.listenToAll(on),

    // `code` is an index into CTRL_KINDS and has to be checked first, because the entry it picks
    // supplies the upper limits for the address and the value.
    sendPadMidiCtrl: (track: string, code: number, address: number, value: number) => {
      const { name, maxAddress, wireMax } = CTRL_KINDS[numberOf(code, 0, CTRL_KINDS.length - 1)];
      const [pad, number] = [idOf('pad', track), numberOf(address, 0, maxAddress)];
      midi.sender.control(pad, name, number, numberOf(value, 0, wireMax));
      // The receiver is told of the same track, kind and number that have just been sent, so these
      // three must match the call to the sender.
      midi.receiver.touch(pad, name, number);
    },
    sendPadMidiPatch: (track: string) => midi.patch(idOrNone('pad', track)),
  });
