/**
 * Two quick taps where one was meant: whatever the first opens, closes or puts in its place, the second means nothing to it.
 * One that goes elsewhere counts, as soon as there is something to tap. The walk finds what there is to tap by itself, screen
 * by screen. The setting WALK makes it try every control, and not one of each kind.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, openApp } from '../app';
import { touch } from '../touch';

declare const app: PelmatraApp;
declare const walk: ReturnType<typeof walker>;

interface Place {
  readonly x: number;
  readonly y: number;
}

interface Spot extends Place {
  readonly key: string;
  readonly kind: string;
  readonly look: string;
}

/** Runs in the page: what can be tapped there, and what there is to be seen. */
function walker() {
  const overlays = '.knob-dialog-overlay, .fb-overlay';
  const tappable =
    'button, select-button, a[href^="#"], .sb-hdr-toggle, .fb-row, .manage-row, .song-cue-mark, #sidebar-handle, ' +
    `.env-curve-preview, .sample-wave-preview, .sb-name-hdr, ${overlays}`;
  // They leave the page, ask the machine for something, or mean something of their own by two taps.
  const never =
    'a[href^=http], a[href^=mailto], .app-menu-quit, .fb-get, .fb-upload, :disabled, [disabled], ' +
    '.seq-pad-btn[data-pad], .oct-btn, .kb-accent-btn';
  const neverSays = /quit|factory|upload|download|full ?screen|restart|bluetooth|send|share|undo|redo/i;
  const top = () => [...document.querySelectorAll(overlays)].at(-1);
  const shown = (selector: string) => document.querySelector(selector)?.checkVisibility() === true;
  /** What a list offers may change; what it is called stands before it. */
  const words = (el: Element) => {
    const own = el.matches('select-button') ? el.previousElementSibling : el;
    return (el.getAttribute('aria-label') || el.getAttribute('title') || own?.textContent?.trim() || el.id).slice(
      0,
      30,
    );
  };

  /** The screen in a few words. */
  const screen = () => {
    const dialog = top();
    const { activeView, sidebarMode, portraitMode } = app;
    const tab = document.querySelector('.sb-tab.active')?.textContent ?? '';
    const panel = !portraitMode || document.body.classList.contains('sidebar-open') ? `${sidebarMode} ${tab}` : '';
    const surface = document.querySelector('.auto-main-wrap, .sample-sheet')?.className ?? '';
    const title = dialog ? `${dialog.id} ${dialog.querySelector('.knob-dialog-title')?.textContent}` : '';
    const depth = document.querySelectorAll(overlays).length;
    return [activeView, panel, surface, shown('#app-menu') ? 'menu' : '', title, depth].join(' | ');
  };

  const controls = (everywhere = false) => {
    const uppermost = top() ?? (shown('#app-menu') ? document.getElementById('app-menu')! : document.body);
    const within = everywhere ? document.body : uppermost;
    const found = [...within.querySelectorAll<HTMLElement>(tappable), ...(top() ? [top() as HTMLElement] : [])];
    const seen = new Map<string, number>();
    return found.flatMap((el) => {
      if (!el.checkVisibility() || el.matches(never) || neverSays.test(words(el)) || el.closest('[inert]')) return [];
      const look = `${el.localName}.${el.classList[0] ?? ''}`;
      const name = `${look} ${el === top() ? 'backdrop' : words(el)}`;
      const nth = seen.get(name) ?? 0;
      seen.set(name, nth + 1);
      const alike = el === top() || el.matches('select-button, .fb-row, .manage-row, #select-dialog .sel-dialog-opt');
      return [{ el, kind: alike ? look : name, key: `${name} ${nth}` }];
    });
  };

  /** Where a finger meets it, if it can. */
  const place = (el: HTMLElement) => {
    if (el === top()) return { x: 4, y: 4 };
    el.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    const { x, y, width, height } = el.getBoundingClientRect();
    const at = { x: x + width / 2, y: y + height / 2 };
    const hit = document.elementFromPoint(at.x, at.y);
    return hit && (el.contains(hit) || hit.contains(el)) ? at : null;
  };

  /** What the engine was asked before is answered by then, and drawn. */
  const settled = async () => {
    let before = '';
    for (let looks = 0; looks < 60; looks++) {
      await app._refreshed();
      await new Promise(requestAnimationFrame);
      const now = screen() + document.querySelectorAll('*').length;
      const moves = document.getAnimations().some((one) => one instanceof CSSTransition && one.playState === 'running');
      if (now === before && !moves && !document.querySelector('.fb-closing')) return;
      before = now;
    }
  };
  let project = '';
  let tabs: Pick<PelmatraApp, '_patternSidebarTab' | '_padSidebarTabByTrack'>;
  const touched: { readonly type: string; readonly at: number }[] = [];
  for (const type of ['pointerdown', 'pointerup']) {
    addEventListener(type, ({ timeStamp }) => touched.push({ type, at: timeStamp }), true);
  }
  return {
    /** How long the finger was away before its newest tap: a busy machine stretches it. */
    gap: () => touched.at(-2)!.at - touched.at(-3)!.at,
    /** Panels open at the tab that was chosen last. */
    keepTabs() {
      const { _patternSidebarTab, _padSidebarTabByTrack } = app;
      tabs = { _patternSidebarTab, _padSidebarTabByTrack: new Map(_padSidebarTabByTrack) };
    },
    /** Before a press: whether all is as it was. */
    stands(from: string) {
      // A tap that came too late may have chosen another one.
      Object.assign(app, tabs, { _padSidebarTabByTrack: new Map(tabs._padSidebarTabByTrack) });
      return screen() === from;
    },
    /** Where a control lies, as soon as it is there and at rest. */
    async comes(wanted: string) {
      for (let looks = 0, before = ''; looks < 100; looks++) {
        const control = controls().find(({ key }) => key === wanted);
        // A glide takes a frame or two to begin.
        const at = control && control.el.getAnimations().length === 0 ? place(control.el) : null;
        if (at && JSON.stringify(at) === before) return at;
        before = JSON.stringify(at);
        await new Promise(requestAnimationFrame);
      }
      return null;
    },
    screen,
    settled,
    /** Its items by their order: what is made anew has new ids. */
    async document() {
      app._flushQueuedEdits();
      await app._refreshed();
      const ids = new Map<string, number>();
      return ((await app.engine.saveProject()) ?? '')
        .replace(/"next\w*":\s*(\d+|\{[^}]*\})/g, '')
        .replace(/(?<=")(kit|pad|pat|row|note|lane|ctrl)\d+/g, (id) => {
          if (!ids.has(id)) ids.set(id, ids.size);
          return `#${ids.get(id)}`;
        });
    },
    async keep() {
      project = (await app.engine.saveProject()) ?? '';
    },
    /** Back to the grid, with the project as it was, and on through these controls. */
    async goTo(path: readonly string[]) {
      for (let press = 0; press < 40 && (app._leaveTopmost() || top()); press++) {
        if (top()) await new Promise((next) => setTimeout(next, 30));
      }
      if (app.playing) app._stop();
      await settled();
      app._flushQueuedEdits();
      await app._refreshed();
      if ((await app.engine.saveProject()) !== project) {
        await app.engine.loadProject(project);
        await app._refreshed();
        app._adoptSlotFromMeta();
        app._renderWhole();
        await settled();
      }
      for (const key of path) {
        const next = controls().find((control) => control.key === key);
        if (!next) return `no ${key}`;
        const at = { bubbles: true, cancelable: true, view: window };
        if (next.el.id === 'sidebar-handle') app._openSidebarPanel();
        else next.el.dispatchEvent(new MouseEvent('click', at));
        await settled();
      }
      return null;
    },
    spots(): Spot[] {
      return controls().flatMap(({ el, kind, key }) => {
        const at = place(el);
        return at ? [{ key, kind, look: `${el.className} ${Math.round(at.x)} ${Math.round(at.y)}`, ...at }] : [];
      });
    },
    /** All that is there, covered or not, by name and by place: the same control may read something else later. */
    known: () =>
      controls(true).flatMap(({ el, key }) => {
        const { x, y, width, height } = el.getBoundingClientRect();
        return [key, `${el.className} ${Math.round(x + width / 2)} ${Math.round(y + height / 2)}`];
      }),
    find(wanted: string) {
      const control = controls().find(({ key }) => key === wanted);
      return control ? place(control.el) : null;
    },
  };
}

const GAPS = [60, 90, 130, 170, 210, 240];
const LONGEST_GAP = 280;
const AIM_MS = 320;

async function tryEverything(page: Page): Promise<{ tried: number; faults: string[] }> {
  const fingers = await touch(page);
  await page.evaluate(`globalThis.walk = (${walker})()`);
  await page.evaluate(async () => {
    await walk.settled();
    await walk.keep();
    // Once the file is there, it asks before it writes over it.
    const save = ['button. Menu 0', 'button.app-menu-item Save 0', 'button.knob-dialog-btn Save 0'];
    while (!walk.screen().includes('exists')) await walk.goTo(save);
  });
  const met = new Set<string>();
  const tapped = new Set<string>();
  const faults: string[] = [];
  let tried = 0;
  let last = { x: 0, y: 0, at: 0 };
  const tap = async ({ x, y }: Place) => {
    await fingers.down(1, x, y);
    await fingers.up(1);
    last = { x, y, at: Date.now() };
  };
  const look = () =>
    page.evaluate(async () => {
      await walk.settled();
      return { screen: walk.screen(), document: await walk.document() };
    });
  /** The control at the end of a road. Beside the tap before, only once that is forgotten. */
  const reach = async (road: readonly string[] | null, key: string) => {
    const at = await page.evaluate(
      async ([path, wanted]) => (path && (await walk.goTo(path)) ? null : walk.find(wanted)),
      [road, key] as const,
    );
    if (road) await page.waitForTimeout(AIM_MS);
    else if (at && Math.hypot(at.x - last.x, at.y - last.y) < 30) {
      await page.waitForTimeout(Math.max(0, AIM_MS - (Date.now() - last.at)));
    }
    return at;
  };
  /** What this control and then another press come to, as soon as the machine is quick enough for them. */
  const both = async (
    from: string,
    road: readonly string[],
    key: string,
    press: (first: Place) => Promise<unknown>,
  ) => {
    for (let time = 0; time < 5; time++) {
      const first = await reach(road, key);
      if (!first || !(await page.evaluate((screen) => walk.stands(screen), from))) return null;
      await tap(first);
      const late = await press(first);
      const seen = await look();
      if (!late) return seen;
    }
    return null;
  };

  const roads: string[][] = [[]];
  for (let road = roads.shift(); road; road = roads.shift()) {
    const lost = await page.evaluate((path) => walk.goTo(path), road);
    const here = await look();
    if (lost || met.has(here.screen)) continue;
    met.add(here.screen);
    await page.waitForTimeout(AIM_MS);
    const before = await page.evaluate(() => walk.known());
    let moved = false;
    for (const { key, kind } of await page.evaluate(() => walk.spots())) {
      const known = process.env.WALK ? `${here.screen} ${key}` : kind;
      if (tapped.has(known)) continue;
      tapped.add(known);
      const at = await reach(moved ? road : null, key);
      if (!at) continue;
      await page.evaluate(() => walk.keepTabs());
      await tap(at);
      let once = await look();
      moved = once.screen !== here.screen || once.document !== here.document;
      if (once.screen === here.screen) continue;
      if (road.length < 3) roads.push([...road, key]);
      const opened = (await page.evaluate(() => walk.spots())).filter(
        ({ key: name, look: seen }) => !before.includes(name) && !before.includes(seen),
      );
      const gap = GAPS[tried % GAPS.length];
      const twice = await both(here.screen, road, key, async (first) => {
        await page.waitForTimeout(gap);
        await tap(first);
        return (await page.evaluate(() => walk.gap())) > LONGEST_GAP;
      });
      const story = [...road, key].join(' > ');
      const isOther = (seen: typeof once | null) =>
        seen !== null && (seen.document !== once.document || seen.screen !== once.screen);
      /** A busy machine may have opened something only after it was looked at. */
      const lookAgain = async () => {
        const again = await reach(road, key);
        if (again) await tap(again);
        await page.waitForTimeout(1000);
        once = await look();
      };
      if (isOther(twice) && twice?.screen !== here.screen) await lookAgain();
      if (twice && twice.document !== once.document) faults.push(`${story}, ${gap} ms: the project is another one`);
      else if (twice && twice.screen !== once.screen && twice.screen !== here.screen)
        faults.push(`${story}, ${gap} ms: ${twice.screen} and not ${once.screen}`);

      const other = opened[tried++ % opened.length];
      if (!other || Math.hypot(other.x - at.x, other.y - at.y) < 30) continue;
      const goOn = (pause: number) =>
        both(here.screen, road, key, async () => {
          await page.waitForTimeout(pause);
          const there = await page.evaluate((wanted) => walk.comes(wanted), other.key);
          if (there) await tap(there);
        });
      let quick = await goOn(0);
      const calm = await goOn(AIM_MS);
      const isLost = () =>
        quick !== null && calm !== null && (quick.screen !== calm.screen || quick.document !== calm.document);
      // What the first one has saved is there by now.
      if (isLost()) quick = await goOn(0);
      if (isLost()) faults.push(`${story}, and at once ${other.key}: ${quick?.screen} and not ${calm?.screen}`);
    }
  }
  return { tried, faults };
}

test('a second tap means nothing to what the first one opened where it was, and counts everywhere else', async () => {
  const walked = (['smallPhone', 'landscape'] as const).map(async (size) => {
    const { page } = await openApp({ size });
    await begun(page);
    const { tried, faults } = await tryEverything(page);
    expect(tried).toBeGreaterThan(40);
    return faults.map((fault) => `${size}: ${fault}`);
  });
  const faults = (await Promise.all(walked)).flat();
  // The report cuts what was expected, and not the message.
  expect(faults, faults.join('\n')).toEqual([]);
  // Minutes on a quiet machine, and many more on a busy one.
}, 1_800_000);
