/** Edits of a kit's tracks and of the sound and settings that each one has. */
import {
  type Edits,
  effectTypeRow,
  filterTypeRow,
  MAX_PADS,
  PAD_MIDI_ABSENT,
  PAD_PARAM_DEFAULTS,
  type Pad,
  type PadType,
  type ParamMap,
  type ParamValue,
  type PatternHead,
  type Project,
  type StepList,
  type TrackId,
} from '../../../../vocabulary';
import { pointed, pointedSteps, within } from '../copy';
import { newTiming, withMutesMoved } from '../kit_fit';
import type { Edit } from '../reader';
import { padRecord } from '../records';
import { homeOf, padOf, present, refuse, same, withFields, withKey, withKit, withoutKeys, withPad } from '../tree';
import { isOn, isPitchedFilter, isVoiceParam, onNote, played, storedParam } from '../voice_params';
import { homeView, kitView, showing } from './operation';

const OSC_PITCHES = ['osc1FixedPitch', 'osc2FixedPitch', 'osc3FixedPitch', 'osc4FixedPitch'];
const VOICE_TYPES: readonly PadType[] = ['drum', 'mono', 'poly'];

/** Every pattern on the kit names its tracks in their new order: the order is part of what its views show. */
function withTracksAsIn(project: Project, kitId: PatternHead['kitId']): Project {
  const { order } = project.kits[kitId];
  const patterns = project.patterns.map((head) => {
    // Compares the order of the keys too, not just which there are, and hands back the same head
    // when nothing differs.
    if (head.kitId !== kitId || Object.keys(head.tracks).join() === order.join()) return head;
    // Built from the kit's order alone: a track the kit has lost falls away, one it has gained
    // starts with `newTiming`, and the others keep their timing.
    return { ...head, tracks: Object.fromEntries(order.map((track) => [track, head.tracks[track] ?? newTiming])) };
  });
  return patterns.every((head, at) => head === project.patterns[at]) ? project : { ...project, patterns };
}

/** Appends a track to the kit; the patterns on the kit get it empty. */
export function withNewPad(project: Project, kitId: PatternHead['kitId'], pad: Pad): Project {
  const { order, pads } = present(project.kits[kitId]);
  if (order.length >= MAX_PADS) refuse();
  // The kit changes first, since `withTracksAsIn` reads the order from the project it is given.
  const next = withKit(project, kitId, { order: [...order, pad.id], pads: withKey(pads, pad.id, pad) });
  return withTracksAsIn(next, kitId);
}

/** Takes the track out of its kit and out of everything that names it. */
export function withoutPad(project: Project, track: TrackId): Project {
  const kitId = present(homeOf(project, track));
  const kit = project.kits[kitId];
  const pads: Record<TrackId, Pad> = withoutKeys(kit.pads, [track]);
  // Made from the pads that stay, so that references in params, kit effects and steps are gone
  // through against a kit that no longer has the track.
  const way = within({ pads });
  for (const id in pads) {
    const pad = pads[id as TrackId];
    pads[id as TrackId] = withFields(pad, { params: pointed(pad.params, way) });
  }
  const order = kit.order.filter((id) => id !== track);
  let next = withKit(project, kitId, { order, pads, fxParams: pointed(kit.fxParams, way) });

  // Copied one level deep, so that the loop can replace the entries of single patterns without
  // writing into the old project.
  const cells = { ...project.cells };
  const lanes = { ...project.lanes };
  for (const head of project.patterns) {
    if (head.kitId !== kitId) continue;
    const left: Record<TrackId, StepList> = withoutKeys(cells[head.id], [track]);
    for (const id in left) left[id as TrackId] = pointedSteps(left[id as TrackId], way);
    // A pattern whose cells come out the same keeps its old entry.
    if (!same(left, cells[head.id])) cells[head.id] = left;
    if (lanes[head.id][track]) lanes[head.id] = withoutKeys(lanes[head.id], [track]);
  }
  const song = withMutesMoved(project.song, (id) => (id === track ? '' : id));
  next = withFields(next, { cells, lanes, song });
  // Comes last and works on `next`: the kit has to be without the track before the heads are
  // brought in line with it.
  return withTracksAsIn(next, kitId);
}

function withParams(project: Project, track: TrackId, changes: Readonly<Record<string, ParamValue>>): Project {
  const pad = padOf(project, track);
  return withPad(project, track, withFields(pad, { params: withFields(pad.params, changes) }));
}

/** What a change of machine brings along: without it every key of the ribbon would give a drum's one short note. */
function machineParams(params: ParamMap, from: ParamValue | undefined, to: PadType): Record<string, ParamValue> {
  const drum = to === 'drum';
  // Acts when exactly one side is a drum. Mono to poly, or drum to drum, changes nothing; an
  // unknown `from` counts as not a drum.
  if ((from === 'drum') === drum) return {};
  // Going to drum fixes the pitch of the oscillators, leaving it frees them. Sustain becomes 0 for
  // a drum; on the way out it becomes 1 if it was nothing, so a drum already given 0.4 keeps that.
  const changes: Record<string, ParamValue> = Object.fromEntries(OSC_PITCHES.map((name) => [name, drum]));
  if (drum) changes.voiceSustain = 0;
  else if (!played(params, 'voiceSustain')) changes.voiceSustain = 1;
  return changes;
}

/** Under which name a track keeps what the change of machine has set anew. */
const keptName = (name: string) => `padPrevious${name[0].toUpperCase()}${name.slice(1)}`;

/** The same for a track that had another machine: what that overwrote comes back with the one from before. */
function machineChange(params: ParamMap, from: ParamValue | undefined, to: PadType): Record<string, ParamValue> {
  const fresh = machineParams(params, from, to);
  // Without a step across the border between drum and the others, nothing is stored away or
  // brought back.
  if (!Object.keys(fresh).length) return fresh;
  return Object.fromEntries(
    [...OSC_PITCHES, 'voiceSustain'].flatMap((name): [string, ParamValue][] => {
      // Each value trades places with the one kept. A drum with sustain 0 turned mono for the
      // first time gets 1 and keeps 0 under `padPreviousVoiceSustain`. Set to 0.6 and turned back,
      // it gets the 0 and keeps 0.6, which returns with the next change to mono.
      const now = played(params, name) as ParamValue;
      const kept = storedParam(name, params[keptName(name)], () => false);
      return [
        [name, kept ?? fresh[name] ?? now],
        [keptName(name), now],
      ];
    }),
  );
}

/** The Level of a new poly track: three notes at full velocity stay clear of the kit's clipping. */
const CHORD_LEVEL = 0.3;

/**
 * The defaults are taken as those of a drum, and the other machines get the same changes as a
 * track that is switched. Later spreads win, so type, level and default note go over the defaults.
 * A MIDI track notes its machine in `padPreviousVoiceType`, where `setPadType` looks for it.
 */
export function newPad(id: TrackId, name: string, machine: PadType, kind: 'voice' | 'midi', defaultNote: string): Pad {
  const params = { ...PAD_PARAM_DEFAULTS.base, ...machineParams(PAD_PARAM_DEFAULTS.base, 'drum', machine) };
  return padRecord({
    id,
    params: {
      ...params,
      padType: kind === 'midi' ? 'midi' : machine,
      ...(machine === 'poly' ? { gain: CHORD_LEVEL } : null),
      ...(kind === 'midi' ? { padPreviousVoiceType: machine } : null),
      defaultNote,
    },
    name,
    voiceName: name,
    midi: { ...PAD_MIDI_ABSENT, noteChannel: 0 },
  });
}

/** A filter's Freq fixed to notes stands on one, whichever way it came there. */
function noteFixed(project: Project, params: ParamMap, freq: 'filterFreq' | 'filter2Freq'): Record<string, ParamValue> {
  return { [freq]: onNote(Number(played(params, freq)), project.info.baseTuning) };
}

export function withPadParam(project: Project, edit: Edit<Edits['setKitParam']>): Project {
  const track = edit.pad;
  const kit = project.kits[present(homeOf(project, track))];
  const name = edit.text('name');
  if (!isVoiceParam(name)) refuse();
  // A value that names a track has to name one of this track's own kit.
  const value = present(storedParam(name, edit.value('value'), (id) => Object.hasOwn(kit.pads, id)));
  // Switching a filter to notes moves its frequency onto a note in the same edit. Switching it off
  // leaves the frequency where it is.
  const freq = name === 'filterFreqNote' ? 'filterFreq' : name === 'filter2FreqNote' ? 'filter2Freq' : null;
  return withParams(project, track, {
    [name]: value,
    ...(freq && isOn(value) ? noteFixed(project, kit.pads[track].params, freq) : null),
  });
}

function flipped(project: Project, track: TrackId, flag: 'muted' | 'soloed'): Project {
  return withParams(project, track, { [flag]: !isOn(padOf(project, track).params[flag]) });
}

export const trackEdits = {
  ...showing(kitView, {
    addTrack(project, edit, { ids }) {
      const pad = newPad(
        ids.mint('pad'),
        edit.text('name'),
        edit.choice('voiceType', VOICE_TYPES),
        edit.choice('kind', ['voice', 'midi']),
        edit.choice('defaultNote', ['c4', 'last', 'none']),
      );
      return withNewPad(project, edit.id('kit', 'kitId'), pad);
    },
  }),

  ...showing(homeView, {
    removeTrack(project, edit, { lastNotes }) {
      // The project comes first: `lastNotes` lies outside it, and a removal that is refused must
      // not have forgotten the track's note.
      const next = withoutPad(project, edit.pad);
      lastNotes.delete(edit.pad);
      return next;
    },

    movePad(project, edit) {
      const track = edit.pad;
      const before = edit.idOrNull('pad', 'before');
      const kitId = present(homeOf(project, track));
      const { order, pads } = project.kits[kitId];
      if (before && !Object.hasOwn(pads, before)) refuse();
      // Has to be caught before the search: the track is taken out of `rest`, so `indexOf` would
      // give -1 and `splice` would count from the end.
      if (before === track) return project;
      const rest = order.filter((id) => id !== track);
      // The index is sought after the track is out. Moving a before c in a, b, c leaves b, c,
      // where c has index 1, and gives b, a, c. Null puts the track last.
      rest.splice(before ? rest.indexOf(before) : rest.length, 0, track);
      return withTracksAsIn(withKit(project, kitId, { order: rest }), kitId);
    },

    setKitPadName(project, edit) {
      return withPad(project, edit.pad, padRecord({ ...padOf(project, edit.pad), name: edit.text('name') }));
    },

    setVoiceName(project, edit) {
      return withPad(project, edit.pad, padRecord({ ...padOf(project, edit.pad), voiceName: edit.text('name') }));
    },

    setPadType(project, edit) {
      const { params } = padOf(project, edit.pad);
      const wanted = edit.choice('padType', [...VOICE_TYPES, 'midi', 'voice']);
      const now = played(params, 'padType');
      // The machine that sounds, or the one waiting behind MIDI, or drum if none was noted.
      const voice = now === 'midi' ? (played(params, 'padPreviousVoiceType') ?? 'drum') : (now as PadType);
      if (wanted === 'midi') {
        return now === 'midi'
          ? project
          : withParams(project, edit.pad, { padType: 'midi', padPreviousVoiceType: voice });
      }
      // Back from MIDI to the waiting machine. Its params were not altered on the way there, so
      // there is nothing to restore.
      if (wanted === 'voice') return withParams(project, edit.pad, { padType: voice });
      // Compared with the machine behind MIDI, not with MIDI itself: a mono track on MIDI that is
      // set to drum changes like a mono track.
      return withParams(project, edit.pad, { padType: wanted, ...machineChange(params, voice, wanted) });
    },

    setKitParam: withPadParam,

    setFilterType(project, edit) {
      const { params } = padOf(project, edit.pad);
      const name = edit.choice('name', ['filterType', 'filter2Type']);
      const type = present(storedParam(name, edit.value('value'), () => false)) as string;
      const slot = name === 'filterType' ? 'filter' : 'filter2';
      const changes: Record<string, ParamValue> = { [name]: type };
      for (const [suffix, value] of Object.entries(filterTypeRow(slot, type))) changes[slot + suffix] = value;
      if (isPitchedFilter(type) && isOn(params[`${slot}FreqNote`])) {
        // The type's row may have brought a new frequency, so the note is sought from the params
        // with the changes laid over them. Taken from the old params, it would overwrite the row's
        // value with the former one.
        Object.assign(changes, noteFixed(project, { ...params, ...changes }, `${slot}Freq`));
      }
      return withParams(project, edit.pad, changes);
    },

    setPadInsertType(project, edit) {
      const { params } = padOf(project, edit.pad);
      const name = edit.choice('name', ['effectType', 'effect2Type']);
      const type = present(storedParam(name, edit.value('value'), () => false)) as string;
      const slot = name === 'effectType' ? 'effect' : 'effect2';
      const changes: Record<string, ParamValue> = { [name]: type };
      // Unlike the filter's row, this one is worked out from the track's present params as well.
      for (const [suffix, value] of Object.entries(effectTypeRow(params, slot, type))) changes[slot + suffix] = value;
      return withParams(project, edit.pad, changes);
    },

    togglePadMuted(project, edit) {
      return flipped(project, edit.pad, 'muted');
    },

    togglePadSoloed(project, edit) {
      return flipped(project, edit.pad, 'soloed');
    },
  }),
};
