/**
 * Every knob and select that the voice form and the arpeggiator offer, moved in the page: what it sends must change the
 * stored sound, and that sound must be heard to change.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { Knob } from '../../app/ui';
import type { TrackId } from '../../vocabulary';
import { begun, openApp } from '../app';
import {
  actsOnNothing,
  at,
  chunksOf,
  differs,
  MACHINES,
  paramsOf,
  roleOf,
  SOUNDS,
  sceneOf,
} from '../fixtures/busy_sounds';

/**
 * A global of the page under test, so it exists only inside callbacks given to `page.evaluate`;
 * the Node side of this test has no `app`.
 */
declare const app: PelmatraApp;

/** What no note can bring out. */
const NEEDS_MORE: Readonly<Record<string, string>> = {
  pitchBendRange: 'heard with the pitch wheel',
};

/**
 * Plain strings and arrays, because this is what `page.evaluate` returns to Node; the knobs and
 * elements themselves cannot make that trip.
 */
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
      // Hands the drawing code a copy of its context whose `afterControl` notes the control
      // together with the parameter key it was drawn for. The context passed in is left as it was.
      const watched = <C extends object>(ctx: C): C => ({
        ...ctx,
        afterControl: (control: Knob | HTMLElement, key: string) => found.push({ control, key }),
      });
      // The originals are read from the prototype, and the wrappers are set as own properties of
      // `app` that shadow them. Deleting those properties at the end therefore brings the
      // prototype's methods back.
      const { _padVoiceCtx, _renderArpSection } = Object.getPrototypeOf(app) as PelmatraApp;
      app._padVoiceCtx = (...args) => watched(_padVoiceCtx.apply(app, args));
      app._renderArpSection = (host, ctx) => _renderArpSection.call(app, host, watched(ctx));
      const sidebar = document.getElementById('sidebar')!;
      app._renderSidebarPad(sidebar);

      const engine = app.engine as { applyEdit: PelmatraApp['engine']['applyEdit'] };
      const { applyEdit } = engine;
      let sent: string[] = [];
      // From here until `applyEdit` is put back, edits are only noted, so the loaded sound stays
      // the same while one control after another is moved. The answer 0 lets a caller that waits
      // for its callback go on.
      engine.applyEdit = (edit: string, answered?: (gen: number) => void) => {
        sent.push(edit);
        answered?.(0);
      };
      // Catches only what is sent before `move` returns. Each call starts a new array, so lists
      // returned earlier do not grow.
      const during = (move: () => void): string[] => {
        sent = [];
        move();
        return sent;
      };
      const elementOf = (control: Knob | HTMLElement) => ('svg' in control ? control.el : control);
      const visible = found.filter(({ control }) => elementOf(control).checkVisibility());
      const drawn = [...sidebar.querySelectorAll('.knob-wrap, select-button, input[type="checkbox"]')];
      const known = new Set<Element>(found.map(({ control }) => elementOf(control)));
      // Counts visible controls in the sidebar that never came through `afterControl`, and so
      // would escape the sweep.
      const unwatched = drawn.filter((el) => !known.has(el) && el.checkVisibility()).length;

      const triesOf = (control: Knob | HTMLElement): string[][] => {
        if ('svg' in control) {
          const { values, min, max, value } = control;
          // A knob with listed values is tried at every one of them. Otherwise five evenly spaced
          // places go through `_normToValue`, beside both ends of the range. The present value is
          // dropped, as moving there would change nothing.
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
              // Setting `value` from a script fires no event, so the change is announced by hand,
              // bubbling as one made by a user does.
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

test('every control changes the stored sound, and the stored sound is heard', { timeout: 240_000 }, async () => {
  const { page, errors } = await openApp({ size: 'laptop' });
  await begun(page);
  const roles = new Map<string, 'stored' | 'heard' | 'nothing'>();
  for (let i = 0; i < SOUNDS; i++) {
    const { store, track } = sceneOf(i);
    const before = paramsOf(store.project, track);
    const { offered, unwatched } = await controlsOf(page, store.saveProject(), track);
    expect(unwatched, 'all but the machine select').toBe(1);
    // Kept as an array, since the untouched sound is compared again with every moved one.
    const heard = [...chunksOf(store.project)];
    for (const { key, tries } of offered) {
      const role = roleOf(key, before, at(MACHINES, i));
      // A role once heard is settled for all later sounds; one that was only stored, or did
      // nothing, gets another chance with the next sound.
      if (roles.get(role) === 'heard' || actsOnNothing(key, before)) continue;
      for (const edits of tries) {
        store.checkpoint();
        const taken = edits.map((edit) => store.applyEdit(edit));
        const { project } = store;
        // An accepted edit is not enough: the parameter under the control's own key must differ
        // too.
        const moved = taken.some((gen) => gen > 0) && paramsOf(project, track)[key] !== before[key];
        // Takes the edits back to the checkpoint, so the next position starts from the same sound.
        // `project` was picked up before this and is compared after it, which relies on the store
        // replacing its project rather than rewriting it.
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
  // A sweep that found no controls would also miss none; this floor makes it fail.
  expect(roles.size).toBeGreaterThan(300);
  expect(errors).toEqual([]);
});
