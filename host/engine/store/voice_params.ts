/** Which parameters a track's voice and a kit's effects have, and the form in which each value is stored. */
import {
  ARP_BOUNDS,
  ENUM_PARAM_TABLES,
  GLOBAL_PARAM_IDS,
  isId,
  MAX_POLYPHONY,
  namesByNumber,
  ownValue,
  PAD_PARAM_DEFAULTS,
  PAD_REF_PARAMS,
  PARAM_IDS,
  type ParamMap,
  type ParamValue,
  PITCHED_FILTER_TYPES,
  padParamValue,
  type TrackId,
} from '../../../vocabulary';
import { heldTo } from './reader';

/** What only the store and the controls know of, sound never. */
const STORE_ONLY = new Set([
  'legato',
  'muted',
  'soloed',
  'padPreviousVoiceType',
  'defaultNote',
  'midiVelocity',
  'filterFreqNote',
  'filter2FreqNote',
  ...[1, 2, 3, 4].flatMap((osc) => [`osc${osc}Sample`, `osc${osc}SampleName`, `osc${osc}Frame`]),
]);

const OWN_CHOICES: Readonly<Record<string, readonly string[]>> = {
  padPreviousVoiceType: ['drum', 'mono', 'poly'],
  defaultNote: ['c4', 'last', 'none'],
};

const WHOLE_BOUNDS: Readonly<Record<string, readonly [min: number, max: number]>> = {
  voiceMode: [1, MAX_POLYPHONY],
  chokeGroup: [0, 8],
  unisonCount: [1, 8],
  arpType: [0, ARP_BOUNDS.typeCount - 1],
  arpOctave: [1, ARP_BOUNDS.octaveMax],
  arpRatchet: [1, ARP_BOUNDS.ratchetMax],
  arpPulses: [0, ARP_BOUNDS.pulsesMax],
  arpLength: [1, ARP_BOUNDS.lengthMax],
};

/** Each name a choice may be given by, and the one under which it is stored. */
const CHOICES = new Map<string, ReadonlyMap<string, string>>(
  Object.entries(ENUM_PARAM_TABLES).map(([param, table]) => {
    const names = namesByNumber<string>(table);
    return [param, new Map(Object.entries<number>(table).map(([name, number]) => [name, names.get(number) ?? name]))];
  }),
);

const SAMPLE_TEXT = /^osc[1-4]Sample(Name)?$/;

export function isVoiceParam(name: string): boolean {
  return Object.hasOwn(PARAM_IDS, name) || STORE_ONLY.has(name);
}

export function isKitFxParam(name: string): boolean {
  return Object.hasOwn(GLOBAL_PARAM_IDS, name) || name === 'masterGain';
}

export function isTrackParam(name: string): boolean {
  return PAD_REF_PARAMS.some((param) => param === name);
}

/** The value as it is stored; undefined when the parameter cannot have it. */
export function storedParam(
  name: string,
  value: unknown,
  isTrack: (track: TrackId) => boolean,
): ParamValue | undefined {
  const choices = CHOICES.get(name);
  if (choices) return typeof value === 'string' ? choices.get(value) : undefined;
  const own = ownValue(OWN_CHOICES, name);
  if (own) return own.find((choice) => choice === value);
  if (isTrackParam(name)) return value === '' || (isId('pad', value) && isTrack(value)) ? value : undefined;
  if (SAMPLE_TEXT.test(name)) return typeof value === 'string' ? value : undefined;
  if (typeof value === 'boolean') return value;
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  if (typeof number !== 'number' || !Number.isFinite(number)) return undefined;
  const bounds = ownValue(WHOLE_BOUNDS, name);
  return bounds ? heldTo(number, bounds[0], bounds[1], true) : number;
}

/** What a switch in a parameter map says, in either of its forms. */
export function isOn(value: unknown): boolean {
  return value === true || (typeof value === 'number' && value !== 0);
}

/** Parameters whose unstored value depends on the track's place in its kit. */
const PLACE_PARAMS = [...new Set(PAD_PARAM_DEFAULTS.byIndex.flatMap((row) => Object.keys(row)))].sort();

/** Writes down what the place gives, so that the sound no longer depends on it. */
export function withPlaceParams(params: ParamMap, place: number): ParamMap {
  const missing = PLACE_PARAMS.filter((name) => !Object.hasOwn(params, name));
  if (!missing.length) return params;
  return {
    ...params,
    ...Object.fromEntries(missing.map((name) => [name, padParamValue(params, place, name) as ParamValue])),
  };
}

/** What a pad of the store plays, whose place parameters are all written down. */
export function played(params: ParamMap, name: string): ParamValue | undefined {
  return padParamValue(params, -1, name);
}

const LOWEST_HZ = 20;
const HIGHEST_HZ = 20000;

/** The nearest note of the tuning within the filters' range. */
export function onNote(hz: number, baseTuning: number): number {
  const noteOf = (frequency: number) => 69 + 12 * Math.log2(frequency / baseTuning);
  const lowest = Math.ceil(noteOf(LOWEST_HZ));
  const highest = Math.floor(noteOf(HIGHEST_HZ));
  const note = heldTo(noteOf(heldTo(hz, LOWEST_HZ, HIGHEST_HZ)), lowest, highest, true);
  return baseTuning * 2 ** ((note - 69) / 12);
}

export function isPitchedFilter(type: unknown): boolean {
  return PITCHED_FILTER_TYPES.some((pitched) => pitched === type);
}
