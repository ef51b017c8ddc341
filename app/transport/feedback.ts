// A take can hear itself: played notes go out to an instrument that sends them back.

import { MIDI_PER_TRACK } from '../ui/tables/midi_names';

interface Ports {
  readonly inputId: string;
  readonly outputId: string;
}

/** The first device that is recorded from and also played to; null when there is none. */
export function feedbackDevice(project: Ports, tracks: readonly Ports[]): string | null {
  const heard = project.inputId === MIDI_PER_TRACK ? tracks.map(({ inputId }) => inputId) : [project.inputId];
  const played = new Set([project, ...tracks].map(({ outputId }) => outputId));
  return heard.find((device) => device !== '' && device !== MIDI_PER_TRACK && played.has(device)) ?? null;
}
