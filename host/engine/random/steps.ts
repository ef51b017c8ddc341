/**
 * Rolls of a track's steps. A short figure is thrown, heavy where the meter is heavy, and comes again with small changes:
 * what comes again is what the ear takes for music. Its pitches walk or leap through the notes that fit the pattern.
 */
import type { Note, PatternHead, Project, Step, StepList, TrackId, TrackTiming } from '../../../vocabulary';
import type { Ids } from '../store/ids';
import { isEntry, noteRecord, stepRecord } from '../store/records';
import { partOf, refuse } from '../store/tree';
import { Dice } from './dice';
import { type Key, keyOf, notesIn } from './harmony';
import type { StepSettings } from './settings';

/** How heavy a place in the bar is, 0..1: its downbeat, the other beats, and ever finer parts of them. */
function weightOf(beat: number, bar: number): number {
  const on = (grid: number) => Math.abs(beat / grid - Math.round(beat / grid)) < 1e-6;
  if (on(bar)) return 1;
  if (bar % 2 === 0 && on(bar / 2)) return 0.85;
  return [1, 0.5, 0.25].reduce((weight, grid, depth) => Math.max(weight, on(grid) ? 0.7 - 0.22 * depth : 0), 0.12);
}

/** The figure's length in cells: a bar, or half of what is shorter than two. */
function figureOf({ steps, beats }: TrackTiming, bar: number): number {
  const cells = (length: number) => (length * steps) / beats;
  for (const length of [bar, beats / 2]) {
    const figure = cells(length);
    if (length < beats && figure >= 4 && Number.isInteger(figure) && steps % figure === 0) return figure;
  }
  return steps;
}

/** What one cell of the figure plays: its pitch as a place among the notes that fit. */
interface Beat {
  readonly weight: number;
  readonly pitch: number;
  readonly length: number;
  readonly chord: number;
  readonly lift: number;
}

class Roller {
  private readonly notes: readonly number[];
  private readonly home: number;
  private at: number;

  constructor(
    private readonly settings: StepSettings,
    key: Key,
    private readonly dice: Dice,
  ) {
    this.notes = notesIn(key, settings.low, settings.high);
    const middle = (this.notes.length - 1) / 2;
    const roots = this.notes.flatMap((note, place) => ((note - key.root) % 12 === 0 ? [place] : []));
    this.home = roots.reduce(
      (near, place) => (Math.abs(place - middle) < Math.abs(near - middle) ? place : near),
      roots[0] ?? 0,
    );
    this.at = this.home;
  }

  /** Cells by a draw in which the heavy ones win, and with syncopation those beside them. */
  places(free: readonly number[], weight: (cell: number) => number, count: number): number[] {
    const { syncopation } = this.settings;
    const luck = free.map((cell) => {
      const heavy = weight(cell);
      const turned = heavy > 0.6 ? 1.05 - heavy : heavy + 0.35;
      const share = heavy * (1 - syncopation) + turned * syncopation;
      return { cell, luck: this.dice.roll() ** (1 / share ** 2.5) };
    });
    // The top of the figure is where the ear counts from.
    const top = luck.find(({ cell }) => cell === 0);
    if (top && this.dice.chance(1 - 0.6 * syncopation)) top.luck = 1;
    luck.sort((one, other) => other.luck - one.luck);
    return luck.slice(0, count).map(({ cell }) => cell);
  }

  beat(weight: number): Beat {
    const { movement, maxLen, chords, maxNotes } = this.settings;
    const { dice, notes } = this;
    const reach = Math.max(1, Math.round(1 + movement * Math.min(7, notes.length - 1)));
    const still = dice.chance(0.3 * (1 - movement));
    const step = still ? 0 : dice.whole(1, reach) * (dice.chance(0.5) ? 1 : -1);
    // Turned back at the ends, and drawn home where the bar is heavy.
    let next = this.at + step;
    if (next < 0 || next >= notes.length) next = this.at - step;
    if (weight === 1 && dice.chance(0.6)) next = this.home;
    this.at = Math.min(notes.length - 1, Math.max(0, next));
    return {
      weight,
      pitch: this.at,
      length: dice.whole(1, maxLen),
      chord: dice.chance(chords) ? dice.whole(2, maxNotes) : 1,
      lift: dice.between(-1, 1),
    };
  }

  /** Thirds on the pitch, turned down where they would leave the range. */
  private chord({ pitch, chord }: Beat): number[] {
    const places = Array.from({ length: chord }, (_, third) => {
      const up = pitch + 2 * third;
      return up < this.notes.length ? up : pitch - 2 * (chord - third);
    });
    return [...new Set(places.filter((place) => place >= 0))].map((place) => this.notes[place]);
  }

  entry(beat: Beat, room: number, ids: Ids): Step | null {
    const { velocity, velSpread } = this.settings;
    const length = Math.min(beat.length, room);
    const accent = velSpread * ((beat.weight - 0.5) * 0.7 + beat.lift * 0.3);
    const loud = Math.round(100 * Math.min(1, Math.max(0.05, velocity + accent))) / 100;
    const notes = this.chord(beat).map(
      (noteNum): Note => noteRecord({ id: ids.mint('note'), velocity: loud, position: 0, length, noteNum }),
    );
    return stepRecord({ active: true, notes, span: length });
  }
}

/** Cells that an entry covers, whatever else they hold. */
function covered(steps: StepList): Set<number> {
  const taken = new Set<number>();
  steps.forEach((step, at) => {
    if (isEntry(step)) for (let cell = at; cell < at + (step?.span ?? 1); cell++) taken.add(cell);
  });
  return taken;
}

/** The track's cells in `found`, rolled; refused where no empty cell is left to fill. */
export function rollSteps(
  found: Project,
  pattern: PatternHead,
  track: TrackId,
  settings: StepSettings,
  seed: number,
  ids: Ids,
): StepList {
  const { timing, steps } = partOf(found, pattern.id, track);
  const { timeSigNum, timeSigDen } = found.info;
  const bar = (timeSigNum * 4) / timeSigDen;
  const dice = new Dice(seed);
  const roller = new Roller(settings, keyOf(found, pattern, track), dice.for(1));
  const kept = settings.fill ? steps : steps.slice(timing.steps);
  const taken = settings.fill ? covered(steps) : new Set<number>();

  const figure = figureOf(timing, bar);
  const weight = (cell: number) => weightOf((cell * timing.beats) / timing.steps, bar);
  const repeats = Array.from({ length: Math.ceil(timing.steps / figure) }, (_, at) => at * figure);
  const free = Array.from({ length: figure }, (_, cell) => cell).filter((cell) =>
    repeats.some((from) => from + cell < timing.steps && !taken.has(from + cell)),
  );
  if (!free.length) refuse();
  const chosen = roller.places(free, weight, Math.max(1, Math.round(settings.density * free.length)));
  const motif = new Map(chosen.sort((one, other) => one - other).map((cell) => [cell, roller.beat(weight(cell))]));

  const beats = new Map<number, Beat>();
  for (const from of repeats) {
    const last = from > 0 && from + figure >= timing.steps;
    for (let cell = 0; cell < figure && from + cell < timing.steps; cell++) {
      const known = motif.get(cell);
      // The figure comes again as it was, but for a note here and there; its end leads back to the top.
      const changes = from > 0 && dice.chance(last && cell >= figure / 2 ? 0.3 : 0.08);
      const beat = changes ? (dice.chance(settings.density) ? roller.beat(weight(from + cell)) : undefined) : known;
      if (beat && !taken.has(from + cell)) beats.set(from + cell, beat);
    }
  }

  const next: (Step | null)[] = settings.fill ? [...kept] : [...new Array<null>(timing.steps).fill(null), ...kept];
  for (const [cell, beat] of beats) {
    let room = 1;
    while (cell + room < timing.steps && !beats.has(cell + room) && !taken.has(cell + room)) room++;
    next[cell] = roller.entry(beat, room, ids);
  }
  return Array.from(next, (step) => step ?? null);
}
