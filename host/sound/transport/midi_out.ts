// What the engine tells of the outside instruments, as far as the time of a message depends on it.

export interface MidiOutSettings {
  /** Milliseconds by which all that is sent comes later. */
  readonly delay: number;
  /** Whether any device follows the clock, and how much earlier than that the earliest of them is told, in ms. */
  readonly clock: boolean;
  readonly clockEarly: number;
  /** Messages a second for each moved controller, and the seconds for which they go on after the last note. */
  readonly controlRate: number;
  readonly controlTail: number;
}

export const MIDI_OUT_SETTINGS: MidiOutSettings = {
  delay: 0,
  clock: false,
  clockEarly: 0,
  controlRate: 100,
  controlTail: 2,
};
