/**
 * Randomize: rolls of a track's steps or of its sound, heard at once as an audition. All of a session's rolls are kept, and
 * can be walked through; keeping the one that sounds, or none, is the end of the audition.
 */
import type { PadType, Project, RandomAnswer, TrackId } from '../../../vocabulary';
import { inJson } from '../door';
import { Fault, idOf, numberOf, textOf } from '../fault';
import {
  characterNames,
  defaultSettings,
  isKind,
  type Kind,
  type KindSettings,
  type NewSettings,
  readSettings,
  type StepSettings,
  type VarySettings,
} from '../random/settings';
import { rollNew, rollVary, type Table, wantsTable } from '../random/sound';
import { rollSteps } from '../random/steps';
import type { Ids } from '../store/ids';
import type { Piece } from '../store/preview_session';
import { isRecord, type Raw } from '../store/reader';
import { soundsOfPad, withoutNewUnplayed, withSounds } from '../store/sounds';
import type { ProjectStore } from '../store/store';
import { headOf, homeOf, padOf, present, withPad, withSteps } from '../store/tree';
import { played } from '../store/voice_params';

/** Lays what was rolled over the project, again at every step back to it. */
type Lay = (project: Project) => Project;
type Make = (now: Project, found: Project, ids: Ids) => Lay;

interface Roll {
  readonly kind: Kind;
  readonly settings: KindSettings[Kind];
  readonly seed: number;
  readonly piece: Piece;
  readonly lay: Lay;
}

const refused = (message: string) => ({ ok: false, message });
const GONE = 'This track is gone.';
const NO_SOUND = 'A MIDI track has no sound to roll.';
const FULL = 'No empty cell is left to fill.';

const recordIn = (value: unknown): Raw => (isRecord(value) ? value : {});
const seedIn = (ask: Raw): number => numberOf(ask.seed, 0, 2 ** 32 - 1);

function kindIn(ask: Raw): Kind {
  if (!isKind(ask.kind)) throw new Fault(`"${String(ask.kind)}" is no kind of roll`);
  return ask.kind;
}

function tableIn({ table }: Raw): Table | null {
  if (!isRecord(table)) return null;
  return { hash: textOf(table.hash), frame: numberOf(table.frame, 1), name: textOf(table.name) };
}

/** From the track as the session found it: else there would be no empty cell to fill a second time. */
function stepsMaker(ask: Raw, track: TrackId, settings: StepSettings): Pick<Roll, 'piece'> & { readonly make: Make } {
  const pattern = idOf('pat', ask.pattern);
  return {
    piece: { kind: 'cells', pattern, track },
    make(_, found, ids) {
      const steps = rollSteps(found, headOf(found, pattern), track, settings, seedIn(ask), ids);
      return (project) => withSteps(project, pattern, track, steps);
    },
  };
}

/** From the sound that plays now: what is not ticked is locked as it was rolled last. */
function soundMaker(
  ask: Raw,
  track: TrackId,
  settings: VarySettings | NewSettings,
): Pick<Roll, 'piece'> & { readonly make: Make } {
  return {
    piece: { kind: 'voice', track },
    make(now, found, ids) {
      const place = now.kits[present(homeOf(now, track))].order.indexOf(track);
      const asked = { pad: padOf(now, track), found: padOf(found, track), place, info: now.info, ids };
      const pad =
        'amount' in settings
          ? rollVary(asked, settings, seedIn(ask))
          : rollNew(asked, settings, seedIn(ask), tableIn(ask));
      // The wavetables of other rolls go from the list with them.
      return (project) => withSounds(withoutNewUnplayed(withPad(project, track, pad), found.samples), soundsOfPad(pad));
    },
  };
}

export function randomizeActions(store: ProjectStore) {
  let rolls: readonly Roll[] = [];
  let at = -1;
  // Whoever ends the audition, its rolls go with it.
  store.onChange(() => {
    if (!store.previewing) rolls = [];
  });

  const stands = () => {
    const { kind, settings } = rolls[at];
    return { ok: true, at, count: rolls.length, kind, settings };
  };

  const operations: { readonly [op: string]: (ask: Raw, track: TrackId, machine: PadType) => RandomAnswer } = {
    defaults(ask, _, machine) {
      const kind = kindIn(ask);
      const settings = defaultSettings(machine)[kind];
      return { ok: true, machine, settings, ...(kind === 'new' ? { characters: characterNames(machine) } : null) };
    },

    wantsTable(ask, _, machine) {
      if (machine === 'midi') return refused(NO_SOUND);
      const settings = readSettings('new', machine, recordIn(ask.settings));
      return { ok: true, wants: wantsTable(machine, settings, seedIn(ask)) };
    },

    roll(ask, track, machine) {
      const kind = kindIn(ask);
      if (kind !== 'steps' && machine === 'midi') return refused(NO_SOUND);
      const settings = readSettings(kind, machine, recordIn(ask.settings));
      const { piece, make } = 'fill' in settings ? stepsMaker(ask, track, settings) : soundMaker(ask, track, settings);
      let lay: Lay | undefined;
      const heard = store.preview(piece, (now, found, { ids }) => {
        lay = make(now, found, ids);
        return lay(now);
      });
      if (!heard || !lay) return refused('fill' in settings && settings.fill ? FULL : GONE);
      // One made after steps back is the newest all the same.
      rolls = [...rolls, { kind, settings, seed: seedIn(ask), piece, lay }];
      at = rolls.length - 1;
      return stands();
    },
  };

  const step = ({ delta }: Raw) => {
    const next = at + Math.sign(numberOf(delta));
    const roll = rolls[next];
    if (!roll || next === at) return refused('There is no other roll this way.');
    if (!store.preview(roll.piece, (now) => roll.lay(now))) return refused(GONE);
    at = next;
    return stands();
  };

  return inJson({
    randomize(request: string) {
      const ask = recordIn(JSON.parse(textOf(request)));
      if (ask.op === 'step') return step(ask);
      const run = typeof ask.op === 'string' && Object.hasOwn(operations, ask.op) ? operations[ask.op] : undefined;
      if (!run) throw new Fault(`"${String(ask.op)}" is nothing that Randomize does`);
      const track = idOf('pad', ask.track);
      if (!homeOf(store.project, track)) return refused(GONE);
      return run(ask, track, played(padOf(store.project, track).params, 'padType') as PadType);
    },
  });
}
