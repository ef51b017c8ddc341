/** What only other hosts have. The view asks whether it is there, and then leaves it alone. */
import type { BlePicture } from '../../../vocabulary';
import { answering, asJson } from '../door';

const NO_BLUETOOTH = asJson<BlePicture>({
  status: 'unsupported',
  auto: false,
  scanning: false,
  remembered: [],
  nearby: [],
});
const nothing = () => {};

export const absentActions = answering({
  bleAvailable: () => 0,
  bleView: () => NO_BLUETOOTH,
  bleSetPrefs: nothing,
  bleDialog: nothing,
  bleAllow: nothing,
  // The sample clock stays on the audio thread, and messages reach the view as what they did.
  currentSample: () => 0,
  midiDrainEvents: () => [],
});
