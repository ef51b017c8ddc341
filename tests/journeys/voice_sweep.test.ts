/**
 * Every knob and select that the voice form and the arpeggiator offer, moved in the page: what it sends must change the
 * stored sound, and that sound must be heard to change.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { Knob } from '../../app/ui';
import { ProjectStore } from '../../host/engine/store/store';
import { Player, RENDER_QUALITY, RENDER_SEED } from '../../host/sound/player';
import {
  FILTER_TYPE_VALUES,
  INSERT_EFFECT_TYPES,
  PAD_EFFECT_TYPES,
  type ParamMap,
  type ParamValue,
  type Project,
  padParamValue,
  type TrackId,
} from '../../vocabulary';
import { openApp } from '../app';

declare const app: PelmatraApp;

const RATE = 44100;
const CHUNK = 2048;
const FRAMES = 24 * CHUNK;
/** About -80 dB. */
const AUDIBLE = 1e-4;

/** What no note can bring out. */
const NEEDS_MORE: Readonly<Record<string, string>> = {
  pitchBendRange: 'heard with the pitch wheel',
};

const at = <T>(list: readonly T[], i: number): T => list[i % list.length];
const MACHINES = ['drum', 'mono', 'poly'] as const;
const FILTERS = FILTER_TYPE_VALUES.filter((type) => type !== 'disable');
const SHAPERS = INSERT_EFFECT_TYPES.filter((type) => type !== 'none');
const PAD_FX = PAD_EFFECT_TYPES.filter((type) => type !== 'none');
const OSCILLATORS = ['saw', 'sine', 'noise', 'square', 'triangle', 'morph'];
const MODS = ['pm', 'sync', 'fm', 'am', 'softsync', 'ring'];

/** A busy sound: each with other types, so that together they show every control there is. */
function soundOf(i: number): ParamMap {
  return {
    pitchMode: i % 2 ? 'note' : 'fixed',
    voiceMode: 2,
    unisonCount: i % 4 === 3 ? 1 : 6,
    voiceSustain: 0.5,
    voiceEnvMode: i % 5 === 4 ? 'ad' : 'adsr',
    voiceHold: 0.02,
    clickLevel: 1,
    clickType: at(['noise', 'tick', 'chirp', 'metal', 'flam'], i),
    portamento: true,
    osc1Type: at(OSCILLATORS, i),
    osc1FixedPitch: i % 3 === 0,
    osc1FreqEnv: 300,
    osc2Type: at(OSCILLATORS, i + 1),
    osc2FixedPitch: false,
    osc2FreqEnv: 300,
    osc2Mod: `${at(MODS, i)}1`,
    osc3Type: at(OSCILLATORS, i + 3),
    osc3FreqEnv: 300,
    osc3Mod: `${at(MODS, i + 2)}2`,
    osc4Type: at(OSCILLATORS, i + 4),
    osc4FreqEnv: 300,
    osc4Mod: `${at(MODS, i + 4)}3`,
    padCompEnable: 1,
    padCompThreshold: -30,
    arpEnabled: i >= MACHINES.length * 4,
    arpSync: i % 2,
    arpHold: true,
    arpPulses: 5,
    arpLength: 8,
    arpOctave: 2,
    arpRatchet: 2,
    effect2Sync: i % 2,
  };
}
const SOUNDS = 18;

interface Scene {
  readonly store: ProjectStore;
  readonly track: TrackId;
}

/** The sound on a track of overlapping notes, beside a drum that chokes and ducks. */
function sceneOf(i: number): Scene {
  const store = new ProjectStore();
  store.loadProject('null');
  const edit = (op: string, fields: object) => {
    const text = JSON.stringify({ op, ...fields });
    if (!store.applyEdit(text)) throw new Error(`The store refuses ${text}`);
  };
  const kitId = store.project.kitIndex[0].id;
  const machine = at(MACHINES, i);
  for (const voiceType of [machine, 'drum']) {
    edit('addTrack', { kitId, name: voiceType, kind: 'voice', voiceType, defaultNote: 'c4' });
  }
  const [track, other] = store.project.kits[kitId].order;
  const set = (pad: TrackId, name: string, value: ParamValue) => edit('setKitParam', { pad, name, value });
  const picks = { filterType: at(FILTERS, i), filter2Type: at(FILTERS, i + 7) };
  for (const [name, value] of Object.entries(picks)) edit('setFilterType', { pad: track, name, value });
  const effects = { effectType: at(SHAPERS, i), effect2Type: at(PAD_FX, i) };
  for (const [name, value] of Object.entries(effects)) edit('setPadInsertType', { pad: track, name, value });
  // Some effects start without an effect.
  for (const name of ['effectParam1', 'effect2Param1']) set(track, name, 0.8);
  for (const [name, value] of Object.entries(soundOf(i))) set(track, name, value);
  // Off every note of the scale, and open enough to hear what comes before.
  for (const name of ['filterFreq', 'filter2Freq']) set(track, name, 1000);
  set(other, 'chokeGroup', 1);

  const slot = store.project.patterns[0].id;
  const chord = machine === 'poly' ? [55, 60, 64, 71] : [60];
  chord.forEach((noteNum, n) => {
    edit('toggleStepNote', { slot, pad: track, step: 0, noteNum, velocity: 0.9 - 0.2 * n });
  });
  for (const step of [1, 3]) {
    edit('toggleStepNote', { slot, pad: track, step, noteNum: 67 + step, velocity: 0.7 });
  }
  for (const { id: note } of store.project.cells[slot][track][0]!.notes) {
    edit('setStepNoteField', { slot, pad: track, step: 0, note, field: 'length', value: 1.5 });
  }
  edit('toggleStepNote', { slot, pad: other, step: 2, noteNum: 60, velocity: 1 });
  return { store, track };
}

const paramsOf = ({ kits }: Project, track: TrackId): ParamMap => Object.values(kits)[0].pads[track].params;

function* chunksOf(project: Project): Generator<Float32Array> {
  const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
  player.stage(project, 0);
  player.armPattern(project.patterns[0].id, null);
  for (let done = 0; done < FRAMES; done += CHUNK) {
    const both = new Float32Array(2 * CHUNK);
    player.render(both.subarray(0, CHUNK), both.subarray(CHUNK), CHUNK);
    yield both;
  }
}

function differs(heard: readonly Float32Array[], project: Project): boolean {
  let n = 0;
  for (const chunk of chunksOf(project)) {
    const before = heard[n++];
    if (chunk.some((sample, i) => Math.abs(sample - before[i]) > AUDIBLE)) return true;
  }
  return false;
}

interface Offered {
  readonly key: string;
  readonly label: string;
  /** The edits that each other position of the control sends. */
  readonly tries: readonly (readonly string[])[];
}

/** Draws the track's sound and moves every visible control, catching what it sends. */
async function controlsOf(
  page: Page,
  text: string,
  track: TrackId,
): Promise<{ offered: Offered[]; unwatched: number }> {
  return page.evaluate(
    async ({ text, track }) => {
      await app.engine.loadProject(text);
      await app._refreshed();
      app._holdSelectedTrack(track);
      app.sidebarMode = 'pad';
      app._padSidebarTabByTrack.set(track, 'voice');

      const found: { control: Knob | HTMLElement; key: string }[] = [];
      const watched = <C extends object>(ctx: C): C => ({
        ...ctx,
        afterControl: (control: Knob | HTMLElement, key: string) => found.push({ control, key }),
      });
      const { _padVoiceCtx, _renderArpSection } = Object.getPrototypeOf(app) as PelmatraApp;
      app._padVoiceCtx = (...args) => watched(_padVoiceCtx.apply(app, args));
      app._renderArpSection = (host, ctx) => _renderArpSection.call(app, host, watched(ctx));
      const sidebar = document.getElementById('sidebar')!;
      app._renderSidebarPad(sidebar);

      const engine = app.engine as { applyEdit: PelmatraApp['engine']['applyEdit'] };
      const { applyEdit } = engine;
      let sent: string[] = [];
      engine.applyEdit = (edit: string, answered?: (gen: number) => void) => {
        sent.push(edit);
        answered?.(0);
      };
      const during = (move: () => void): string[] => {
        sent = [];
        move();
        return sent;
      };
      const elementOf = (control: Knob | HTMLElement) => ('svg' in control ? control.el : control);
      const visible = found.filter(({ control }) => elementOf(control).checkVisibility());
      const drawn = [...sidebar.querySelectorAll('.knob-wrap, select-button, input[type="checkbox"]')];
      const known = new Set<Element>(found.map(({ control }) => elementOf(control)));
      const unwatched = drawn.filter((el) => !known.has(el) && el.checkVisibility()).length;

      const triesOf = (control: Knob | HTMLElement): string[][] => {
        if ('svg' in control) {
          const { values, min, max, value } = control;
          const all = values ?? [0, 0.25, 0.5, 0.75, 1].map((place) => control._normToValue(place));
          const places = [min, max, ...all].filter((place) => place !== value);
          const { onChange } = control as unknown as { onChange(value: number): void };
          return places.map((place) => during(() => onChange(place)));
        }
        if (control instanceof HTMLInputElement) return [during(() => control.click())];
        const select = control as HTMLElement & { options: HTMLOptionElement[]; value: string };
        const before = select.value;
        return select.options
          .filter((option) => !option.disabled && option.value !== before)
          .map(({ value }) =>
            during(() => {
              select.value = value;
              select.dispatchEvent(new Event('change', { bubbles: true }));
            }),
          );
      };
      // Knobs first: a select may draw others in their place.
      const inOrder = [...visible].sort((a, b) => Number('svg' in b.control) - Number('svg' in a.control));
      const offered = inOrder.map(({ control, key }) => ({
        key,
        label: 'svg' in control ? (control.el.textContent ?? '') : control.localName,
        tries: triesOf(control),
      }));
      engine.applyEdit = applyEdit;
      Reflect.deleteProperty(app, '_padVoiceCtx');
      Reflect.deleteProperty(app, '_renderArpSection');
      return { offered, unwatched };
    },
    { text, track },
  );
}

/** Noise has no cycle that a modulator could bend or restart. */
function actsOnNothing(key: string, params: ParamMap): boolean {
  const osc = /^(osc\d)(ModDepth|SyncSweep)$/.exec(key)?.[1];
  const target = osc && /^(?:fm|pm|sync|softsync)(\d)$/.exec(String(params[`${osc}Mod`]))?.[1];
  return Boolean(target) && params[`osc${target}Type`] === 'noise';
}

/** The same key is another knob under another type. */
function roleOf(key: string, params: ParamMap, machine: string): string {
  const section = /^(osc\d|filter2?|effect2?)(?=[A-Z])/.exec(key)?.[0];
  const type = section ? padParamValue(params, 0, `${section}Type`) : machine;
  return `${key} (${type})`;
}

test('every control changes the stored sound, and the stored sound is heard', { timeout: 240_000 }, async () => {
  const { page, errors } = await openApp({ size: 'laptop' });
  await page.waitForSelector('#steps-area:not(.steps-area-pending) .seq-pad-btn');
  const roles = new Map<string, 'stored' | 'heard' | 'nothing'>();
  for (let i = 0; i < SOUNDS; i++) {
    const { store, track } = sceneOf(i);
    const before = paramsOf(store.project, track);
    const { offered, unwatched } = await controlsOf(page, store.saveProject(), track);
    expect(unwatched, 'all but the machine select').toBe(1);
    const heard = [...chunksOf(store.project)];
    for (const { key, tries } of offered) {
      const role = roleOf(key, before, at(MACHINES, i));
      if (roles.get(role) === 'heard' || actsOnNothing(key, before)) continue;
      for (const edits of tries) {
        store.checkpoint();
        const taken = edits.map((edit) => store.applyEdit(edit));
        const { project } = store;
        const moved = taken.some((gen) => gen > 0) && paramsOf(project, track)[key] !== before[key];
        if (taken.some((gen) => gen > 0)) store.undo();
        if (!moved) continue;
        const state = differs(heard, project) ? 'heard' : 'stored';
        roles.set(role, state);
        if (state === 'heard') break;
      }
      if (!roles.has(role)) roles.set(role, 'nothing');
    }
  }
  const missed = [...roles].filter(
    ([role, state]) => state !== 'heard' && !Object.hasOwn(NEEDS_MORE, role.split(' ')[0]),
  );
  expect(missed).toEqual([]);
  expect(roles.size).toBeGreaterThan(300);
  expect(errors).toEqual([]);
});
