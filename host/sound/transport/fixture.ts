// Small projects for tests, and an ear that writes down what the transport sends to the sound core.

import type {
  KitBranch,
  KitId,
  Lane,
  Note,
  ParamMap,
  PatternHead,
  PatternId,
  Project,
  SongRow,
  Step,
  StepList,
  TrackId,
  TrackTiming,
} from '../../../vocabulary/index';
import { EVENT } from '../events';
import type { Sink } from './notes';
import { Transport } from './transport';

/**
 * Shared by all projects built from this module: notes get different ids even across projects, so
 * a test should not count on a particular number.
 */
let ids = 0;

export function note(noteNum: number, fields: Partial<Note> = {}): Note {
  return { id: `note${++ids}`, velocity: 1, position: 0, length: 1, noteNum, ...fields };
}

/**
 * A bare number is a pitch and becomes a note with the defaults above; a finished note goes in as
 * it is. An empty list still makes an active step, not an empty cell.
 */
export function step(notes: readonly (number | Note)[], fields: Partial<Step> = {}): Step {
  return { active: true, notes: notes.map((one) => (typeof one === 'number' ? note(one) : one)), ...fields };
}

/** Cells by their place; all others are empty. */
export function cells(count: number, filled: { readonly [cell: number]: Step }): StepList {
  return Array.from({ length: count }, (_, cell) => filled[cell] ?? null);
}

export interface TrackSpec extends Partial<TrackTiming> {
  readonly cells?: StepList;
  readonly lanes?: readonly Lane[];
}

export interface PatternSpec extends Partial<Omit<PatternHead, 'tracks'>> {
  readonly tracks?: { readonly [track: TrackId]: TrackSpec };
}

/**
 * Patterns are named pat1, pat2 and rows row1, row2 by their place, so `song`, `current` and
 * `chainNext` can refer to them before they are built.
 */
export interface ProjectSpec {
  readonly kits?: { readonly [kit: KitId]: { readonly [track: TrackId]: ParamMap } };
  readonly patterns?: readonly PatternSpec[];
  readonly song?: readonly Partial<SongRow>[];
  readonly current?: PatternId;
  readonly info?: Partial<Project['info']>;
}

/** One kit with one drum track and one pattern of 4 beats at 120, unless told otherwise. */
export function project(spec: ProjectSpec = {}): Project {
  const kits = spec.kits ?? { kit1: { pad1: {} } };
  const patterns = spec.patterns ?? [{}];
  // `tracks` is split off from the other fields, or the spread at the end would put the raw specs
  // over the timings built here.
  const heads = patterns.map(({ tracks = {}, ...fields }, at): PatternHead => {
    const kitId = fields.kitId ?? 'kit1';
    // Runs for each track of the pattern's kit, named in the spec or not. The kit has to exist:
    // with kits of other names a pattern must give its kitId, as kit1 is assumed.
    const timing = (track: TrackId): [TrackId, TrackTiming] => {
      const { steps = 16, beats = 4, swing = 0 } = tracks[track] ?? {};
      return [track, { steps, beats, swing }];
    };
    return {
      id: `pat${at + 1}`,
      tracks: Object.fromEntries((Object.keys(kits[kitId]) as TrackId[]).map(timing)),
      patternBeats: 4,
      bpm: 120,
      kitId,
      chainMode: 'repeat',
      chainRepeat: 1,
      chainNext: null,
      name: '',
      transpose: 0,
      scale: 'chromatic',
      root: 0,
      ...fields,
    };
  });
  // Cells and lanes are kept apart from the heads, by pattern id and then track. Only tracks that
  // the spec names get an entry here, unlike the timings.
  const byTrack = <T>(read: (track: TrackSpec) => T) =>
    Object.fromEntries(
      heads.map(({ id }, at) => [
        id,
        Object.fromEntries(Object.entries(patterns[at].tracks ?? {}).map(([track, one]) => [track, read(one)])),
      ]),
    );
  return {
    cursor: { currentSongPattern: spec.current ?? heads[0].id, octave: 0 },
    info: {
      name: '',
      description: '',
      baseTuning: 440,
      timeSigNum: 4,
      timeSigDen: 4,
      stepsPerPage: 16,
      ...spec.info,
    },
    patterns: heads,
    cells: byTrack(({ cells: list = [] }) => list),
    lanes: byTrack(({ lanes = [] }) => lanes),
    kitIndex: Object.keys(kits).map((id) => ({ id: id as KitId, name: id })),
    kits: Object.fromEntries(
      Object.entries(kits).map(([id, pads]): [string, KitBranch] => [
        id,
        {
          order: Object.keys(pads) as TrackId[],
          pads: Object.fromEntries(
            Object.entries(pads).map(([track, params]) => [track, { id: track as TrackId, params }]),
          ),
          fxParams: {},
          inChannel: 0,
          inDeviceId: '',
          ccMap: {},
        },
      ]),
    ),
    song: (spec.song ?? []).map((row, at) => ({
      id: `row${at + 1}`,
      pattern: 'pat1',
      repeats: 1,
      beats: null,
      bpm: null,
      ...row,
    })),
    samples: [],
    perTrackMidi: { in: false, out: false },
  };
}

/**
 * One event as it was posted. `args` has six numbers, with 0 for those left out.
 */
export interface Heard {
  readonly frame: number;
  readonly kind: number;
  readonly args: readonly number[];
  readonly attachment: unknown;
}

export const RATE = 48000;
/** A sixteenth at 120. */
export const CELL = 6000;

/** A transport on that project, with everything it sends. */
export class Listener implements Sink {
  /**
   * In the order of posting, which need not be the order of frames.
   */
  readonly heard: Heard[] = [];
  readonly transport: Transport;

  constructor(project: Project, rate = RATE, seed = 1) {
    // The list of events exists before this line runs, so the transport may post to this sink from
    // its first moment.
    this.transport = new Transport(rate, this, seed);
    this.transport.stage(project, 1);
  }

  post(...[frame, kind, a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, attachment = null]: Parameters<Sink['post']>) {
    this.heard.push({ frame, kind, args: [a, b, c, d, e, f], attachment });
  }

  /** Renders up to the frame in blocks of 64, and answers the notes begun since: frame and pitch. */
  run(frames: number): [frame: number, pitch: number][] {
    // `frames` is a point in time, not a duration, and whole blocks may overshoot it: from 0,
    // run(6000) takes 94 blocks and ends at 6016. Notes posted before this call are left out of
    // the answer.
    const from = this.heard.length;
    while (this.transport.now < frames) this.transport.advance(64);
    return this.starts(this.heard.slice(from));
  }

  starts(events: readonly Heard[] = this.heard): [frame: number, pitch: number][] {
    // The filter makes a new list, so sorting leaves `heard` as it was. Notes on the same frame
    // stay in the order of posting.
    return events
      .filter(({ kind }) => kind === EVENT.noteOn)
      .map(({ frame, args }): [number, number] => [frame, args[2]])
      .sort(([one], [other]) => one - other);
  }

  /** Every note begun: pitch, start, end (undefined while it sounds). */
  lengths(): { pitch: number; from: number; to: number | undefined }[] {
    return this.heard
      .filter(({ kind }) => kind === EVENT.noteOn)
      .map(({ frame, args }) => {
        // A note and its end are matched by the handle in args[1], not by pitch, so two notes of
        // one pitch stay apart. Only a noteOff counts as an end.
        const end = this.heard.find(({ kind, args: [, handle] }) => kind === EVENT.noteOff && handle === args[1]);
        return { pitch: args[2], from: frame, to: end?.frame };
      });
  }
}
