// A track's cells of one pattern, read once into a list of hits in the order in which they sound.

import { idToWire, type Step, type StepList, type TrackTiming, type VoiceOverride } from '../../../vocabulary/index';
import { cellTime } from './grid';

/** When an entry or a note sounds at all: in the `turn`-th of every `of` loops (or in all others), by `chance` in 100. */
export interface Odds {
  readonly chance: number;
  readonly turn: number;
  readonly of: number;
  readonly others: boolean;
}

export interface Hit {
  /** Beats from the top of the loop. Below 0 before the loop's first cell, and past its end for late notes. */
  readonly time: number;
  /** Beats at which its entry's cell begins. */
  readonly head: number;
  readonly beats: number;
  /** Place among the hits of a retriggered note, and the length of all of them together. */
  readonly nth: number;
  readonly wholeBeats: number;
  readonly cell: number;
  readonly position: number;
  readonly note: number;
  readonly velocity: number;
  /** Number of the note's id: its own draw of chance hangs on it. */
  readonly id: number;
  readonly entryOdds: Odds | null;
  readonly noteOdds: Odds | null;
  readonly glide: boolean;
  readonly legato: boolean;
  readonly override: VoiceOverride | null;
}

export interface Score {
  readonly steps: number;
  readonly beats: number;
  readonly swing: number;
  readonly cellBeats: number;
  readonly hits: readonly Hit[];
  /** Times of the first and the last hit. */
  readonly earliest: number;
  readonly latest: number;
}

/** A note is not cut into hits shorter than this: nobody could tell them apart, and a document may hold a million. */
const LEAST_BEATS = 1 / 1024;

const TURN = /^(not )?([1-8]) of ([2-8])$/;

/** Null when it always sounds. */
function oddsOf(chance = 100, condition = 'always'): Odds | null {
  const parts = TURN.exec(condition);
  if (!parts) return chance >= 100 ? null : { chance, turn: 0, of: 1, others: false };
  return { chance, turn: Number(parts[2]) - 1, of: Number(parts[3]), others: parts[1] !== undefined };
}

/** The sound that a step has of its own; null too for one that was switched on and says nothing. */
export function overrideOf(step: Step | null | undefined): VoiceOverride | null {
  const override = step?.voiceOverride;
  if (!override?.enabled) return null;
  const { channelLevel, voice, suppressEnvTargets, suppressLfoTargets } = override;
  const lists = [Object.keys(voice.params), voice.envs, voice.lfos, suppressEnvTargets, suppressLfoTargets];
  return channelLevel || lists.some((list) => list?.length) ? override : null;
}

function hitsOf(step: Step, cell: number, timing: TrackTiming): Hit[] {
  const { steps, beats, swing } = timing;
  const at = (x: number) => (cellTime(x, steps, swing) * beats) / steps;
  const entryOdds = oddsOf(step.chance, step.condition);
  const override = overrideOf(step);
  return step.notes.flatMap((note) => {
    const from = at(cell + note.position);
    const wholeBeats = at(cell + note.position + note.length) - from;
    const wanted = Math.min(8, Math.round(note.retrigger ?? 1));
    const count = Math.max(1, Math.min(wanted, Math.floor(wholeBeats / LEAST_BEATS)));
    const noteOdds = oddsOf(note.chance, note.condition);
    return Array.from({ length: count }, (_, nth) => ({
      // Summed up another way the same moment may be off by a rounding, and two notes on it would not be equal.
      time: Math.round((from + (wholeBeats * nth) / count) * 1e9) / 1e9,
      head: at(cell),
      beats: wholeBeats / count,
      nth,
      wholeBeats,
      cell,
      position: note.position,
      note: note.noteNum,
      velocity: note.velocity,
      id: idToWire(note.id),
      entryOdds,
      noteOdds,
      glide: step.portamento === true && nth === 0,
      legato: step.legato === true && nth === 0,
      override,
    }));
  });
}

const known = new WeakMap<StepList, Score>();

export function scoreOf(list: StepList, timing: TrackTiming): Score {
  const { steps, beats, swing } = timing;
  const before = known.get(list);
  if (before && before.steps === steps && before.beats === beats && before.swing === swing) return before;
  const hits: Hit[] = [];
  for (let cell = 0; cell < Math.min(steps, list.length); cell++) {
    const step = list[cell];
    if (step?.active && step.chance !== 0) hits.push(...hitsOf(step, cell, timing));
  }
  // Of notes that start together the lowest comes first: it is the one that a mono track plays. Of one pitch a note that
  // begins there goes before the roll of an earlier one, and of one that was played into its cell again and again the latest.
  hits.sort(
    (one, other) =>
      one.time - other.time ||
      one.note - other.note ||
      one.nth - other.nth ||
      one.cell - other.cell ||
      other.id - one.id,
  );
  const score: Score = {
    steps,
    beats,
    swing,
    cellBeats: beats / steps,
    hits,
    earliest: hits[0]?.time ?? 0,
    latest: hits[hits.length - 1]?.time ?? 0,
  };
  known.set(list, score);
  return score;
}
