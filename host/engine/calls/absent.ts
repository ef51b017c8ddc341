/** What only other hosts have. The view asks whether it is there, and then leaves it alone. */
import type { Actions } from '../door';

const NO_BLUETOOTH = JSON.stringify({
  status: 'unsupported',
  auto: false,
  scanning: false,
  remembered: [],
  nearby: [],
});
const nothing = () => {};

export const absentActions: Actions = {
  bleAvailable: () => 0,
  bleView: () => NO_BLUETOOTH,
  bleSetPrefs: nothing,
  bleDialog: nothing,
  bleAllow: nothing,
  // The sample clock stays on the audio thread, and messages reach the view as what they did.
  currentSample: () => 0,
  midiDrainEvents: () => [],
};
