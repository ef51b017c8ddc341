/** Copies and pastes of voices, tracks, cells and patterns. Modulators and lanes have theirs beside their edits. */
import type { AtPart, AtPattern, Pad, PatternId, Project, Step, StepList, TrackId } from '../../../../vocabulary';
import { freshLanes, freshPad, freshStep, freshSteps, type ModWay, pointedSteps, renumbered, within } from '../copy';
import type { Ids } from '../ids';
import { fitted, type Music, musicOf, refitted, settledKit } from '../kit_fit';
import type { Edit } from '../reader';
import { MAX_CELLS, stepRecord } from '../records';
import { soundsOfPad, soundsOfSteps, withSounds } from '../sounds';
import {
  headOf,
  homeOf,
  kitNamed,
  type Part,
  padOf,
  partOf,
  present,
  withHead,
  withLanes,
  withMusic,
  withPad,
  withSteps,
  withTiming,
} from '../tree';
import { withTrackPad, withVoice } from '../voices';
import { inPlay } from './cells';
import { copying, homeView, metaView, showing, stepsView } from './operation';
import { cellsInPlay } from './timing';
import { withNewPad } from './tracks';

/** The entry as it fits into `room` cells, its notes with it. */
function cut(step: Step, room: number): Step {
  // An entry that fits comes back as the same object. Cutting a span of 4 to 2 drops a note at
  // position 2 and shortens one at position 1 from length 3 to 1. A start before the cell counts
  // as 0, so such a note may have the full room.
  if ((step.span ?? 1) <= room) return step;
  const notes = step.notes
    .filter(({ position }) => position < room)
    .map((note) => ({ ...note, length: Math.min(note.length, room - Math.max(0, note.position)) }));
  return stepRecord({ ...step, span: room, notes }) ?? step;
}

/** Lays cells over the track's, from `start` on and round its end, each kept within the run and the track. */
function laidRun(part: Part, run: readonly (Step | null)[], start: number, ids: Ids): StepList {
  // Cells stored beyond the track's length are carried along behind those in play and stay as they
  // were.
  const steps = [...cellsInPlay(part), ...part.steps.slice(part.timing.steps)];
  // A run longer than the track stops after one round, so no cell is laid twice.
  const length = Math.min(run.length, part.timing.steps);
  /** The cells that the newest entry had in the run and has lost at the track's end. */
  let lost = { from: 0, to: 0 };
  for (let at = 0; at < length; at++) {
    const place = (start + at) % part.timing.steps;
    const step = run[at];
    if (step) {
      // An entry may reach neither past the run nor past the track's end. On 16 cells, a run of 4
      // from cell 14 goes to 14, 15, 0 and 1; an entry of span 4 at its start gets min(4, 2) = 2
      // cells.
      const room = Math.min(length - at, part.timing.steps - place);
      steps[place] = freshStep(cut(step, room), ids);
      // In that example the entry loses cells 2 and 3 of the run. These are empty only because it
      // covered them, so cells 0 and 1 of the track keep what they hold, while the run's cell 1
      // still empties cell 15.
      lost = { from: at + room, to: at + (step.span ?? 1) };
    } else if (at < lost.from || at >= lost.to) steps[place] = null;
  }
  return steps;
}

/**
 * Reads on round the track's end. An entry that reaches past the run is cut, so one of span 2 in
 * the last cell becomes 1 wide. Empty cells are kept as null because laidRun empties cells by
 * them.
 */
function copiedRun(part: Part, start: number, count: number): (Step | null)[] {
  const { steps, timing } = part;
  const length = Math.min(count, timing.steps);
  return Array.from({ length }, (_, at) => {
    const step = steps[(start + at) % timing.steps];
    return step ? cut(step, length - at) : null;
  });
}

/**
 * A count of null stands for the caller's own measure: the entry's width in one copy, the whole
 * track in the other.
 */
function countOr(edit: Edit<{ count?: unknown }>, whole: number): number {
  return edit.value('count') === null ? whole : edit.whole('count', 1, MAX_CELLS);
}

/** The part of a track's music that lies in one pattern, put onto another track. */
function withTrackMusic(
  project: Project,
  edit: Edit<AtPattern>,
  track: TrackId,
  music: Music,
  ids: Ids,
  mods: ModWay,
): Project {
  // The music holds a single track, filed under the id it was copied from. The target must already
  // stand in a kit, as homeOf looks it up; that is why pasteTrackNew adds its pad first.
  const [from] = music.order;
  const kit = project.kits[present(homeOf(project, track))];
  // The mods come from renumbering the pasted pad. Through them the overrides in the cells
  // suppress the new modulators, and targets whose modulator did not come along are dropped.
  const steps = pointedSteps(freshSteps(music.cells[from] ?? [], ids), within(kit), mods);
  const timed = withTiming(project, edit.slot, track, music.tracks[from]);
  const next = withSteps(timed, edit.slot, track, steps);
  return withSounds(withLanes(next, edit.slot, track, freshLanes(music.lanes[from] ?? [], ids)), soundsOfSteps(steps));
}

/**
 * Ids are made anew at each paste and not at the copy, so one clipboard can be pasted many times
 * without two notes or lanes sharing an id.
 */
function withFreshIds(music: Music, ids: Ids): Music {
  const cells = Object.entries(music.cells).map(([track, steps]) => [track, freshSteps(steps, ids)]);
  const lanes = Object.entries(music.lanes).map(([track, list]) => [track, freshLanes(list, ids)]);
  return { ...music, cells: Object.fromEntries(cells), lanes: Object.fromEntries(lanes) };
}

/**
 * The clipboards hold the project's own objects. Edits put new objects in the place of old ones,
 * so a clipboard keeps the state at the time of copying.
 */
const copies = copying({
  copyVoice(project, edit, clipboards) {
    clipboards.voice = padOf(project, edit.pad);
  },

  copyTrack(project, edit, clipboards) {
    const { slot, pad } = edit;
    const { timing, steps, lanes } = partOf(project, slot, pad);
    clipboards.track = {
      pad: padOf(project, pad),
      music: { order: [pad], tracks: { [pad]: timing }, cells: { [pad]: steps }, lanes: { [pad]: lanes } },
    };
  },

  copyStepRun(project, edit, clipboards) {
    const part = partOf(project, edit.slot, edit.pad);
    const start = inPlay(part, edit.cell('start'));
    // Without a count the run is as wide as the entry at its start, or one cell if that is empty.
    clipboards.run = copiedRun(part, start, countOr(edit, part.steps[start]?.span ?? 1));
  },

  copyTrackSteps(project, edit, clipboards) {
    const part = partOf(project, edit.slot, edit.pad);
    const start = inPlay(part, edit.cell('start'));
    // Unlike copyStepRun this stops at the track's end and cuts no entry.
    clipboards.steps = cellsInPlay(part).slice(start, start + countOr(edit, part.timing.steps));
  },

  copyPattern(project, edit, clipboards) {
    const head = headOf(project, edit.slot);
    // The kit and its name are taken along for a full paste, which may happen where that kit is
    // not at hand.
    clipboards.pattern = {
      head,
      music: musicOf(project, head.id),
      kitId: head.kitId,
      kitName: kitNamed(project, head.kitId),
      kit: project.kits[head.kitId],
    };
  },
});

export const clipboardEdits = {
  ...copies,

  ...showing(homeView, {
    pasteVoice(project, edit, { ids, clipboards }) {
      return withVoiceOn(project, edit.pad, present(clipboards.voice), ids);
    },

    pasteTrack(project, edit, { ids, clipboards }) {
      const copy = present(clipboards.track);
      const pad = padOf(project, edit.pad);
      const kit = project.kits[present(homeOf(project, edit.pad))];
      partOf(project, edit.slot, edit.pad);
      // The sound is renumbered before the cells are laid, since these need its mods to find the
      // new modulators.
      const { pad: sound, mods } = renumbered(copy.pad, ids);
      // References to tracks that this kit lacks become "", here and in the cells.
      const next = withTrackPad(pad, freshPad(sound, pad.id, ids, within(kit)));
      const landed = withSounds(withPad(project, pad.id, next), soundsOfPad(next));
      return withTrackMusic(landed, edit, pad.id, copy.music, ids, mods);
    },
  }),

  ...showing((project, edit: Edit<AtPattern>) => `kits:${headOf(project, edit.slot).kitId}`, {
    pasteTrackNew(project, edit, { ids, clipboards }) {
      const copy = present(clipboards.track);
      const { kitId } = headOf(project, edit.slot);
      const id = ids.mint('pad');
      const { pad: sound, mods } = renumbered(copy.pad, ids);
      // Checked against the kit as it is before the new track joins: a reference survives if its
      // track is in this kit and becomes "" otherwise.
      const fresh = freshPad(sound, id, ids, within(project.kits[kitId]));
      const pad = withTrackPad({ id, params: { muted: false, soloed: false } }, fresh);
      const landed = withSounds(withNewPad(project, kitId, pad), soundsOfPad(pad));
      return withTrackMusic(landed, edit, id, copy.music, ids, mods);
    },
  }),

  ...showing(stepsView, {
    pasteStepRun(project, edit, { ids, clipboards }) {
      const part = partOf(project, edit.slot, edit.pad);
      const start = inPlay(part, edit.cell('start'));
      return pasted(project, edit, laidRun(part, present(clipboards.run), start, ids));
    },

    pasteTrackStepsAll(project, edit, { ids, clipboards }) {
      const { timing } = partOf(project, edit.slot, edit.pad);
      // The clipboard takes the place of the whole list and is not laid over it: 8 copied cells on
      // a track of 16 leave cells 8 to 15 empty.
      return pasted(project, edit, freshSteps(present(clipboards.steps).slice(0, timing.steps), ids));
    },

    pasteTrackStepsPage(project, edit, { ids, clipboards }) {
      const part = partOf(project, edit.slot, edit.pad);
      const start = inPlay(part, edit.cell('start'));
      // With start 8 on 16 cells, a limit of 16 comes down to 8, so the page cannot run past the
      // track.
      const limit = Math.min(edit.whole('limit', 0, MAX_CELLS), part.timing.steps - start);
      const page = freshSteps(present(clipboards.steps).slice(0, limit), ids);
      const steps = [...cellsInPlay(part), ...part.steps.slice(part.timing.steps)];
      // As many cells are taken out as are put in, so those behind the page keep their places. An
      // empty page changes none.
      return pasted(project, edit, steps.toSpliced(start, page.length, ...page));
    },
  }),

  ...showing(metaView, {
    pastePattern(project, edit, { ids, clipboards }) {
      const copy = present(clipboards.pattern);
      const head = headOf(project, edit.slot);
      const { patternBeats, transpose, scale, root, name, bpm } = copy.head;
      const shared = { patternBeats, transpose, scale, root };
      if (edit.flag('full')) {
        const landed = settledKit(project, copy.kitName, copy.kit, copy.kitId, ids);
        // The pattern must be on its new kit before the music is laid, because withPatternMusic
        // goes by the order of the pattern's kit. Name and tempo come along only in a full paste.
        const next = refitted(landed.project, head.id, landed.kitId);
        return withPatternMusic(withHead(next, head.id, { ...shared, name, bpm }), head.id, copy.music, ids);
      }
      return withPatternMusic(withHead(project, head.id, shared), head.id, copy.music, ids);
    },
  }),
};

/** Lays a copy of a voice onto the track. */
export function withVoiceOn(project: Project, track: TrackId, copy: Pad, ids: Ids): Project {
  const pad = padOf(project, track);
  const kit = project.kits[present(homeOf(project, track))];
  const { pad: voice } = renumbered(copy, ids);
  // The copy's controls are taken off before freshPad, so no ids are made for them. The mods are
  // not needed, as no cells come with a voice.
  const next = withVoice(pad, freshPad({ ...voice, ccControls: undefined }, track, ids, within(kit)));
  return withSounds(withPad(project, track, next), soundsOfPad(next));
}

/** Cells from a clipboard may name tracks and sounds of another kit or project. */
function pasted(project: Project, edit: Edit<AtPart>, steps: StepList): Project {
  const kit = project.kits[present(homeOf(project, edit.pad))];
  // Without mods the suppressed targets in the cells stay as they were copied; only references to
  // tracks are checked.
  const next = withSteps(project, edit.slot, edit.pad, pointedSteps(steps, within(kit)));
  return withSounds(next, soundsOfSteps(steps));
}

/** The pattern's music becomes this one, place by place; tracks that it does not reach fall silent. */
export function withPatternMusic(project: Project, pattern: PatternId, music: Music, ids: Ids): Project {
  const head = headOf(project, pattern);
  const { order, pads } = project.kits[head.kitId];
  const { tracks, cells, lanes } = withFreshIds(fitted(music, order), ids);
  // A copy of 4 tracks on a kit of 6 brings timing for the first 4. The last 2 lose their notes
  // but keep their own timing.
  const reached = Object.fromEntries(
    order.map((track, place) => [track, place < music.order.length ? tracks[track] : head.tracks[track]]),
  );
  const next = withMusic(withHead(project, pattern, { tracks: reached }), pattern, { cells, lanes });
  const sounds = Object.values(cells).flatMap(soundsOfSteps);
  // Sounds are gathered from the kit's pads as well as from overrides in the cells, since either
  // can name one.
  return withSounds(next, [...order.flatMap((track) => soundsOfPad(pads[track])), ...sounds]);
}
