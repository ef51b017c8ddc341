/**
 * The views the page reads. Each is composed from its branches of the tree when it is asked for, and has moved exactly
 * when one of them is another object.
 */
import type { KitId, Project } from '../../../vocabulary';
import { kitText, lanesViewText, metaText, stepsViewText } from './texts';
import { kitRecord, NO_PROJECT } from './tree';

/** The parts that a view is made of, and its text; null for a view that does not exist. */
interface Composition {
  readonly parts: readonly unknown[];
  text(): string;
}

const SINGLE: { readonly [view: string]: (project: Project) => Composition } = {
  meta: (project) => ({
    parts: [project.cursor, project.info, project.patterns],
    text: () => metaText(project),
  }),
  kits: ({ kitIndex }) => ({ parts: [kitIndex], text: () => JSON.stringify(kitIndex) }),
  song: ({ song }) => ({ parts: [song], text: () => JSON.stringify(song) }),
  samples: ({ samples }) => ({ parts: [samples], text: () => JSON.stringify(samples) }),
};

const ofPattern = (compose: (project: Project, at: number) => Composition) => (project: Project, id: string) => {
  const at = project.patterns.findIndex((head) => head.id === id);
  return at < 0 ? null : compose(project, at);
};

const KEYED: { readonly [kind: string]: (project: Project, id: string) => Composition | null } = {
  kits(project, id) {
    const entry = project.kitIndex.find((kit) => kit.id === id);
    if (!entry) return null;
    const kit = project.kits[id as KitId];
    return { parts: [entry, kit], text: () => kitText(kitRecord(entry.id, entry.name, kit)) };
  },
  steps: ofPattern((project, at) => {
    const head = project.patterns[at];
    return {
      parts: [project.cells[head.id], head.tracks, head.patternBeats, project.kits[head.kitId].order],
      text: () => stepsViewText(project, head),
    };
  }),
  automation: ofPattern((project, at) => {
    const lanes = project.lanes[project.patterns[at].id];
    return { parts: [lanes], text: () => lanesViewText(lanes) };
  }),
};

function composed(project: Project, view: string): Composition | null {
  if (project === NO_PROJECT) return null;
  if (Object.hasOwn(SINGLE, view)) return SINGLE[view](project);
  const colon = view.indexOf(':');
  const kind = view.slice(0, colon);
  return colon > 0 && Object.hasOwn(KEYED, kind) ? KEYED[kind](project, view.slice(colon + 1)) : null;
}

/** The views of a project whose branches are other objects than before. Those that are gone are not among them. */
function movedViews(before: Project, after: Project): string[] {
  const names = Object.keys(SINGLE);
  if (before.kits !== after.kits || before.kitIndex !== after.kitIndex) {
    names.push(...after.kitIndex.map(({ id }) => `kits:${id}`));
  }
  const patterns = after.patterns.map(({ id }) => id);
  if (before.cells !== after.cells || before.patterns !== after.patterns || before.kits !== after.kits) {
    names.push(...patterns.map((id) => `steps:${id}`));
  }
  if (before.lanes !== after.lanes) names.push(...patterns.map((id) => `automation:${id}`));
  return names.filter((name) => {
    const parts = composed(before, name)?.parts;
    return !composed(after, name)?.parts.every((part, i) => part === parts?.[i]);
  });
}

/** What the `midi` view shows beside the project's own choice, and what the host keeps of the device. */
export type Rig = { readonly rigInputId: string; readonly rigOutputId: string; readonly [name: string]: unknown };

export const RIG_DEFAULTS: Rig = {
  rigInputId: '',
  rigOutputId: '',
  midiLatencyComp: 0,
  midiCcTail: 2,
  midiCcRate: 100,
  ccTakeover: 'jump',
  midiInRoute: 'tracks',
  midiClockInId: '',
  midiProgramChangeInId: '',
  midiReceiveClock: false,
  midiReceiveStartStop: false,
  midiSyncDevices: [],
};

const PER_TRACK = '@perTrack';

function midiText({ perTrackMidi }: Project, rig: Rig): string {
  return JSON.stringify({
    midiInputId: perTrackMidi.in ? PER_TRACK : rig.rigInputId,
    midiOutputId: perTrackMidi.out ? PER_TRACK : rig.rigOutputId,
    ...rig,
  });
}

/** State of the store beside the project: sent again at every generation. */
export interface Chrome {
  readonly undoDepth: number;
  readonly redoDepth: number;
  readonly rig: Rig;
}

const CHROME: { readonly [view: string]: (chrome: Chrome) => string } = {
  history: ({ undoDepth, redoDepth }) => JSON.stringify({ undoDepth, redoDepth }),
  memory: () => '{"ceilingOn":false,"ceilings":[]}',
};

export class Views {
  private readonly stamps = new Map<string, number>();
  private readonly texts = new Map<string, { gen: number; text: string }>();
  private installed = 1;

  /** All views begin anew with an installed project. */
  install(gen: number): void {
    this.stamps.clear();
    this.texts.clear();
    this.installed = gen;
  }

  stamp(gen: number, before: Project, after: Project, own: readonly string[]): void {
    if (before !== after) for (const view of movedViews(before, after)) this.stamps.set(view, gen);
    if (before.perTrackMidi !== after.perTrackMidi) this.stamps.set('midi', gen);
    for (const view of own) this.stamps.set(view, gen);
  }

  /** The view's own generation and its data; null for a view that does not exist. */
  read(view: string, project: Project, gen: number, chrome: Chrome): { gen: number; text(): string } | null {
    if (Object.hasOwn(CHROME, view)) return { gen, text: () => CHROME[view](chrome) };
    const own = this.stamps.get(view) ?? this.installed;
    if (view === 'midi') return { gen: own, text: () => midiText(project, chrome.rig) };
    const composition = composed(project, view);
    if (!composition) {
      this.texts.delete(view);
      return null;
    }
    return {
      gen: own,
      text: () => {
        const known = this.texts.get(view);
        if (known?.gen === own) return known.text;
        const text = composition.text();
        this.texts.set(view, { gen: own, text });
        return text;
      },
    };
  }
}
