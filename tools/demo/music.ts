/**
 * How the demo's sounds and patterns are written down: only what differs from a new track, a new cell, a new note.
 * The build plays them into a project store, edit by edit, so whatever the store would refuse never gets into the demo.
 */
import type { CcControl, CcMapEntry, EnvDef, LfoDef, ParamMap, PatternHead } from '../../vocabulary';

type Modulator<D> = Omit<Partial<D>, 'id'> & { readonly target: string };

/** A track's sound. Filter modes and effect types bring their own starting values, like in the app. */
export interface Sound {
  readonly name: string;
  readonly voice: string;
  readonly machine: 'drum' | 'mono' | 'poly';
  readonly params: ParamMap;
  readonly envs?: readonly Modulator<EnvDef>[];
  readonly lfos?: readonly Modulator<LfoDef>[];
  /** By parameter, or "lfo" for the depth of the track's first LFO. */
  readonly ccMap?: { readonly [key: string]: CcMapEntry };
  readonly ccControl?: Omit<CcControl, 'id'>;
}

/** A kit's tracks in their order, its buses and master chain, and who makes room for whom. */
export interface KitSheet {
  readonly name: string;
  readonly sounds: readonly Sound[];
  readonly duckedBy: { readonly [track: string]: string };
  readonly effects: ParamMap;
}

/** One cell: a note, or a chord of notes that all start and end together. */
export interface Cell {
  readonly at: number;
  readonly notes: readonly number[];
  readonly velocity: number;
  /** Both in cells. */
  readonly position?: number;
  readonly length?: number;
  readonly retrigger?: number;
  readonly chance?: number;
  readonly condition?: string;
  readonly legato?: boolean;
  /** The cell's own sound. One that is off waits for somebody to switch it on. */
  readonly override?: { readonly on: boolean; readonly params: ParamMap };
}

export interface Part {
  readonly steps: number;
  readonly beats: number;
  readonly swing?: number;
  readonly cells: readonly Cell[];
  readonly lane?: Lane;
}

export interface Lane {
  readonly target: string;
  readonly lengthBeats: number;
  readonly stepCount: number;
  readonly points: readonly { readonly t: number; readonly v: number; readonly b?: number }[];
}

/** A pattern's parts stand under the names of the tracks that play them. */
export interface Pattern extends Pick<PatternHead, 'name' | 'patternBeats' | 'bpm' | 'chainRepeat' | 'scale' | 'root'> {
  readonly parts: { readonly [track: string]: Part };
}

/** A drum's cells from a row of velocities: a digit is tenths, "x" full, "." an empty cell. */
export function hits(row: string, more: { readonly [at: number]: Partial<Cell> } = {}): Cell[] {
  return [...row.replaceAll(' ', '')].flatMap((mark, at) =>
    mark === '.' ? [] : [{ at, notes: [60], velocity: mark === 'x' ? 1 : Number(mark) / 10, ...more[at] }],
  );
}
