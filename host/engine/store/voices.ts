/** A track's voice: what a voice clipboard, a voice file and a Randomize roll replace, and what they leave alone. */
import { PAD_MIDI_ABSENT, type Pad, type ParamMap, type ParamValue } from '../../../vocabulary';
import { padRecord } from './records';
import { linkOf } from './targets';

/** How the track is played, whatever sound it has. */
const KEPT_PARAMS = ['muted', 'soloed', 'defaultNote', 'midiVelocity'];

function withKept(params: ParamMap, from: ParamMap, kept: readonly string[]): ParamMap {
  const next: Record<string, ParamValue> = {};
  for (const name in params) {
    if (!kept.includes(name)) next[name] = params[name];
    // In its old place, so that a sound laid over itself changes nothing.
    else if (Object.hasOwn(from, name)) next[name] = from[name];
  }
  for (const name of kept) if (Object.hasOwn(from, name)) next[name] = from[name];
  return next;
}

/** The pad with another voice. Controllers mapped to parameters stay, those of the old modulators go. */
export function withVoice(pad: Pad, voice: Pad): Pad {
  const ccMap = Object.fromEntries(Object.entries(pad.ccMap ?? {}).filter(([key]) => !linkOf(key)));
  return padRecord({
    ...pad,
    params: withKept(voice.params, pad.params, KEPT_PARAMS),
    voiceName: voice.voiceName,
    ccMap,
    envs: voice.envs,
    lfos: voice.lfos,
    modOrder: voice.modOrder,
    nextModId: voice.nextModId ?? pad.nextModId,
  });
}

/** Another track's pad in the place of this one, which keeps its id and what the player has switched on it. */
export function withTrackPad(pad: Pad, copy: Pad): Pad {
  const record = pad.midi?.record ?? false;
  return padRecord({
    ...copy,
    id: pad.id,
    params: withKept(copy.params, pad.params, ['muted', 'soloed']),
    midi: { ...PAD_MIDI_ABSENT, ...copy.midi, record },
  });
}
