/** Plays the demo's sounds and patterns into an empty project store and answers the document. */

import { ProjectStore } from '../../host/engine/store/store';
import type { KitId, PatternId, Project, TrackId } from '../../vocabulary';
import { KIT } from './kit';
import type { Cell, KitSheet, Part, Pattern, Sound } from './music';
import { PATTERNS } from './patterns';

const TITLE = {
  name: 'Slow Lanterns',
  description: 'Two patterns that answer each other. Touch anything: it stays in key.',
};

/**
 * Holds one project store and turns each change into the store's JSON edits, so the demo is built
 * by named operations and not by writing the document directly.
 */
class Desk {
  readonly store = new ProjectStore();

  /**
   * A refused edit throws with its full text, so a wrong name or value in a sheet stops the build
   * at once and no half-made demo is answered.
   */
  edit(op: string, fields: Readonly<Record<string, unknown>>): void {
    const text = JSON.stringify({ op, ...fields });
    if (!this.store.applyEdit(text)) throw new Error(`The store refuses ${text}`);
  }

  get project(): Project {
    return this.store.project;
  }
}

/** Types and modes first: picking one writes the starting values of its knobs. */
const PICKS: Readonly<Record<string, string>> = {
  filterType: 'setFilterType',
  filter2Type: 'setFilterType',
  effectType: 'setPadInsertType',
  effect2Type: 'setPadInsertType',
};

/**
 * Answers the new track's id, which the patterns, lanes and compressors refer to later. A drum
 * gets c4 as its default note, the other machines get 'last'.
 */
function addSound(desk: Desk, kitId: KitId, sound: Sound): TrackId {
  const { name, machine, params, envs = [], lfos = [], ccMap = {}, ccControl } = sound;
  const defaultNote = machine === 'drum' ? 'c4' : 'last';
  desk.edit('addTrack', { kitId, name, kind: 'voice', voiceType: machine, defaultNote });
  // The store picks the id itself; the track just added stands last in the kit's order.
  const pad = desk.project.kits[kitId].order.at(-1) as TrackId;
  desk.edit('setVoiceName', { pad, name: sound.voice });
  for (const [param, value] of Object.entries(params)) {
    if (Object.hasOwn(PICKS, param)) desk.edit(PICKS[param], { pad, name: param, value });
  }
  // The second pass sets the remaining values over what the picks wrote. Were the passes swapped,
  // the sheet's own knob values could be lost under those starting values.
  for (const [param, value] of Object.entries(params)) {
    if (!Object.hasOwn(PICKS, param)) desk.edit('setKitParam', { pad, name: param, value });
  }
  for (const def of envs) desk.edit('addEnv', { pad, def });
  for (const def of lfos) desk.edit('addLfo', { pad, def });
  // This has to follow the LFOs: the sheet's key 'lfo' means the depth of the track's first LFO,
  // whose id is known once the store has made it. An id of x gives the key lfo:x:depth; other keys
  // go in as they are.
  for (const [param, entry] of Object.entries(ccMap)) {
    const lfo = desk.project.kits[kitId].pads[pad].lfos?.[0].id;
    desk.edit('setPadCcMapEntry', { pad, key: param === 'lfo' ? `lfo:${lfo}:depth` : param, entry });
  }
  if (ccControl) desk.edit('addPadCcControl', { pad, control: ccControl });
  return pad;
}

/**
 * The notes go in first, since the later edits address notes or a step that must already be there.
 */
function addCell(desk: Desk, slot: PatternId, pad: TrackId, cell: Cell): void {
  const { at: step, notes, velocity, position = 0, length = 1, retrigger = 1 } = cell;
  const place = { slot, pad, step };
  for (const noteNum of notes) desk.edit('toggleStepNote', { ...place, noteNum, velocity });
  // The note ids are read back from the store because setStepNoteField needs them. The fields
  // belong to the cell, so all notes of a chord get the same ones: a three-note cell with length 2
  // and nothing else sends three edits.
  for (const { id: note } of desk.project.cells[slot][pad][step]?.notes ?? []) {
    const set = (field: string, value: number) => desk.edit('setStepNoteField', { ...place, note, field, value });
    if (position) set('position', position);
    if (length !== 1) set('length', length);
    if (retrigger !== 1) set('retrigger', retrigger);
  }
  // These are sent when the cell gives a value that is not zero or empty; otherwise the step keeps
  // what the store gave it.
  if (cell.chance) desk.edit('setStepChance', { ...place, chance: cell.chance });
  if (cell.condition) desk.edit('setStepCondition', { ...place, condition: cell.condition });
  if (cell.legato) desk.edit('setStepLegato', { ...place, legato: true });
  if (cell.override) {
    for (const [name, value] of Object.entries(cell.override.params)) {
      desk.edit('setStepOverrideParam', { ...place, name, value });
    }
    // The values are written even for an override that is off, and the switch follows them. The
    // demo uses this: its test counts six steps with overrides, two of them enabled.
    if (!cell.override.on) desk.edit('setStepOverrideEnabled', { ...place, enabled: false });
  }
}

/**
 * Steps and beats are set apart, so a track can run at another pace than one step to a beat. They
 * are set before the cells are placed.
 */
function addPart(desk: Desk, slot: PatternId, pad: TrackId, { steps, beats, swing = 0, cells, lane }: Part): void {
  desk.edit('setTrackSteps', { slot, pad, steps });
  desk.edit('setTrackBeats', { slot, pad, beats });
  desk.edit('setTrackSwing', { slot, pad, swing });
  for (const cell of cells) addCell(desk, slot, pad, cell);
  // Snapping is spread over the lane last, so it is off whatever the sheet says.
  if (lane) desk.edit('addLane', { slot, pad, lane: { ...lane, snapToSteps: false } });
}

/**
 * Each track of the kit looks up its part by name, so a pattern must have a part for every one of
 * them; a missing one throws when addPart takes it apart.
 */
function fill(desk: Desk, slot: PatternId, next: PatternId, tracks: ReadonlyMap<string, TrackId>, pattern: Pattern) {
  desk.edit('setSlotName', { slot, name: pattern.name });
  desk.edit('setSlotBpm', { slot, bpm: pattern.bpm });
  desk.edit('setSlotPatternBeats', { slot, beats: pattern.patternBeats });
  desk.edit('setSlotScale', { slot, scale: pattern.scale });
  desk.edit('setSlotRoot', { slot, root: pattern.root });
  desk.edit('setSlotChainMode', { slot, mode: 'chain' });
  desk.edit('setSlotChainRepeat', { slot, repeat: pattern.chainRepeat });
  desk.edit('setSlotChainNext', { slot, next });
  for (const [name, pad] of tracks) addPart(desk, slot, pad, pattern.parts[name]);
}

/** A store that holds the sound alone, and its track. */
export function soundStore(sound: Sound): { readonly store: ProjectStore; readonly track: TrackId } {
  const desk = new Desk();
  // The text is JSON for null, so no document is handed in; the first kit of the project the store
  // then holds takes the sound.
  desk.store.loadProject('null');
  return { store: desk.store, track: addSound(desk, desk.project.kitIndex[0].id, sound) };
}

/** The store with the demo in it, played by its own kit or by another with tracks of the same names. */
export function demoStore(kit: KitSheet = KIT): ProjectStore {
  const desk = new Desk();
  desk.store.loadProject('null');
  desk.edit('setProjectName', { name: TITLE.name });
  desk.edit('setProjectDescription', { description: TITLE.description });

  const kitId = desk.project.kitIndex[0].id;
  desk.edit('setKitName', { kitId, name: kit.name });
  // Sheets call tracks by name and the store by id; this map leads from one to the other. Names
  // must differ within a kit, or the later track would take the earlier one's place here.
  const tracks = new Map(kit.sounds.map((sound) => [sound.name, addSound(desk, kitId, sound)]));
  // Tracks name each other in their compressors, so these wait until all are there.
  for (const [name, source] of Object.entries(kit.duckedBy)) {
    desk.edit('setKitParam', { pad: tracks.get(name), name: 'padCompSidechain', value: tracks.get(source) });
  }
  for (const [name, value] of Object.entries(kit.effects)) desk.edit('setKitFxParam', { kitId, name, value });

  // One pattern is there from the start, so the loop adds one fewer than the sheets hold: for two
  // patterns it runs once.
  for (let more = PATTERNS.length; more > 1; more--) desk.edit('addSongPattern', { name: '' });
  const slots = desk.project.patterns.map(({ id }) => id);
  desk.edit('setCurrentSongPattern', { pattern: slots[0] });
  PATTERNS.forEach((pattern, at) => {
    // The remainder closes the chain into a ring: with two patterns the first leads to the second
    // and the second back to the first.
    fill(desk, slots[at], slots[(at + 1) % slots.length], tracks, pattern);
  });
  return desk.store;
}
