/** MIDI, learning, Bluetooth devices, and the engine's pushes. */
import type { BlePicture, Json, MidiDevice, MidiRig, RemoteTransportEvent } from '../../../vocabulary';
import { asSent, intAnswer, json } from '../answers';
import { type Arg, args, bool, int, num, pad } from '../arguments';
import { type Actions, ask, fire, listen, misuse, none, shown } from '../call';

const rigPatch: Arg<MidiRig | null, string> = (action, patch) => {
  // `typeof null` is 'object', so null passes and is sent as the text 'null'. Arrays are objects
  // too and need their own test.
  if (typeof patch === 'object' && !Array.isArray(patch)) return JSON.stringify(patch);
  throw misuse(action, `patch ${shown(patch)} is not an object or null`);
};

const nameList: Arg<readonly string[], readonly string[]> = (action, names) => {
  // `every` holds for an empty array, so an empty list is accepted. One entry that is not a string
  // refuses the whole list.
  if (Array.isArray(names) && names.every((name) => typeof name === 'string')) return names;
  throw misuse(action, `names ${shown(names)} is not a list of strings`);
};

function remoteTransport(action: string, answer: Json<RemoteTransportEvent>): RemoteTransportEvent {
  // Typed as partial and nullable because the answer's shape is not taken for granted.
  const event: Partial<RemoteTransportEvent> | null = json(action, answer);
  // Only a literal true counts. A null answer, or `{ play: 1 }`, gives false for both fields.
  return { play: event?.play === true, top: event?.top === true };
}

/**
 * `fire` entries only send, `ask` entries give an answer, and `listen` entries turn what the
 * engine pushes into the listener's value. `bleAvailable` is true for the number 1 alone. Both
 * event drains may answer null, which a caller has to tell from a list.
 */
export const midiActions = {
  midiListDevices: ask(json<MidiDevice[]>, none),
  midiRigPatch: ask(json<MidiRig>, args(rigPatch)),
  midiRetryOpen: fire(none),

  setUiSelection: fire(args(pad, int('step'), bool('recording'), bool('playThrough'), bool('silentStepEntry'))),
  armMidiLearn: fire(args(pad, int('paramId'), bool('outRow'), num('min'), num('max'))),
  cancelMidiLearn: fire(none),
  setLearnListenAll: fire(args(bool('on'))),
  drainMidiUiEvents: ask(asSent<readonly number[] | null>, none),
  midiDrainEvents: ask(asSent<readonly number[] | null>, none),

  sendPadMidiCtrl: fire(args(pad, int('kind'), int('address'), int('value'))),
  sendPadMidiPatch: fire(args(pad)),

  bleAvailable: ask((_, answer) => answer === 1, none),
  bleSetPrefs: fire(args(nameList, bool('auto'))),
  bleDialog: fire(args(bool('open'))),
  bleAllow: fire(none),
  bleView: ask(json<BlePicture>, none),

  setStoreChangeListener: listen(intAnswer),
  setRemoteTransportListener: listen(remoteTransport),
  setMidiDeviceListener: listen(asSent<unknown>),
  setMidiInputListener: listen(asSent<unknown>),
  setBleListener: listen(asSent<unknown>),
} satisfies Actions;
