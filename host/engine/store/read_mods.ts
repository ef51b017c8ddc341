/** Reads the modulators of an owner, and with them a step's whole override: from documents and from edits alike. */
import type { EnvDef, LfoDef, ModKind, ModRef, ParamMap, ParamValue, VoiceOverride } from '../../../vocabulary';
import type { Ids } from './ids';
import { isRecord, type Judge, Reader } from './reader';
import { ENV_FIELDS, LFO_FIELDS, overrideRecord, readEnv, readLfo, withSpeed } from './records';
import { linkOf, type Mods, type TargetForm, targetForm } from './targets';

const MOD_WORDS = { env: 'envelope', lfo: 'LFO' } as const;

/** Above these numbers a document's modulators get new ones: one counter must serve them all. */
export const MOD_ID_CEILING = 2 ** 31;

/** The target, or none when it names nothing or is taken. */
export function freeTarget(
  target: string,
  taken: Set<string>,
  what: string,
  judge: Judge,
  forms: readonly TargetForm[] = ['param', 'control', 'link'],
): string {
  if (target === '') return target;
  if (!forms.some((form) => form === targetForm(target))) {
    judge.wrong('target', `unknown target ${target.slice(0, 40)}`);
    return '';
  }
  if (taken.has(target)) {
    judge.wrong('target', `second ${what} on ${target}`);
    return '';
  }
  taken.add(target);
  return target;
}

function readDefs<D extends EnvDef | LfoDef>(
  list: readonly unknown[],
  kind: ModKind,
  ids: Ids,
  judge: Judge,
  read: (reader: Reader, id: number) => D,
): D[] {
  const taken = new Set<string>();
  const numbers = new Set<number>();
  return list.flatMap((raw) => {
    if (!isRecord(raw)) {
      judge.wrong(`${kind}s`);
      return [];
    }
    const given = raw.id;
    const usable = Number.isInteger(given) && (given as number) > 0 && (given as number) < MOD_ID_CEILING;
    const id = usable && !numbers.has(given as number) ? (given as number) : ids.mintMod();
    numbers.add(id);
    ids.used('mod', id);
    const def = read(new Reader(raw, judge).only('id', ...(kind === 'env' ? ENV_FIELDS : LFO_FIELDS)), id);
    const aim = linkOf(def.target)?.id ?? 0;
    // Its modulator may be gone: none that is added later may take its place.
    if (aim < MOD_ID_CEILING) ids.used('mod', aim);
    return [{ ...def, target: freeTarget(def.target, taken, MOD_WORDS[kind], judge) }];
  });
}

export function readMods(read: Reader, ids: Ids, onStep: boolean): Mods {
  const list = (name: string) => (read.has(name) ? read.list(name) : []);
  const envs = readDefs(list('envs'), 'env', ids, read.judge, readEnv);
  const lfos = readDefs(list('lfos'), 'lfo', ids, read.judge, (reader, id) => withSpeed(readLfo(reader, id, onStep)));
  const left = new Set([...envs.map(({ id }) => `env:${id}`), ...lfos.map(({ id }) => `lfo:${id}`)]);
  const order = list('modOrder').flatMap((entry) => {
    const [kind, id] = Array.isArray(entry) ? entry : [];
    // Anything else that reads like a key would be kept as it is.
    if (typeof kind !== 'string' || typeof id !== 'number') return [];
    return left.delete(`${kind}:${id}`) ? [[kind, id] as ModRef] : [];
  });
  return { envs, lfos, order };
}

export function readOverride(
  read: Reader,
  ids: Ids,
  readParam: (name: string, value: unknown) => ParamValue | undefined,
): VoiceOverride {
  read.only('enabled', 'channelLevel', 'voice', 'suppressEnvTargets', 'suppressLfoTargets');
  const voice = new Reader(read.has('voice') ? read.record('voice') : {}, read.judge);
  voice.only('params', 'envs', 'lfos', 'modOrder');
  const { envs, lfos, order } = readMods(voice, ids, true);
  return overrideRecord({
    enabled: read.flag('enabled', false),
    channelLevel: read.flag('channelLevel', false),
    voice: { params: readParams(voice, readParam), envs, lfos, modOrder: order },
    suppressEnvTargets: texts(read, 'suppressEnvTargets'),
    suppressLfoTargets: texts(read, 'suppressLfoTargets'),
  });
}

function texts(read: Reader, name: string): readonly string[] {
  const list = read.has(name) ? read.list(name) : [];
  return [...new Set(list.filter((text): text is string => typeof text === 'string' && text !== ''))];
}

/** An open map of parameters. "__proto__" is a name like any other to a file, and none to us. */
export function readParams(
  read: Reader,
  readParam: (name: string, value: unknown) => ParamValue | undefined,
  field = 'params',
): ParamMap {
  const raw = read.has(field) ? read.record(field) : {};
  const params: Record<string, ParamValue> = {};
  for (const name of Object.keys(raw)) {
    if (name === '__proto__' || raw[name] === null) continue;
    const value = readParam(name, raw[name]);
    if (value === undefined) read.judge.wrong(name);
    else params[name] = value;
  }
  return params;
}
