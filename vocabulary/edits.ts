/**
 * Every edit of the project: its name and the fields that it brings. The view's emitters and the engine's operations are
 * both held to these rows, which stand in the order of the engine's files (`store/edits`). Nothing of this crosses: an
 * edit is a JSON text, and the engine checks each value that it reads.
 */
import type { CtrlId, KitId, LaneId, NoteId, PatternId, RowId, TrackId } from './ids';
import type {
  CcControl,
  CcMapEntry,
  CurvePoint,
  EnvDef,
  Lane,
  LfoDef,
  ModRef,
  ParamValue,
  VoiceOverride,
} from './records';

export type AtKit = { readonly kitId: KitId };
export type AtPattern = { readonly slot: PatternId };
export type AtTrack = { readonly pad: TrackId };
/** A track's part in a pattern. */
export type AtPart = AtPattern & AtTrack;
export type AtCell = AtPart & { readonly step: number };
export type AtLane = AtPart & { readonly lane: LaneId };
export type AtRow = { readonly row: RowId };
export type AtMod = { readonly mod: ModRef };

type Named = { readonly name: string };
type Valued<T = ParamValue> = { readonly value: T };
type Field = { readonly field: string } & Valued<ParamValue | null>;
/** `over`: the points that they were made of. Whatever has changed in these since stays. */
type Points = { readonly points: readonly CurvePoint[]; readonly over?: readonly CurvePoint[] };
/** A record as it is sent: the store gives it its id, and what is missing has its default. */
type New<T> = Partial<Omit<T, 'id'>>;
/** Where a list's item moves: in front of this one, or to the end. */
type Before<Id> = { readonly before: Id | null };

export interface Edits {
  setProjectName: Named;
  setProjectDescription: { description: string };
  setTimeSignature: { num: number; den: number };
  setStepsPerPage: Valued<number>;
  setBaseTuning: Valued<number>;
  setOctave: { octave: number };

  setCurrentSongPattern: { pattern: PatternId };
  addSongPattern: Named & { cloneFrom?: PatternId | null };
  deleteSongPattern: { pattern: PatternId };
  moveSongPattern: { pattern: PatternId } & Before<PatternId>;
  setSlotName: AtPattern & Named;
  setSlotBpm: AtPattern & { bpm: number };
  setSlotPatternBeats: AtPattern & { beats: number };
  setSlotTranspose: AtPattern & { transpose: number };
  setSlotRoot: AtPattern & { root: number };
  setSlotScale: AtPattern & { scale: string };
  setSlotChainMode: AtPattern & { mode: 'repeat' | 'chain' };
  setSlotChainRepeat: AtPattern & { repeat: number };
  setSlotChainNext: AtPattern & { next: PatternId | null };
  setSlotKit: AtPattern & AtKit;
  clearPattern: AtPattern;

  addKit: AtPattern & Named & { pads: readonly [] };
  copyKit: AtPattern & Named & { sourceId: KitId };
  removeKit: AtKit;
  moveKit: { kit: KitId } & Before<KitId>;
  setKitName: AtKit & Named;
  setKitFxParam: AtKit & Named & Valued;
  setKitInsertType: AtKit & Named & Valued;
  setKitInChannel: AtKit & { channel: number };
  setKitInDeviceId: AtKit & { id: string };
  setKitCcMapEntry: AtKit & { key: string; entry: CcMapEntry };
  removeKitCcMapEntry: AtKit & { key: string };

  addTrack: AtKit & Named & { kind: string; voiceType: string; defaultNote: string };
  removeTrack: AtTrack;
  movePad: AtTrack & Before<TrackId>;
  setKitPadName: AtTrack & Named;
  setVoiceName: AtTrack & Named;
  setPadType: AtTrack & { padType: string };
  setKitParam: AtTrack & Named & Valued;
  setFilterType: AtTrack & Named & Valued;
  setPadInsertType: AtTrack & Named & Valued;
  togglePadMuted: AtTrack;
  togglePadSoloed: AtTrack;

  setTrackSteps: AtPart & { steps: number };
  setTrackBeats: AtPart & { beats: number };
  setTrackSwing: AtPart & { swing: number };
  clearTrack: AtPart;
  clearTrackSteps: AtPart & { start: number; count: number };
  shiftTrackSteps: AtPart & { amount: number };
  transposeTrackSteps: AtPart & { semis: number };

  createStep: AtCell & { span: number; velocity: number };
  clearStep: AtCell;
  clearStepIfEmpty: AtCell;
  moveStep: AtPart & { from: number; to: number };
  resizeStep: AtCell & { to: number; span: number };
  toggleStepNote: AtCell & { noteNum: number; velocity: number };
  addSeededNote: AtCell & { velocity: number };
  removeStepNote: AtCell & { note: NoteId };
  setStepNoteField: AtCell & { note: NoteId } & Field;
  setStepNoteCondition: AtCell & { note: NoteId; condition: string };
  setStepChance: AtCell & { chance: number };
  setStepCondition: AtCell & { condition: string };
  setStepPortamento: AtCell & { portamento: boolean };
  setStepLegato: AtCell & { legato: boolean };

  setStepOverrideParam: AtCell & Named & Valued;
  clearStepOverrideParam: AtCell & Named;
  setStepOverrideEnabled: AtCell & { enabled: boolean };
  setStepOverrideChannelLevel: AtCell & { channelLevel: boolean };
  setStepVoiceOverride: AtCell & { voiceOverride: VoiceOverride };
  setStepOverrideSuppress: AtCell & { isEnv: boolean; target: string; on: boolean };

  addEnv: AtTrack & { def: New<EnvDef> };
  addLfo: AtTrack & { def: New<LfoDef> };
  removeEnv: AtTrack & AtMod;
  removeLfo: AtTrack & AtMod;
  setModField: AtTrack & AtMod & Field;
  setEnvPoints: AtTrack & AtMod & Points;
  setEnvShape: AtTrack & AtMod & { shape: string };
  pasteMod: AtTrack & { target: string | null };
  addStepMod: AtCell & { def: ({ kind: 'env' } & New<EnvDef>) | ({ kind: 'lfo' } & New<LfoDef>) };
  removeStepMod: AtCell & AtMod;
  setStepModField: AtCell & AtMod & Field;
  setStepEnvPoints: AtCell & AtMod & Points;
  setStepEnvShape: AtCell & AtMod & { shape: string };
  pasteStepMod: AtCell & { target: string | null };
  copyMod: AtTrack & AtMod;
  copyStepMod: AtCell & AtMod;

  addLane: AtPart & { lane: New<Lane> };
  removeLane: AtLane;
  setLaneField: AtLane & Field;
  setLanePoints: AtLane & Points;
  pasteLane: AtPart & { target: string | null };
  copyLane: AtLane;

  insertSongEntry: Before<RowId> & { cloneFrom?: RowId | null };
  removeSongEntry: AtRow;
  moveSongEntry: AtRow & Before<RowId>;
  setSongEntryPattern: AtRow & { pattern: PatternId };
  setSongEntryField: AtRow & Field;
  setSongEntryTrack: AtRow & AtTrack & { on: boolean };
  setSongEntryAllTracks: AtRow & { on: boolean };

  setPadMidiOutput: AtTrack & { id: string };
  setPadMidiInput: AtTrack & { id: string };
  setPadMidiChannel: AtTrack & { channel: number };
  setPadNoteChannel: AtTrack & { channel: number };
  setPadMidiBankMsb: AtTrack & Valued<number>;
  setPadMidiBankLsb: AtTrack & Valued<number>;
  setPadMidiProgram: AtTrack & Valued<number>;
  setPadMidiDelay: AtTrack & { delay: number };
  setPadMidiEcho: AtTrack & Valued<boolean>;
  setPadNoteRange: AtTrack & { start: number; end: number };
  setPadMidiRecord: AtTrack & { record: boolean };
  addPadCcControl: AtTrack & { control: New<CcControl> };
  setPadCcControl: AtTrack & { ctrl: CtrlId; control: New<CcControl> };
  removePadCcControl: AtTrack & { ctrl: CtrlId };
  upsertPadCcControl: AtTrack & { kind: string; ccNum: number; value: number; create?: boolean };
  setPadCcMapEntry: AtTrack & { key: string; entry: CcMapEntry };
  removePadCcMapEntry: AtTrack & { key: string };

  reflectKitParam: AtTrack & Named & Valued;
  reflectKitFxParam: AtKit & Named & Valued;

  copyVoice: AtTrack;
  pasteVoice: AtTrack;
  copyTrack: AtPart;
  pasteTrack: AtPart;
  pasteTrackNew: AtPattern;
  copyStepRun: AtPart & { start: number; count?: number | null };
  pasteStepRun: AtPart & { start: number };
  copyTrackSteps: AtPart & { start: number; count?: number | null };
  pasteTrackStepsAll: AtPart;
  pasteTrackStepsPage: AtPart & { start: number; limit: number };
  copyPattern: AtPattern;
  pastePattern: AtPattern & { full: boolean };
}

export type EditName = keyof Edits;
/** The edits that name such a place. */
export type EditAt<Place> = { [Op in EditName]: Edits[Op] extends Place ? Op : never }[EditName];
/** What an edit brings beside the place that its sender fills in. */
export type EditRest<Op extends EditName, Place> = Omit<Edits[Op], keyof Place>;

/**
 * Who makes an edit that is no gesture on the screen. `aside`: the view, which follows or tidies up; it has no undo entry
 * and costs no redo. `turned`: a controller; all that they turn up to the next edit by hand is one entry. A control under a
 * finger sends the number of its `gesture` instead, which is one entry whatever other fingers do meanwhile.
 */
export type EditMaker = 'aside' | 'turned';
