/** Edits of patterns: which there are, in what order, and how each one plays. */
import { type PatternHead, type PatternId, type Project, SCALES, type TrackId } from '../../../../vocabulary';
import { freshLanes, freshSteps } from '../copy';
import { newTiming, refitted } from '../kit_fit';
import { BPM, MAX_BEATS, MIN_BEATS } from '../records';
import { headOf, moved, refuse, same, withFields, withHead, withMusic, withoutKeys } from '../tree';
import { metaView, showing, stepsView } from './operation';

const SCALE_KEYS = SCALES.map(({ key }) => key);

/**
 * Moves the cursor and nothing else. The lookup comes first and its result is dropped: the pattern
 * has to be among the heads of the project handed in. That is why the edits below put a new
 * pattern in, or take an old one out, before they call this.
 */
export function withCurrent(project: Project, pattern: PatternId): Project {
  headOf(project, pattern);
  return withFields(project, { cursor: withFields(project.cursor, { currentSongPattern: pattern }) });
}

/**
 * The head goes in together with an empty entry in cells and in lanes, because cloning reads
 * `project.cells[id][track]` without asking whether the pattern has an entry. An `at` equal to the
 * list's length appends. The id must be a new one, as entries already under it would be replaced
 * by empty ones.
 */
export function withPatternAt(project: Project, head: PatternHead, at: number): Project {
  return {
    ...project,
    patterns: project.patterns.toSpliced(at, 0, head),
    cells: { ...project.cells, [head.id]: {} },
    lanes: { ...project.lanes, [head.id]: {} },
  };
}

/** A pattern without music on the kit, with the current pattern's tempo. */
export function newPattern(project: Project, id: PatternId, name: string, kitId: PatternHead['kitId']): PatternHead {
  // Should the cursor name no pattern of the list, the tempo falls back to 120.
  const current = project.patterns.find((head) => head.id === project.cursor.currentSongPattern);
  return {
    id,
    tracks: Object.fromEntries(project.kits[kitId].order.map((track) => [track, newTiming])),
    patternBeats: 4,
    bpm: current?.bpm ?? 120,
    kitId,
    chainMode: 'repeat',
    chainRepeat: 1,
    chainNext: null,
    name,
    transpose: 0,
    scale: 'chromatic',
    root: 0,
  };
}

/**
 * What led to a pattern that goes leads on to where that one led, and ends the music where that one did, by leading nowhere
 * or to itself. If the way leads back, or that one repeated, it repeats.
 */
function relinked(head: PatternHead, { id, chainMode, chainNext }: PatternHead): PatternHead {
  if (head.chainNext !== id) return head;
  // With A leading to B and B to C, taking B out makes A lead to C. Where B led back to A, or was
  // on repeat, A turns to repeat with no next. Where B was on chain but led to itself or nowhere,
  // A keeps its own mode and its next becomes null.
  const leadsOn = chainMode === 'chain' && chainNext !== head.id;
  if (!leadsOn) return { ...head, chainMode: 'repeat', chainNext: null };
  return { ...head, chainNext: chainNext === id ? null : chainNext };
}

const patternLists = showing(metaView, {
  setCurrentSongPattern(project, edit) {
    return withCurrent(project, edit.id('pat', 'pattern'));
  },

  addSongPattern(project, edit, { ids }) {
    const name = edit.text('name');
    const cloneFrom = edit.optionalId('pat', 'cloneFrom');
    const id = ids.mint('pat');
    if (!cloneFrom) {
      // Without a source, the new pattern shares the kit of the current one and goes to the end of
      // the list.
      const { kitId } = headOf(project, project.cursor.currentSongPattern);
      const head = newPattern(project, id, name, kitId);
      return withCurrent(withPatternAt(project, head, project.patterns.length), id);
    }
    const source = headOf(project, cloneFrom);
    // A clone stands right behind its source and takes over the whole head but for id and name, so
    // its tempo, kit and chain settings too.
    const next = withPatternAt(project, { ...source, id, name }, project.patterns.indexOf(source) + 1);
    const tracks = Object.keys(source.tracks) as TrackId[];
    const cells = tracks.map((track) => [track, freshSteps(project.cells[cloneFrom][track] ?? [], ids)]);
    const lanes = tracks.map((track) => [track, freshLanes(project.lanes[cloneFrom][track] ?? [], ids)]);
    return withCurrent(withMusic(next, id, { cells: Object.fromEntries(cells), lanes: Object.fromEntries(lanes) }), id);
  },

  deleteSongPattern(project, edit) {
    const head = headOf(project, edit.id('pat', 'pattern'));
    // One pattern has to remain: the cursor needs one to stand on, and a new song row starts on
    // `patterns[0]`.
    if (project.patterns.length === 1) refuse();
    // Taken before the list shrinks, so that it points at the follower afterwards. In A, B, C,
    // deleting B gives 1, where C now stands; deleting C gives 2, where nothing stands, and the
    // last one left, B, becomes current.
    const at = project.patterns.indexOf(head);
    const patterns = project.patterns.filter((one) => one !== head).map((one) => relinked(one, head));
    // Rows that play the pattern leave the song with it, since the tracks of a row are found by
    // way of its pattern.
    const song = project.song.filter((row) => row.pattern !== head.id);
    const next = {
      ...project,
      patterns,
      cells: withoutKeys(project.cells, [head.id]),
      lanes: withoutKeys(project.lanes, [head.id]),
      song: same(song, project.song) ? project.song : song,
    };
    if (project.cursor.currentSongPattern !== head.id) return next;
    return withCurrent(next, (patterns[at] ?? patterns[patterns.length - 1]).id);
  },

  moveSongPattern(project, edit) {
    const patterns = moved(project.patterns, edit.id('pat', 'pattern'), edit.idOrNull('pat', 'before'));
    return withFields(project, { patterns });
  },
});

const patternFields = showing(metaView, {
  setSlotName(project, edit) {
    return withHead(project, edit.slot, { name: edit.text('name') });
  },

  setSlotBpm(project, edit) {
    return withHead(project, edit.slot, { bpm: edit.whole('bpm', BPM.min, BPM.max) });
  },

  /** Cells beyond the new length stay: a slider run down and up again loses nothing. */
  setSlotPatternBeats(project, edit) {
    return withHead(project, edit.slot, { patternBeats: edit.number('beats', MIN_BEATS, MAX_BEATS) });
  },

  setSlotTranspose(project, edit) {
    return withHead(project, edit.slot, { transpose: edit.whole('transpose', -12, 12) });
  },

  setSlotRoot(project, edit) {
    return withHead(project, edit.slot, { root: edit.whole('root', 0, 11) });
  },

  setSlotScale(project, edit) {
    return withHead(project, edit.slot, { scale: edit.choice('scale', SCALE_KEYS) });
  },

  // The next pattern stays stored while the mode is repeat, so switching back to chain finds it
  // again.
  setSlotChainMode(project, edit) {
    return withHead(project, edit.slot, { chainMode: edit.choice('mode', ['repeat', 'chain']) });
  },

  setSlotChainRepeat(project, edit) {
    return withHead(project, edit.slot, { chainRepeat: edit.whole('repeat', 1, 64) });
  },

  // Null takes the link away. Any other id is looked up before it is stored, and the pattern's own
  // id is allowed; `relinked` counts on meeting that case.
  setSlotChainNext(project, edit) {
    const chainNext = edit.idOrNull('pat', 'next');
    if (chainNext) headOf(project, chainNext);
    return withHead(project, edit.slot, { chainNext });
  },

  // More than a change of `kitId`: the head's tracks are keyed by the ids of its kit's tracks, so
  // they have to be fitted to the other kit as well.
  setSlotKit(project, edit) {
    return refitted(project, edit.slot, edit.id('kit', 'kitId'));
  },
});

export const patternEdits = {
  ...patternLists,
  ...patternFields,
  ...showing(stepsView, {
    // Drops the steps of all tracks but hands the lanes back as they are, so automation outlives
    // the clearing. The lookup of the head comes before `project.lanes` is read for the slot.
    clearPattern(project, edit) {
      headOf(project, edit.slot);
      return withMusic(project, edit.slot, { cells: {}, lanes: project.lanes[edit.slot] });
    },
  }),
};
