// What the sequencer has to know of a track: its machine, its pitch lens, its mute and its arpeggiator. Everything else
// about its sound belongs to the sound core.

import {
  idToWire,
  MOD_TARGETS,
  PAD_TYPE_IDS,
  type Pad,
  type PadType,
  type ParamMap,
  type ParamValue,
  type PatternHead,
  padParamValue,
  SCALE_MASKS,
  type ScaleKey,
  snapToScale,
  type TrackId,
  type VoiceOverride,
} from '../../../vocabulary/index';

export interface ArpSettings {
  readonly enabled: boolean;
  readonly hold: boolean;
  readonly sync: boolean;
  /** By the name behind "arp": what lanes and modulators may move. */
  readonly values: ArpValues;
  /** Values that a step's override brings: nothing of the track moves them. */
  readonly own: ReadonlySet<ArpValueName> | null;
}

const ARP_VALUE_NAMES = [
  'Type',
  'Rate',
  'RateHz',
  'Octave',
  'Ratchet',
  'Gate',
  'Velocity',
  'Decay',
  'Rotation',
  'Pulses',
  'Length',
  'Shift',
] as const;
export type ArpValueName = (typeof ARP_VALUE_NAMES)[number];
export type ArpValues = { readonly [name in ArpValueName]: number };

/** A gate may be stored and moved down to 0; shorter than this no hit would be heard. */
const LEAST_GATE = 0.02;

const ARP_RANGES = Object.fromEntries(
  ARP_VALUE_NAMES.map((name) => {
    const { min, max } = MOD_TARGETS.find(({ key }) => key === `arp${name}`)!;
    return [name, { min: name === 'Gate' ? LEAST_GATE : min, max }];
  }),
) as { readonly [name in ArpValueName]: { readonly min: number; readonly max: number } };

export function heldArpValue(name: ArpValueName, value: number): number {
  const { min, max } = ARP_RANGES[name];
  return Math.min(max, Math.max(min, value));
}

export interface TrackPlay {
  readonly id: TrackId;
  /** The track as events and frames name it. */
  readonly number: number;
  readonly machine: PadType;
  readonly muted: boolean;
  readonly soloed: boolean;
  /** Whether transpose and scale lock move its notes. */
  readonly lensed: boolean;
  readonly arp: ArpSettings;
}

/** Numbers may come as digits in a text; what is no finite number reads as absent. */
function numeric(value: ParamValue | undefined): number | null {
  const number = typeof value === 'string' && value.trim() === '' ? Number.NaN : Number(value ?? Number.NaN);
  return Number.isFinite(number) ? number : null;
}

function arpSettings(params: ParamMap): ArpSettings {
  const value = (key: string) => padParamValue(params, 0, key);
  const values = {} as Record<ArpValueName, number>;
  for (const name of ARP_VALUE_NAMES) {
    const number = numeric(value(`arp${name}`)) ?? numeric(padParamValue(null, 0, `arp${name}`)) ?? 0;
    values[name] = heldArpValue(name, number);
  }
  return {
    enabled: Boolean(value('arpEnabled')),
    hold: Boolean(value('arpHold')),
    sync: (numeric(value('arpSync')) ?? 1) >= 0.5,
    values,
    own: null,
  };
}

function machineOf(value: ParamValue | undefined): PadType | null {
  return typeof value === 'string' && Object.hasOwn(PAD_TYPE_IDS, value) ? (value as PadType) : null;
}

const known = new WeakMap<Pad, TrackPlay>();

export function trackPlay(pad: Pad): TrackPlay {
  const before = known.get(pad);
  if (before) return before;
  const { params } = pad;
  const play: TrackPlay = {
    id: pad.id,
    number: idToWire(pad.id),
    machine: machineOf(padParamValue(params, 0, 'padType')) ?? 'drum',
    muted: Boolean(params.muted),
    soloed: Boolean(params.soloed),
    lensed: padParamValue(params, 0, 'pitchMode') === 'noteTranspose',
    arp: arpSettings(params),
  };
  known.set(pad, play);
  return play;
}

/** Tells which tracks of a kit its mutes and solos leave to be heard. */
export function hearing(pads: readonly Pad[]): (pad: Pad) => boolean {
  const solo = pads.some((pad) => trackPlay(pad).soloed);
  return (pad) => !trackPlay(pad).muted && (!solo || trackPlay(pad).soloed);
}

const steps = new WeakMap<VoiceOverride, { readonly pad: Pad; readonly play: TrackPlay }>();

/** The track as the notes of a step meet it: its override's machine and arpeggiator keys over the track's. */
export function stepPlay(pad: Pad, override: VoiceOverride | null): TrackPlay {
  const track = trackPlay(pad);
  if (!override) return track;
  const before = steps.get(override);
  if (before?.pad === pad) return before.play;
  const { params } = override.voice;
  const named = ARP_VALUE_NAMES.filter((name) => Object.hasOwn(params, `arp${name}`));
  const arp = { ...arpSettings({ ...pad.params, ...params }), own: new Set(named) };
  const own = machineOf(params.padType);
  const machine = track.machine === 'midi' || !own || own === 'midi' ? track.machine : own;
  const play = { ...track, machine, arp };
  steps.set(override, { pad, play });
  return play;
}

/** Which note sounds for each stored one. Stored notes never change, whatever the pattern is transposed to. */
export type Lens = Uint8Array;

const PLAIN_LENS: Lens = Uint8Array.from({ length: 128 }, (_, note) => note);

function pitchLens({ transpose, scale, root }: PatternHead, more: number): Lens {
  const mask = Object.hasOwn(SCALE_MASKS, scale) ? SCALE_MASKS[scale as ScaleKey] : null;
  return PLAIN_LENS.map((note) => snapToScale(Math.min(127, Math.max(0, note + transpose + more)), root, mask));
}

const lenses = new WeakMap<PatternHead, { readonly more: number; readonly lens: Lens }>();

/** What a pattern makes of the notes of a track; `more` is what a song's row adds to its transpose. */
export function lensOf(pad: Pad, pattern: PatternHead, more: number): Lens {
  if (!trackPlay(pad).lensed) return PLAIN_LENS;
  const before = lenses.get(pattern);
  if (before?.more === more) return before.lens;
  const lens = pitchLens(pattern, more);
  lenses.set(pattern, { more, lens });
  return lens;
}
