// Layouts of the flat number frames that cross the bridge many times a second, each encoder beside its decoder.
// A layout names its fields in wire order, with the kind of item for a field that carries an id's number, '' otherwise.

import { type IdOf, type ItemId, idFromWire, idToWire, type WireIdKind } from './ids';

type Layout = Readonly<Record<string, WireIdKind | ''>>;
type Decoded<L extends Layout> = {
  readonly [F in keyof L]: L[F] extends WireIdKind ? IdOf<L[F]> | null : number;
};

function encode<L extends Layout>(layout: L, record: Decoded<L>): number[] {
  return Object.entries(layout).map(([field, kind]) => {
    const value = record[field];
    return kind === '' ? (value as number) : idToWire(value as ItemId | null);
  });
}

function decode<L extends Layout>(layout: L, frame: ArrayLike<number>, at: number): Decoded<L> {
  const fields = Object.entries(layout).map(([field, kind], i) => {
    const value = frame[at + i];
    return [field, kind === '' ? value : idFromWire(kind, value)];
  });
  return Object.fromEntries(fields) as Decoded<L>;
}

const STATS_LAYOUT = {
  framesPerBurst: '',
  bufferSize: '',
  actualPerf: '',
  actualSharing: '',
  actualChannels: '',
  xrunCount: '',
  actualDeviceId: '',
  streamRestartCount: '',
  cpuPct: '',
  bufferCapacity: '',
  dacLeadMs: '',
  streamUnstable: '',
  midiInLast: '',
  midiInDevice: '',
  midiInCount: '',
  worstBlockUs: '',
  worstBlockEverUs: '',
  bgHeadroom: '',
  insertDryStarts: '',
  postDryStarts: '',
  lastDryPad: 'pad',
  outputHeld: '',
  outputTailUnreported: '',
  memTotalMb: '',
  memAvailMb: '',
  memOursMb: '',
  lastDryPool: '',
  lastDryType: '',
  lastDryCap: '',
  lastDryTrimmed: '',
} as const satisfies Layout;

/** The statistics frame: whole numbers only. */
export type StatsFrame = Decoded<typeof STATS_LAYOUT>;
export const STATS_FIELDS = Object.keys(STATS_LAYOUT) as readonly (keyof StatsFrame)[];
export const STATS_KINDS: readonly (WireIdKind | '')[] = Object.values(STATS_LAYOUT);

const TRAIL_LAYOUT = {
  pattern: 'pat',
  deck: '',
  songRow: 'row',
  playing: '',
  pending: 'row',
  repeat: '',
  posCenti: '',
  posMs: '',
  locate: '',
  pointer: 'row',
  pendingPattern: 'pat',
  gen: '',
  fence: '',
} as const satisfies Layout;

/** The transport as a playhead frame tells it. Positions are hundredths of a quarter note, negative for none. */
export type PlayheadTrail = Decoded<typeof TRAIL_LAYOUT>;
export const PLAYHEAD_TRAIL_FIELDS = Object.keys(TRAIL_LAYOUT) as readonly (keyof PlayheadTrail)[];
export const PLAYHEAD_TRAIL_KINDS: readonly (WireIdKind | '')[] = Object.values(TRAIL_LAYOUT);
export const PLAYHEAD_TRAIL = PLAYHEAD_TRAIL_FIELDS.length;
/** What `playing` says, beside 1 and 0, while a start or a stop is on its way: what it was tells nothing any more. */
export const UNSETTLED = -1;

/** A playhead frame: a pair (track number, its cell or -1) for each track in `band`, then the trail. */
export function playheadFrame(band: Iterable<readonly [track: ItemId, cell: number]>, trail: PlayheadTrail): number[] {
  const frame: number[] = [];
  for (const [track, cell] of band) frame.push(idToWire(track), cell);
  return frame.concat(encode(TRAIL_LAYOUT, trail));
}

/** The frame must hold at least `PLAYHEAD_TRAIL` numbers. */
export function playheadTrail(frame: ArrayLike<number>): PlayheadTrail {
  return decode(TRAIL_LAYOUT, frame, frame.length - PLAYHEAD_TRAIL);
}

/** What incoming MIDI did that the page has to show or store. A record's place here is its tag on the wire. */
export const MIDI_UI_FRAMES = [
  { name: 'stepEntry', fields: { pad: 'pad', step: '', note: '', velocity: '' } },
  { name: 'learnResult', fields: { pad: 'pad', paramId: '', kind: '', address: '', min: '', max: '' } },
  { name: 'padCcKnob', fields: { pad: 'pad', kind: '', address: '', value14: '' } },
  { name: 'paramReflect', fields: { pad: 'pad', paramId: '', value: '' } },
  { name: 'transportState', fields: { playing: '' } },
  { name: 'extClock', fields: { bpm: '', locked: '' } },
  { name: 'patternSelect', fields: { pattern: 'pat', queued: '' } },
  { name: 'modParam', fields: { pad: 'pad', isEnv: '', modId: '', field: '', value: '' } },
  { name: 'extBeat', fields: {} },
  { name: 'kitFxReflect', fields: { kitId: 'kit', paramId: '', value: '' } },
] as const satisfies readonly { name: string; fields: Layout }[];

type MidiUiRow = (typeof MIDI_UI_FRAMES)[number];
export type MidiUiName = MidiUiRow['name'];
export type MidiUiFields<N extends MidiUiName> = Decoded<Extract<MidiUiRow, { name: N }>['fields']>;
export type MidiUiRecord = { [N in MidiUiName]: { readonly name: N; readonly fields: MidiUiFields<N> } }[MidiUiName];

/** Numbers of a record: the tag and room for the widest one's fields. */
export const MIDI_UI_STRIDE = 1 + Math.max(...MIDI_UI_FRAMES.map(({ fields }) => Object.keys(fields).length));

/** The numbers of one record, filled up to the stride. */
export function midiUiNumbers<N extends MidiUiName>(name: N, fields: MidiUiFields<N>): number[] {
  const tag = MIDI_UI_FRAMES.findIndex((row) => row.name === name);
  const numbers = [tag, ...encode(MIDI_UI_FRAMES[tag].fields as Layout, fields as Decoded<Layout>)];
  return numbers.concat(Array(MIDI_UI_STRIDE - numbers.length).fill(0));
}

/** The record that starts at `at`; null for a tag that this build does not know. */
export function midiUiRecord(frame: ArrayLike<number>, at: number): MidiUiRecord | null {
  const row = MIDI_UI_FRAMES[Math.round(frame[at])] as MidiUiRow | undefined;
  if (!row) return null;
  return { name: row.name, fields: decode(row.fields as Layout, frame, at + 1) } as MidiUiRecord;
}
