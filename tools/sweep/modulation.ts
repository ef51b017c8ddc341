/**
 * Every target that the lists offer, driven by an LFO, by an envelope and by a lane, on each machine: what is played must
 * move, and come back when the modulator goes.
 */
import '../../app/modulation/app_automation';
import '../../app/modulation/app_mod_links';
import '../../app/modulation/app_mod_targets';
import '../../app/modulation/app_modulators';
import '../../app/store/app_midi_model';
import '../../app/store/app_model';
import { PelmatraApp } from '../../app/shell/app';
import type { ProjectStore } from '../../host/engine/store/store';
import { Player, RENDER_QUALITY, RENDER_SEED } from '../../host/sound/player';
import { actsOnNothing, at, MACHINES, roleOf, SOUNDS, sceneOf } from '../../tests/fixtures/busy_sounds';
import { ENV_DEF_DEFAULTS, LFO_DEF_DEFAULTS, type Pad, type Project, type TrackId } from '../../vocabulary';

const RATE = 44100;
const CHUNK = 2048;
/** A turn of the pattern, in chunks. */
const TURN = Math.ceil((2 * RATE) / CHUNK);
/** How long the sound must be its own again, in chunks. */
const BACK = 12;
/** About -80 dB. */
const AUDIBLE = 1e-4;

type Kind = 'lfo' | 'env' | 'lane';

/** What plays the pattern: a chunk of sound, and the notes that leave for devices in it. */
interface Heard {
  readonly sound: Float32Array;
  readonly notes: string;
}

class Turns {
  private readonly player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);

  constructor(project: Project) {
    this.player.stage(project, 0);
    this.player.armPattern(project.patterns[0].id, null);
  }

  stage(project: Project): void {
    this.player.stage(project, 1);
  }

  next(): Heard {
    const sound = new Float32Array(2 * CHUNK);
    this.player.render(sound.subarray(0, CHUNK), sound.subarray(CHUNK), CHUNK);
    const { midi } = this.player.transport.outlet;
    this.player.transport.outlet.midi = [];
    return { sound, notes: JSON.stringify(midi) };
  }
}

const apart = (one: Heard, other: Heard) =>
  one.notes !== other.notes || one.sound.some((sample, i) => Math.abs(sample - other.sound[i]) > AUDIBLE);

interface Scene {
  readonly store: ProjectStore;
  readonly track: TrackId;
  readonly plain: readonly Heard[];
  readonly view: PelmatraApp;
}

/** The view as far as the lists of targets ask it. */
function sceneWith(store: ProjectStore, track: TrackId, machine: string): Scene {
  const pad: Pad = Object.values(store.project.kits)[0].pads[track];
  const view: PelmatraApp = Object.create(PelmatraApp.prototype);
  for (const [name, value] of Object.entries({
    _snapPads: () => [pad],
    padTypes: [machine],
    _curSlot: { tracks: [] },
  })) {
    Object.defineProperty(view, name, { value });
  }
  const turns = new Turns(store.project);
  return { store, track, view, plain: Array.from({ length: 2 * TURN + BACK }, () => turns.next()) };
}

const stages = { attack: 0.02, decay: 0.2, sustain: 0.9, release: 1 };

/** What is tried in turn: a value at one end of its range moves only away from it, and a choice may need a small push. */
function driversOf(kind: Kind, target: string): { op: string; fields: object }[] {
  if (kind === 'lane') {
    // The same values at other times: some give the rhythm that plays anyway.
    return [0.5, 0.35].map((turn) => {
      const points = [0, 0.2, turn, 0.7].map((t, i) => ({ t, v: i % 2, b: 0 }));
      return { op: 'addLane', fields: { lane: { target, stepCount: 16, lengthBeats: 4, snapToSteps: false, points } } };
    });
  }
  return [1, -1, 0.3, 0.6].map((depth) => {
    if (kind === 'env') return { op: 'addEnv', fields: { def: { ...ENV_DEF_DEFAULTS, ...stages, target, depth } } };
    // One that runs by itself reaches everything; what it starts at is not what the sound starts at.
    const wave = { speed: 0.15, wave: 'triangle', offset: 0.1 };
    return { op: 'addLfo', fields: { def: { ...LFO_DEF_DEFAULTS, ...wave, target, depth } } };
  });
}

/** Null when the sound moves and returns. */
function faultOf({ store, track, plain }: Scene, kind: Kind, target: string): string | null {
  const without = store.project;
  const slot = without.patterns[0].id;
  let fault = 'is refused by the store';
  for (const { op, fields } of driversOf(kind, target)) {
    store.checkpoint();
    const place = kind === 'lane' ? { slot, pad: track } : { pad: track };
    if (!store.applyEdit(JSON.stringify({ op, ...place, ...fields }))) continue;
    const turns = new Turns(store.project);
    store.undo();
    let moved = false;
    for (let n = 0; n < TURN; n++) if (apart(turns.next(), plain[n])) moved = true;
    if (!moved) {
      fault = 'moves nothing';
      continue;
    }
    turns.stage(without);
    // What rang when it went may ring out.
    for (let n = TURN; n < 2 * TURN; n++) turns.next();
    for (let n = 2 * TURN; n < plain.length; n++) if (apart(turns.next(), plain[n])) return 'leaves a trace';
    return null;
  }
  return fault;
}

/** What the lists of the view offer for a new one, links aside. */
function offered({ view }: Scene, kind: Kind): string[] {
  const isEnv = kind === 'env';
  const lanes = view._automationTargetOptions(0).map(({ value }) => value);
  // Modulators are offered what lanes are, and envelopes less.
  return kind === 'lane' ? lanes : lanes.filter((key) => view._modTargetLive(0, isEnv, 0, key));
}

/** One modulator of every form, each heard, for others to drive. */
function drivable(i: number): Scene {
  const { store, track: pad } = sceneOf(i);
  const edit = (op: string, fields: object) => store.applyEdit(JSON.stringify({ op, pad, ...fields }));
  const env = (target: string, ...sets: (readonly [field: string, value: unknown])[]) => {
    edit('addEnv', { def: { ...ENV_DEF_DEFAULTS, ...stages, sustain: 0.5, target } });
    const id = Object.values(store.project.kits)[0].pads[pad].envs?.at(-1)?.id;
    if (sets.length) edit('setEnvShape', { mod: ['env', id], shape: 'custom' });
    for (const [field, value] of sets) edit('setModField', { mod: ['env', id], field, value });
  };
  env('allOscLevel');
  // Short enough to reach their loops within a note.
  env('filterFreq', ['sustainMode', 'loop'], ['timeSecs', 0.1]);
  env('filter2Freq', ['sustainMode', 'loop'], ['timeSync', true], ['timeSteps', 0.8]);
  edit('addLfo', { def: { ...LFO_DEF_DEFAULTS, target: 'filterFreq', speed: 0.2, type: 'retrigger' } });
  const synced = { target: 'allOscLevel', syncToClock: true, syncDiv: '1/16', type: 'retrigger' };
  edit('addLfo', { def: { ...LFO_DEF_DEFAULTS, ...synced } });
  return sceneWith(store, pad, at(MACHINES, i));
}

/** Notes that only leave for a device: what an arpeggiator does with them. */
function midiScene(): Scene {
  const { store, track: pad } = sceneOf(MACHINES.length * 5 + 2);
  const edit = (op: string, fields: object) => store.applyEdit(JSON.stringify({ op, pad, ...fields }));
  edit('setPadType', { padType: 'midi' });
  // The chord of the first step is held to the end, so that there is an order to change.
  const slot = store.project.patterns[0].id;
  for (const step of [1, 3]) edit('clearStep', { slot, step });
  return sceneWith(store, pad, 'midi');
}

/** Answers what does not answer, in words. */
export function sweepModulation(log: (line: string) => void, sounds = SOUNDS): string[] {
  const good = new Set<string>();
  const faults = new Map<string, string>();
  const sweep = (scene: Scene, kind: Kind, targets: readonly string[], nameOf: (target: string) => string) => {
    for (const target of targets) {
      const role = `${kind} on ${nameOf(target)}`;
      if (good.has(role)) continue;
      const fault = faultOf(scene, kind, target);
      if (fault) faults.set(role, fault);
      else good.add(role);
      if (!fault) faults.delete(role);
    }
  };
  for (let i = 0; i < sounds; i++) {
    const { store, track } = sceneOf(i);
    const scene = sceneWith(store, track, at(MACHINES, i));
    const params = scene.view._padParams(0);
    for (const kind of ['lfo', 'env', 'lane'] as const) {
      const targets = offered(scene, kind).filter((target) => !actsOnNothing(target, params));
      sweep(scene, kind, targets, (target) => roleOf(target, params, at(MACHINES, i)));
    }
    log(`sound ${i + 1} of ${SOUNDS}: ${good.size} answer`);
  }
  for (const i of MACHINES.keys()) {
    const scene = drivable(i);
    for (const kind of ['lfo', 'env'] as const) {
      const next = scene.view._padMods(0, kind === 'env').length;
      const links = scene.view._modLinkTargets(0, kind === 'env', next, { type: 'continuous' });
      const nameOf = (target: string) => `${scene.view._modTargetLabel(0, target)} (${MACHINES[i]})`;
      sweep(
        scene,
        kind,
        links.map(({ key }) => key),
        nameOf,
      );
    }
  }
  const midi = midiScene();
  for (const kind of ['lfo', 'env', 'lane'] as const) sweep(midi, kind, offered(midi, kind), (key) => `${key} (midi)`);
  log(`${good.size} move what is played and let it go`);
  return [...faults].map(([role, fault]) => `${role} ${fault}`);
}
