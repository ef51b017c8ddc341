/**
 * The views the page reads. Each is composed from its branches of the tree when it is asked for, and has moved exactly
 * when one of them is another object.
 */
import { ownValue, type Project } from '../../../vocabulary';
import { kitText, lanesViewText, metaText, stepsViewText } from './texts';
import { kitRecord, NO_PROJECT } from './tree';

/** The parts that a view is made of, and its text. */
interface Composition {
  readonly parts: readonly unknown[];
  text(): string;
}

const SINGLE: { readonly [view in 'meta' | 'kits' | 'song' | 'samples']: (project: Project) => Composition } = {
  meta: (project) => ({
    parts: [project.cursor, project.info, project.patterns],
    text: () => metaText(project),
  }),
  kits: ({ kitIndex }) => ({ parts: [kitIndex], text: () => JSON.stringify(kitIndex) }),
  song: ({ song }) => ({ parts: [song], text: () => JSON.stringify(song) }),
  samples: ({ samples }) => ({ parts: [samples], text: () => JSON.stringify(samples) }),
};

/** One view for each item of a list, named by its id. */
interface Family {
  /** Where nothing of these has moved, none of the views has. */
  readonly branches: readonly (keyof Project)[];
  readonly items: (project: Project) => readonly { readonly id: string }[];
  readonly compose: (project: Project, at: number) => Composition;
}

const FAMILIES: { readonly [kind in 'kits' | 'steps' | 'automation']: Family } = {
  kits: {
    branches: ['kitIndex', 'kits'],
    items: ({ kitIndex }) => kitIndex,
    compose({ kitIndex, kits }, at) {
      const { id, name } = kitIndex[at];
      return { parts: [kitIndex[at], kits[id]], text: () => kitText(kitRecord(id, name, kits[id])) };
    },
  },
  steps: {
    branches: ['patterns', 'cells'],
    items: ({ patterns }) => patterns,
    compose(project, at) {
      const head = project.patterns[at];
      return {
        // A head names its tracks in the kit's order, so it moves with the kit's order too.
        parts: [project.cells[head.id], head.tracks, head.patternBeats],
        text: () => stepsViewText(project, head),
      };
    },
  },
  automation: {
    branches: ['patterns', 'lanes'],
    items: ({ patterns }) => patterns,
    compose({ patterns, lanes }, at) {
      const list = lanes[patterns[at].id];
      return { parts: [list], text: () => lanesViewText(list) };
    },
  },
};

export type ViewName = 'midi' | keyof typeof SINGLE | `${keyof typeof FAMILIES}:${string}`;

/** Null for a view that does not exist. */
function composed(project: Project, view: string): Composition | null {
  if (project === NO_PROJECT) return null;
  const single = ownValue(SINGLE, view);
  if (single) return single(project);
  const [kind, id] = view.split(':');
  const family = ownValue(FAMILIES, kind);
  const at = family?.items(project).findIndex((item) => item.id === id) ?? -1;
  return family && at >= 0 ? family.compose(project, at) : null;
}

const unmoved = (after: Composition, before: Composition) => after.parts.every((part, i) => part === before.parts[i]);

/** The views whose branches are other objects than before. Those that are gone are not among them. */
function movedViews(before: Project, after: Project): string[] {
  const moved = Object.entries(SINGLE).flatMap(([view, compose]) =>
    unmoved(compose(after), compose(before)) ? [] : view,
  );
  for (const [kind, { branches, items, compose }] of Object.entries(FAMILIES)) {
    if (branches.every((branch) => before[branch] === after[branch])) continue;
    const old = items(before);
    items(after).forEach(({ id }, at) => {
      // Most changes leave the list in its order.
      const was = old[at]?.id === id ? at : old.findIndex((item) => item.id === id);
      if (was < 0 || !unmoved(compose(after, at), compose(before, was))) moved.push(`${kind}:${id}`);
    });
  }
  return moved;
}

/** What a device gets that follows the transport. */
export interface SyncDevice {
  readonly stableId: string;
  readonly sendClock: boolean;
  readonly sendTransport: boolean;
  readonly delayMs: number;
}

/** What the `midi` view shows beside the project's own choice, and what the host keeps of the device. */
export type Rig = {
  readonly rigInputId: string;
  readonly rigOutputId: string;
  /** Milliseconds. */
  readonly midiLatencyComp: number;
  /** Seconds that modulated controllers go on after the last note. */
  readonly midiCcTail: number;
  /** Messages a second, for each control. */
  readonly midiCcRate: number;
  readonly ccTakeover: string;
  readonly midiInRoute: string;
  readonly midiClockInId: string;
  readonly midiProgramChangeInId: string;
  readonly midiReceiveClock: boolean;
  readonly midiReceiveStartStop: boolean;
  readonly midiSyncDevices: readonly SyncDevice[];
};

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
