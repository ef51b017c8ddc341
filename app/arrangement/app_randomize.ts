// Randomize: rolls of a track's steps or sound that are heard at once, and kept or called off in the end. What a roll makes
// and which rolls there were is the engine's; the view brings the settings and a fresh seed.

import type { PatternId, RandomAnswer, RandomKind, RandomSettings, TrackId } from '../../vocabulary';
import type { Location } from '../files/file_store';
import { SAMPLE_EXTS } from '../samples/sample_words';
import { installMixin, type PelmatraApp } from '../shell/app';
import { FILE_PRESETS } from '../shell/file_kinds';
import { bringIntoSight, createEl } from '../ui';
import { type RandomizeForm, soundForm, stepsForm } from './randomize_form';
import { NO_ROLL, type Position, RollControls } from './randomize_rolls';
import { randomizeSeed, randomizeSticky } from './randomize_settings';

/** By machine, as the device remembers it. */
type ByMachine<T> = Record<string, T>;
type Table = { readonly hash: string; readonly frame: number; readonly name: string };
type Carried = { readonly table?: Table };

interface RandomizeSpec {
  readonly title: string;
  readonly track: TrackId;
  readonly pattern?: PatternId;
  /** The kinds that are offered, in order, with the settings last rolled. */
  readonly sticky: Readonly<Partial<Record<RandomKind, ByMachine<object>>>>;
  /** The kind last rolled, where there are several. */
  readonly modes?: ByMachine<string>;
  readonly form: (host: Element, defaults: Readonly<Record<string, RandomAnswer>>) => RandomizeForm;
  /** What a roll carries beside its settings. */
  readonly extra?: (kind: RandomKind, settings: RandomSettings, seed: number) => Promise<Carried>;
  /** Draws what a roll has changed. */
  readonly refresh: () => Promise<void>;
}

interface TableFile {
  readonly root: Location;
  readonly sub: string;
  readonly name: string;
}
type Candidates = (which: string) => Promise<readonly TableFile[]>;

const isSound = (name: string) => SAMPLE_EXTS.some((ext) => name.toLowerCase().endsWith(ext));

export class AppRandomize {
  async _randomizeStepsDialog(this: PelmatraApp, pattern: PatternId, track: TrackId): Promise<void> {
    const drawer = this._drawerOpen();
    if (drawer) this._closeSidebar();
    bringIntoSight(document.querySelector(`#steps-area [data-track="${track}"]`));
    await this._randomizeDialog({
      title: 'Randomize steps',
      track,
      pattern,
      sticky: { steps: this.randomizeSteps },
      form: (host) => this._randomizeStepsForm(host),
      refresh: async () => {
        await this._refreshed();
        this._resetStepCache();
        this._scheduleStepsAreaRender();
      },
    });
    if (drawer) this._openSidebarPanel();
  }

  _randomizeSoundDialog(this: PelmatraApp, track: TrackId): Promise<void> {
    // Cancel goes back to the sound as the player left it.
    this._flushPendingKitParam();
    const listed = new Map<string, Promise<readonly TableFile[]>>();
    const candidates: Candidates = (which) => {
      const files = listed.get(which) ?? this._randomizeTableFiles(which);
      listed.set(which, files);
      return files;
    };
    return this._randomizeDialog({
      title: 'Randomize sound',
      track,
      sticky: { vary: this.randomizeVary, new: this.randomizeNew },
      modes: this.randomizeSoundMode,
      form: (host, defaults) => this._randomizeSoundForm(host, defaults),
      extra: async (kind, settings, seed) => {
        const table = await this._randomizeTable(track, kind, settings, seed, candidates);
        return table ? { table } : {};
      },
      refresh: async () => {
        await this._refreshed();
        this._scheduleSidebarRender();
        this._refreshSamplesViews();
      },
    });
  }

  _randomizeStepsForm(host: Element): RandomizeForm {
    return stepsForm(host);
  }

  _randomizeSoundForm(host: Element, defaults: Readonly<Record<string, RandomAnswer>>): RandomizeForm {
    const { characters = [], settings } = defaults.new;
    return soundForm(host, characters as readonly string[], settings?.character);
  }

  /** Resolves once the dialog has gone. */
  async _randomizeDialog(this: PelmatraApp, spec: RandomizeSpec): Promise<void> {
    const { title, track, sticky, modes, refresh } = spec;
    const kinds = Object.keys(sticky) as RandomKind[];
    const defaults: Record<string, RandomAnswer> = {};
    for (const kind of kinds) {
      const answer = await this.engine.randomize({ op: 'defaults', kind, track });
      if (!answer?.ok) {
        this._openAlertDialog(title, answer?.message || 'The engine did not answer.');
        return;
      }
      defaults[kind] = answer;
    }
    const machine = defaults[kinds[0]].machine ?? '';
    const opening = kinds.find((kind) => kind === modes?.[machine]) ?? kinds[0];

    let rolls: RollControls | undefined;
    const keep = await this._openDialog<boolean>({
      title,
      body: (box, close) => {
        box.classList.add('rnd-box', `rnd-${spec.pattern ? 'steps' : 'sound'}`);
        const form = spec.form(createEl('div', { class: 'rnd-rows' }, box), defaults);
        // The one that is shown comes last, and the others have filled their own controls.
        for (const kind of [...kinds.filter((other) => other !== opening), opening]) {
          form.show(kind, randomizeSticky(defaults[kind].settings ?? {}, sticky[kind]?.[machine]));
        }
        const asks = {
          roll: () => this._randomizeRoll(spec, machine, form),
          step: (delta: -1 | 1) => this._randomizeStep(spec, form, delta),
        };
        rolls = new RollControls(box, asks, () => close(false));
      },
      buttons: [
        { label: 'Cancel', value: false },
        { label: 'Keep', class: 'knob-dialog-ok', value: true },
      ],
      cancel: false,
    });

    try {
      await rolls?.settled();
      if (rolls?.fault) throw rolls.fault.error;
      const commit = keep && this._previewPad !== null;
      this._previewPad = null;
      await this.engine.endPreview(commit);
      if (commit) this._scheduleSave();
      await refresh();
    } catch (error) {
      this.engine.endPreview(false);
      this._previewPad = null;
      throw error;
    }
  }

  async _randomizeRoll(
    this: PelmatraApp,
    { track, pattern, sticky, modes, extra, refresh }: RandomizeSpec,
    machine: string,
    form: RandomizeForm,
  ): Promise<Position | string> {
    const { kind, settings } = form.read();
    const seed = randomizeSeed();
    let opened = this._previewPad !== null;
    // The roll opens the session, and nothing may be saved meanwhile.
    this._previewPad = track;
    const carried = await extra?.(kind, settings, seed);
    // A page that was hidden while a wavetable was looked for has ended the session, and this roll opens another.
    opened &&= this._previewPad !== null;
    this._previewPad = track;
    const answer = await this.engine.randomize({
      op: 'roll',
      ...(pattern ? { pattern } : null),
      track,
      kind,
      settings,
      seed,
      ...carried,
    });
    if (!answer?.ok) {
      if (!opened) this._previewPad = null;
      return answer?.message || 'Nothing was rolled.';
    }
    const rolled = answer.kind ?? kind;
    const remembered = sticky[rolled];
    if (remembered && answer.settings) remembered[machine] = answer.settings;
    if (modes) modes[machine] = rolled;
    this._savePrefs();
    return this._randomizeLanded(answer, form, refresh);
  }

  async _randomizeStep(
    this: PelmatraApp,
    { refresh }: RandomizeSpec,
    form: RandomizeForm,
    delta: -1 | 1,
  ): Promise<Position | string> {
    // The page was hidden under the dialog, which ended the session.
    if (!this._previewPad) return NO_ROLL;
    const answer = await this.engine.randomize({ op: 'step', delta });
    return answer?.ok ? this._randomizeLanded(answer, form, refresh) : answer?.message || 'Nothing was rolled.';
  }

  /** The dialog shows what sounds, a roll of another kind too. */
  async _randomizeLanded(
    this: PelmatraApp,
    { at = -1, count = 0, kind, settings }: RandomAnswer,
    form: RandomizeForm,
    refresh: () => Promise<void>,
  ): Promise<Position> {
    if (kind && settings) form.show(kind, settings);
    await refresh();
    // The page may have been hidden before the answer came.
    return this._previewPad ? { at, count } : NO_ROLL;
  }

  /** A wavetable for the roll, where it would play one. No roll fails for want of it. */
  async _randomizeTable(
    this: PelmatraApp,
    track: TrackId,
    kind: RandomKind,
    settings: RandomSettings,
    seed: number,
    candidates: Candidates,
  ): Promise<Table | null> {
    if (kind !== 'new' || settings.wavetables === 'none') return null;
    const asked = await this.engine.randomize({ op: 'wantsTable', track, settings, seed });
    if (!asked?.ok || !asked.wants) return null;
    const files = await candidates(String(settings.wavetables));
    const file = files[Math.floor(Math.random() * files.length)];
    if (!file) return null;
    const opened = await this._fileStore.openReadFd(file.root, file.sub, file.name);
    if (!opened.ok) return null;
    // At once: nobody else closes the descriptor.
    const stored = await this.engine.importSample(opened.fd, file.name, track, -1);
    const { hash, frame, name = file.name } = stored;
    return stored.ok && hash && typeof frame === 'number' ? { hash, frame, name } : null;
  }

  /** Sound files of the packaged wavetables, and for "any" those beside the sample picked last. */
  async _randomizeTableFiles(this: PelmatraApp, which: string): Promise<readonly TableFile[]> {
    if (!this._fsAvailable()) return [];
    const store = this._fileStore;
    const roots = await store.listRoots();
    const found = new Map<string, TableFile>();
    /** Takes the folder's sound files and answers the folders in it; one that cannot be listed has neither. */
    const take = async (root: Location, sub: string): Promise<readonly string[]> => {
      const listed = await store.list(root, sub).catch(() => null);
      if (!listed?.ok) return [];
      for (const { name, isDir } of listed.entries) {
        if (!isDir && isSound(name)) found.set(JSON.stringify([root.id, sub, name]), { root, sub, name });
      }
      return listed.entries.filter(({ isDir }) => isDir).map(({ name }) => `${sub}/${name}`);
    };
    const presets = roots.find(({ kind }) => kind === 'builtin');
    if (presets) for (const sub of await take(presets, FILE_PRESETS.wavetable)) await take(presets, sub);
    const last = which === 'any' ? this._fsFolder('sample') : null;
    const root = roots.find(({ id }) => id === last?.location);
    if (last && root) await take(root, last.folder);
    return [...found.values()];
  }
}

installMixin(AppRandomize);
