/**
 * The records in their stored form: fields in the order in which files and views carry them, and left out at their
 * defaults. Edits that bring a record whole and documents are read here by the same rules.
 */
import {
  BEATS,
  type CcControl,
  type CcMapEntry,
  CTRL_CURVE_IDS,
  CTRL_KINDS,
  type CtrlId,
  type CtrlKind,
  type CurvePoint,
  ctrlKind,
  ctrlRange,
  divisionSteps,
  type Edits,
  ENV_DEF_DEFAULTS,
  type EnvDef,
  envPointsAsStored,
  type Lane,
  LFO_DEF_DEFAULTS,
  LFO_TYPE_IDS,
  LFO_WAVE_IDS,
  type LfoDef,
  type LfoType,
  type LfoWave,
  type ModRef,
  type Note,
  PAD_MIDI_ABSENT,
  type Pad,
  type PadMidi,
  pointsLaidOver,
  type SongRow,
  STEP_DEFAULTS,
  type Step,
  SYNC_DIVISIONS,
  type VoiceOverride,
} from '../../../vocabulary';
import { heldTo, isRecord, type Judge, Reader, strict } from './reader';
import { present, same } from './tree';

/** The most cells of a track. */
export const MAX_CELLS = 4096;
export const { min: MIN_BEATS, max: MAX_BEATS } = BEATS;
export const MIN_NOTE_LENGTH = 0.01;
export const EARLIEST_POSITION = -0.25;
export const BPM = { min: 20, max: 999 } as const;

/** A record without its undefined fields. */
function sparse<T extends object>(record: T): T {
  const stored: Partial<T> = {};
  for (const name in record) if (record[name] !== undefined) stored[name] = record[name];
  return stored as T;
}

/** The value, or undefined at its default. */
function unless<T>(value: T | undefined, absent: T): T | undefined {
  return same(value, absent) ? undefined : value;
}

export function noteRecord(note: Note): Note {
  return sparse({
    id: note.id,
    velocity: note.velocity,
    position: note.position,
    length: note.length,
    noteNum: note.noteNum,
    retrigger: unless(note.retrigger, 1),
    chance: unless(note.chance, STEP_DEFAULTS.chance),
    condition: unless(note.condition, STEP_DEFAULTS.condition),
  });
}

export function overrideRecord({
  enabled,
  channelLevel,
  voice,
  suppressEnvTargets,
  suppressLfoTargets,
}: VoiceOverride): VoiceOverride {
  return sparse({
    enabled,
    channelLevel: unless(channelLevel, false),
    voice: sparse({
      params: voice.params,
      envs: unless(voice.envs, []),
      lfos: unless(voice.lfos, []),
      modOrder: unless(voice.modOrder, []),
    }),
    suppressEnvTargets: unless(suppressEnvTargets, []),
    suppressLfoTargets: unless(suppressLfoTargets, []),
  });
}

/** A cell that says nothing is null. */
export function stepRecord(step: Step): Step | null {
  const stored: Step = sparse({
    active: step.active,
    notes: step.notes,
    chance: unless(step.chance, STEP_DEFAULTS.chance),
    condition: unless(step.condition, STEP_DEFAULTS.condition),
    span: unless(step.span, STEP_DEFAULTS.span),
    voiceOverride: step.voiceOverride,
    portamento: unless(step.portamento, false),
    legato: unless(step.legato, false),
  });
  return stored.active || stored.notes.length || Object.keys(stored).length > 2 ? stored : null;
}

export const emptyStep: Step = { active: false, notes: [] };

/** An entry is what the grid draws; any other cell is free for a new one, whatever else it holds. */
export function isEntry(step: Step | null | undefined): boolean {
  return Boolean(step && (step.active || step.notes.length));
}

const MIDI_ABSENT = midiRecord(PAD_MIDI_ABSENT);

export function midiRecord(midi: PadMidi): PadMidi {
  return {
    outputId: midi.outputId,
    inputId: midi.inputId,
    channel: midi.channel,
    delay: midi.delay,
    echo: midi.echo,
    bankMsb: midi.bankMsb,
    bankLsb: midi.bankLsb,
    program: midi.program,
    noteChannel: midi.noteChannel,
    noteStart: midi.noteStart,
    noteEnd: midi.noteEnd,
    record: midi.record,
  };
}

export function padRecord(pad: Pad): Pad {
  return sparse({
    id: pad.id,
    params: pad.params,
    name: unless(pad.name, ''),
    voiceName: unless(pad.voiceName, ''),
    midi: pad.midi && unless(midiRecord(pad.midi), MIDI_ABSENT),
    ccMap: unless(pad.ccMap, {}),
    ccControls: unless(pad.ccControls, []),
    envs: unless(pad.envs, []),
    lfos: unless(pad.lfos, []),
    modOrder: unless(pad.modOrder, []),
    nextModId: pad.nextModId,
  });
}

export function rowRecord(row: SongRow): SongRow {
  return sparse({
    id: row.id,
    pattern: row.pattern,
    repeats: row.repeats,
    beats: row.beats,
    offset: unless(row.offset, 0),
    bpm: row.bpm,
    transpose: unless(row.transpose, 0),
    disabled: unless(row.disabled, []),
  });
}

/** An address beyond its space, from an old file, stays as it is. */
export function controlRecord(control: CcControl): CcControl {
  const kind = ctrlKind(control.kind);
  const range = ctrlRange(control);
  const ranged = range.lo !== 0 || range.hi !== kind.wireMax;
  return sparse({
    id: control.id,
    ccNum: kind.name === 'pb' ? 0 : control.ccNum,
    value: heldTo(control.value, range.lo, range.hi, true),
    name: unless(control.name, ''),
    kind: unless<string>(kind.name, 'cc'),
    inputCc: control.inputCc,
    inputKind: control.inputKind === kind.name ? undefined : control.inputKind,
    min: ranged ? range.lo : undefined,
    max: ranged ? range.hi : undefined,
    curve: unless(control.curve, 'lin'),
  });
}

/** What a knob of a MIDI track is known by: "cc:74", "pb". */
export function controlIdentity({ kind = 'cc', ccNum }: { readonly kind?: string; readonly ccNum: number }): string {
  return kind === 'pb' ? kind : `${kind}:${ccNum}`;
}

const KIND_NAMES = CTRL_KINDS.map(({ name }) => name);
export const CONTROL_FIELDS = [
  'ccNum',
  'value',
  'name',
  'kind',
  'inputCc',
  'inputKind',
  'min',
  'max',
  'curve',
] as const;

export function readControl(read: Reader, id: CtrlId): CcControl {
  const kind = read.choice('kind', KIND_NAMES, 'cc');
  const { maxAddress, wireMax } = ctrlKind(kind);
  const optional = (name: string, max: number) => (read.has(name) ? read.whole(name, 0, max) : undefined);
  return controlRecord({
    id,
    ccNum: read.whole('ccNum', 0, read.judge.lenient ? Infinity : maxAddress, kind === 'pb' ? 0 : undefined),
    value: read.whole('value', 0, wireMax),
    name: read.text('name', ''),
    kind,
    inputCc: optional('inputCc', 16383),
    inputKind: read.has('inputKind') ? read.choice('inputKind', KIND_NAMES) : undefined,
    min: optional('min', wireMax),
    max: optional('max', wireMax),
    curve: read.choice('curve', CTRL_CURVE_IDS, 'lin'),
  });
}

const MAPPING_FIELDS = ['cc', 'min', 'max', 'kind', 'bend', 'inMin', 'inMax', 'inCurve'] as const;

/** Null for a mapping that names no control. */
export function readMapping(value: unknown, judge: Judge): CcMapEntry | null {
  if (!isRecord(value)) {
    judge.wrong('ccMap');
    return null;
  }
  const read = new Reader(value, judge).only(...MAPPING_FIELDS);
  const kind: CtrlKind = read.choice('kind', KIND_NAMES, 'cc');
  const windowed = read.has('inMin') && read.has('inMax');
  if (windowed !== (read.has('inMin') || read.has('inMax'))) judge.wrong('inMin');
  const bend = kind === 'pb' && read.has('bend') ? read.number('bend', 0, Infinity) : 0;
  return sparse({
    cc: read.whole('cc', 0, judge.lenient ? Infinity : ctrlKind(kind).maxAddress, kind === 'pb' ? 0 : undefined),
    min: read.number('min', -Infinity, Infinity, 0),
    max: read.number('max', -Infinity, Infinity, 1),
    kind: unless<string>(kind, 'cc'),
    bend: bend > 0 ? bend : undefined,
    inMin: windowed ? read.number('inMin', 0, 1) : undefined,
    inMax: windowed ? read.number('inMax', 0, 1) : undefined,
    inCurve: unless<string>(read.choice('inCurve', CTRL_CURVE_IDS, 'lin'), 'lin'),
  });
}

/** A point list without the points that are none; in an edit such a point refuses the whole list. */
export function readPoints(list: readonly unknown[], judge: Judge): CurvePoint[] {
  return list.flatMap((point) => {
    if (
      isRecord(point) &&
      typeof point.t === 'number' &&
      typeof point.v === 'number' &&
      Number.isFinite(point.t + point.v)
    )
      return [{ t: point.t, v: point.v, b: typeof point.b === 'number' ? point.b : 0 }];
    judge.wrong('points');
    return [];
  });
}

/** The points that an edit brings, laid over those that stand. */
export function readPointsOver(
  edit: Reader<Edits['setLanePoints'] | Edits['setEnvPoints']>,
  stand: readonly CurvePoint[] = [],
): CurvePoint[] {
  const made = readPoints(edit.list('points'), strict);
  return edit.has('over') ? present(pointsLaidOver(made, readPoints(edit.list('over'), strict), stand)) : made;
}

const SYNC_LABELS = SYNC_DIVISIONS.map(({ label }) => label);
const LFO_TYPES = Object.keys(LFO_TYPE_IDS) as LfoType[];
const LFO_WAVES = Object.keys(LFO_WAVE_IDS) as LfoWave[];
const SUSTAIN_MODES = ['single', 'loop', 'pingpong'] as const;

/** Free, an LFO's speed is its period in seconds; synced, it is its division in sixteenths. */
export function withSpeed(lfo: LfoDef): LfoDef {
  const synced = lfo.syncToClock && lfo.wave !== 'drift';
  const speed = synced ? divisionSteps(lfo.syncDiv) : heldTo(lfo.speed, 0.05, 30);
  return { ...lfo, syncToClock: synced, speed };
}

/** As it was sent: its speed still wants `withSpeed`. */
export function readLfo(read: Reader, id: number, onStep: boolean): LfoDef {
  const absent = LFO_DEF_DEFAULTS;
  return {
    id,
    target: read.text('target', ''),
    syncToClock: read.flag('syncToClock', absent.syncToClock),
    speed: read.positive('speed', 0, 4096, absent.speed),
    syncDiv: read.choice<string>('syncDiv', SYNC_LABELS, absent.syncDiv),
    type: read.choice('type', LFO_TYPES, onStep ? 'retrigger' : 'continuous'),
    wave: read.choice('wave', LFO_WAVES, 'sine'),
    offset: read.number('offset', 0, 1, absent.offset),
    depth: read.number('depth', -1, 1, absent.depth),
  };
}

/** The ranges of an envelope's numbers; those without a default are absent on a new one. */
const ENV_NUMBERS = {
  depth: [-1, 1],
  attack: [0.001, 16],
  decay: [0.001, 16],
  sustain: [0, 1],
  release: [0.001, 16],
  curve: [0, 1],
  velocity: [0, 1],
} as const;
const ENV_OPTIONAL_NUMBERS = {
  sustainStart: [0, 1],
  sustainLength: [0, 1],
  timeSecs: [0.002, 32],
  timeSteps: [0.25, 64],
} as const;

export function readEnv(read: Reader, id: number): EnvDef {
  const number = (name: keyof typeof ENV_NUMBERS) => {
    const [min, max] = ENV_NUMBERS[name];
    return read.number(name, min, max, ENV_DEF_DEFAULTS[name]);
  };
  const optional = (name: keyof typeof ENV_OPTIONAL_NUMBERS) => {
    const [min, max] = ENV_OPTIONAL_NUMBERS[name];
    return read.has(name) ? read.number(name, min, max) : undefined;
  };
  const points = read.has('points') ? envPointsAsStored(readPoints(read.list('points'), read.judge)) : [];
  return sparse({
    id,
    target: read.text('target', ''),
    depth: number('depth'),
    attack: number('attack'),
    decay: number('decay'),
    sustain: number('sustain'),
    release: number('release'),
    curve: number('curve'),
    velocity: number('velocity'),
    retrigger: read.has('retrigger') ? read.flag('retrigger') : undefined,
    points: points.length ? points : undefined,
    sustainMode: read.has('sustainMode') ? read.choice('sustainMode', SUSTAIN_MODES) : undefined,
    sustainStart: optional('sustainStart'),
    sustainLength: optional('sustainLength'),
    timeSecs: optional('timeSecs'),
    timeSteps: optional('timeSteps'),
    timeSync: read.has('timeSync') ? read.flag('timeSync') : undefined,
  });
}

export const LFO_FIELDS: readonly string[] = Object.keys(LFO_DEF_DEFAULTS);
export const ENV_FIELDS: readonly string[] = [
  ...Object.keys(ENV_DEF_DEFAULTS),
  'retrigger',
  'points',
  'sustainMode',
  ...Object.keys(ENV_OPTIONAL_NUMBERS),
  'timeSync',
];
/** Fields that null clears. */
export const CLEARABLE_ENV_FIELDS: readonly string[] = ENV_FIELDS.filter(
  (name) => !Object.hasOwn(ENV_DEF_DEFAULTS, name),
);

export const LANE_FIELDS = ['target', 'stepCount', 'lengthBeats', 'snapToSteps', 'points'] as const;

/** "3 of 4", "not 1 of 2" and "always". */
export function isCondition(value: unknown): value is string {
  if (value === 'always') return true;
  const parts = typeof value === 'string' ? /^(?:not )?([1-8]) of ([2-8])$/.exec(value) : null;
  return parts !== null && Number(parts[1]) <= Number(parts[2]);
}

/** A lane as it stands; only its points need bringing into form, and that has been done. */
export function laneRecord(lane: Lane): Lane {
  const { id, target, stepCount, lengthBeats, snapToSteps, points } = lane;
  return { id, target, stepCount, lengthBeats, snapToSteps, points };
}

export function withoutMod(order: readonly ModRef[] | undefined, [kind, id]: ModRef): readonly ModRef[] {
  return (order ?? []).filter((entry) => entry[0] !== kind || entry[1] !== id);
}
