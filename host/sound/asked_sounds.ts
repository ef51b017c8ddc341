/**
 * What a project's oscillators ask of its sounds: the samples themselves, or a table of cycles. What has not moved since
 * the last question is not looked at again.
 */
import type { Pad, ParamMap, Project, StepList } from '../../vocabulary/index';
import { cycleOf, soundOf } from './program';

/** By content hash: the frames of each cycle that a table is asked at, 0 for the samples. */
export type AskedSounds = ReadonlyMap<string, ReadonlySet<number>>;

interface Ask {
  readonly hash: string;
  readonly cycle: number;
}

const NOTHING: readonly Ask[] = [];
const OSCILLATORS = [0, 1, 2, 3];

/** What one oscillator reads, null for none. */
export function askOf(params: ParamMap, osc: number): Ask | null {
  const type = params[`osc${osc + 1}Type`];
  const hash = soundOf(params, osc);
  if (hash === '' || params.padType === 'midi' || (type !== 'pcm' && type !== 'wavetable')) return null;
  return { hash, cycle: type === 'pcm' ? 0 : cycleOf(params, osc) };
}

const asksIn = (params: ParamMap): readonly Ask[] => {
  const asks = OSCILLATORS.flatMap((osc) => askOf(params, osc) ?? []);
  return asks.length ? asks : NOTHING;
};

const pads = new WeakMap<Pad, readonly Ask[]>();

function asksOfPad(pad: Pad): readonly Ask[] {
  const known = pads.get(pad) ?? asksIn(pad.params);
  pads.set(pad, known);
  return known;
}

const lists = new WeakMap<StepList, { readonly pad: Pad; readonly asks: readonly Ask[] }>();

/** Steps with a sound of their own, laid over their track's. */
function asksOfSteps(steps: StepList, pad: Pad): readonly Ask[] {
  const known = lists.get(steps);
  if (known?.pad === pad) return known.asks;
  const asks = steps.flatMap((step) => {
    const { enabled, voice } = step?.voiceOverride ?? {};
    const own =
      enabled && voice && Object.keys(voice.params).some((name) => /^osc\dType$|^osc\dSample$|^osc\dFrame$/.test(name));
    return own ? asksIn({ ...pad.params, ...voice.params }) : [];
  });
  lists.set(steps, { pad, asks: asks.length ? asks : NOTHING });
  return asks;
}

export function askedSounds({ samples, kits, patterns, cells }: Project): AskedSounds {
  const asked = new Map<string, Set<number>>();
  if (samples.length === 0) return asked;
  const listed = new Set(samples.map(({ hash }) => hash));
  const add = (asks: readonly Ask[]) => {
    for (const { hash, cycle } of asks) {
      if (listed.has(hash)) asked.set(hash, (asked.get(hash) ?? new Set()).add(cycle));
    }
  };
  for (const kit of Object.values(kits)) for (const pad of Object.values(kit.pads)) add(asksOfPad(pad));
  for (const { id, kitId } of patterns) {
    const kit = kits[kitId];
    for (const [track, steps] of Object.entries(cells[id] ?? {})) {
      const pad = kit?.pads[track as Pad['id']];
      if (pad) add(asksOfSteps(steps, pad));
    }
  }
  return asked;
}
