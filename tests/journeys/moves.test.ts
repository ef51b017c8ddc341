/**
 * Something is open, held or half typed when the view moves on under it: what the hand does next lands where it was opened,
 * as if nothing had moved, or nowhere. `MOVES=10 MOVES_SEED=7` tries more.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { PatternId } from '../../vocabulary';
import { aim } from '../aim';
import { begun, openApp } from '../app';
import { chance } from '../fixtures/random_edits';
import { type Fingers, touch } from '../touch';

declare const app: PelmatraApp;

/**
 * The whole list of THINGS is gone through this many times, and the timeout of the test grows by a
 * minute a round. One round is 14 things, played twice over: 28 plays.
 */
const ROUNDS = Number(process.env.MOVES ?? 1);
/**
 * Two numbers are drawn for a thing, the way first and then the roll, so adding or reordering
 * THINGS changes what later ones get from the same seed.
 */
const SEED = Number(process.env.MOVES_SEED ?? 5);
/** Long enough for the page to have drawn what has just happened. */
const DRAWN_MS = 60;
const HOLD_MS = 480;

/** A and B play one kit, C a copy of it. All is opened over A, for its first track. */
const makeScene = (page: Page) =>
  page.evaluate(async () => {
    // Resolves when the engine calls back, so one edit is through before the next is sent. What
    // the callback is given is dropped.
    const send = (op: string, fields: object) =>
      new Promise((done) => app.engine.applyEdit(JSON.stringify({ op, ...fields }), done));
    const slot = app._viewPattern!;
    for (const { id } of app._snapMeta().slots) if (id !== slot) await send('deleteSongPattern', { pattern: id });
    for (const { id } of app._snapPads().slice(2)) await send('removeTrack', { pad: id });
    const pad = app._trackIdAt(0)!;
    // Two of the points stand at 0.25 and 0.75, half way up, which is where the hands below press
    // a curve. At 0.5 the height is the same, counted from the top or the bottom.
    const points = [0, 0.25, 0.75, 0.95].map((t) => ({ t, v: 0.5, b: 0 }));
    await send('setPadType', { pad, padType: 'poly' });
    await send('addEnv', { pad, def: { target: 'gain', depth: 1, points } });
    // One beat at 240 BPM takes 60 / 240 = 0.25 s, so a pattern is soon over once the music runs.
    await send('setSlotPatternBeats', { slot, beats: 1 });
    await send('setSlotBpm', { slot, bpm: 240 });
    // Cloned after the envelope is made and before the lane and the 64 steps are added, so that A
    // alone gets that lane and B alone that length. An edit that strays is then seen by where it
    // lands.
    for (const name of ['B', 'C']) await send('addSongPattern', { name, cloneFrom: slot });
    await app._refreshed();
    const [A, B, C] = app._snapMeta().slots.map(({ id }) => id);
    await send('addLane', { slot: A, pad, lane: { target: 'filterFreq', points } });
    await send('setTrackSteps', { slot: B, pad, steps: 64 });
    await send('copyKit', { slot: C, sourceId: app._curKitId(), name: 'Two' });
    await send('setCurrentSongPattern', { pattern: A });
    return { A, B, C, pad, project: (await app.engine.saveProject())! };
  });
type Scene = Awaited<ReturnType<typeof makeScene>>;

type Panel = 'track' | 'voice' | 'step' | 'pattern' | 'kit';
const showPanel = (page: Page, { A, pad, project }: Scene, panel: Panel) =>
  page.evaluate(
    async ([A, pad, project, panel, wait]) => {
      // A dialog that an earlier play has left would lie over the panel, and `answer` would take
      // it for the one just opened.
      for (const dialog of document.querySelectorAll('.knob-dialog-overlay')) dialog.remove();
      if (app.playing) app._stop();
      await app.engine.loadProject(project);
      app._showReplacedProject();
      for (let i = 0; i < 4; i++) await app._refreshed();
      app._navigateToSlot(app._patternPos(A));
      app._selectPad(pad);
      const step = app._curSlot.tracks[0].pattern.steps.findIndex(({ active }) => active);
      if (panel === 'step') app._takeStep(pad, step);
      // The tabs of a track are remembered by track, while the others go by the mode of the
      // sidebar. `kit` and `pattern` share one mode and are told apart by the tab set next.
      if (panel === 'track' || panel === 'voice') app._padSidebarTabByTrack.set(pad, panel);
      else app.sidebarMode = panel === 'step' ? 'step' : 'pattern';
      app._patternSidebarTab = panel === 'kit' ? 'kit' : 'pattern';
      app._openSidebarPanel();
      app._scheduleSidebarRender();
      await new Promise((next) => setTimeout(next, wait));
      await app._refreshed();
    },
    [A, pad, project, panel, DRAWN_MS] as const,
  );

/** What the store holds, by the pattern that it belongs to, without the ids that are new each time. */
const stored = (page: Page, scene: Scene) =>
  page.evaluate(async ({ A, B, C, pad }) => {
    const look = async (view: string) =>
      JSON.parse((await new Promise<string | null>((done) => app.engine.snapshot(view, done))) ?? 'null')?.data;
    const { slots } = await look('meta');
    const parts: Record<string, string | undefined> = {};
    for (const [name, pattern] of Object.entries({ A, B, C })) {
      const { tracks = {}, ...head } = slots.find(({ id }: { id: string }) => id === pattern) ?? {};
      const track = name === 'C' ? Object.keys(tracks)[0] : pad;
      // The kit of B is that of A, so it is left out as `false`: a change in it would otherwise
      // count twice.
      const all = {
        head,
        kit: name !== 'B' && (await look(`kits:${head.kitId}`)),
        length: tracks[track],
        steps: (await look(`steps:${pattern}`))?.tracks?.[track],
        lanes: (await look(`automation:${pattern}`))?.[track],
      };
      for (const [what, data] of Object.entries(all)) {
        // Quoted small letters with digits after them, such as `"pad7"`, become `id`, and so does
        // `"id":7`. Without that, two plays would differ by the ids of whatever they have made.
        parts[`${what} of ${name}`] = JSON.stringify(data)?.replace(/"[a-z]+\d+"|"id":\d+/g, 'id');
      }
    }
    return parts;
  }, scene);

const goOn = async (page: Page, pattern: PatternId) => {
  await page.evaluate((next) => {
    app._play();
    app.engine.transportQueuePattern(next);
  }, pattern);
  // The hand must not go on before the pattern has really changed, so this waits for the one that
  // plays and not just for the queue.
  await page.waitForFunction((next) => app._playingPattern === next, pattern);
};
const pick = (page: Page, pattern: PatternId) =>
  page.evaluate((picked) => app._onRemotePatternSelect(picked, false), pattern);
const WAYS: Record<string, (page: Page, scene: Scene) => Promise<unknown>> = {
  'the music goes to B': (page, { B }) => goOn(page, B),
  'the music goes to C': (page, { C }) => goOn(page, C),
  'a master picks B': (page, { B }) => pick(page, B),
  'a master picks C': (page, { C }) => pick(page, C),
};

interface Hand {
  readonly page: Page;
  readonly finger: Fingers;
  /** Of what is pressed, `t` and `v` being shares of its width and height. */
  at(t: number, v: number): Promise<{ x: number; y: number } | null>;
  readonly move: () => Promise<unknown>;
}

const tap = async ({ finger, page, at }: Hand) => {
  // A thing that is not in the panel gives null here, and taking it apart throws: the test stops
  // instead of tapping nowhere.
  const { x, y } = (await at(0.5, 0.5))!;
  await finger.down(1, x, y);
  await finger.up(1);
  await page.waitForTimeout(DRAWN_MS);
};
/** What a hand does while the view moves on. */
const HANDS = {
  async opens(hand: Hand) {
    await tap(hand);
    await hand.move();
  },
  async presses({ finger, at, move }: Hand) {
    const { x, y } = (await at(0.5, 0.5))!;
    await finger.down(1, x, y);
    await move();
    await finger.up(1);
  },
  async writes(hand: Hand) {
    await tap(hand);
    await hand.page.keyboard.type('ab');
    await hand.move();
  },
  async holds({ page, finger, at, move }: Hand) {
    const { x, y } = (await at(0.25, 0.5))!;
    await finger.down(1, x, y);
    await page.waitForTimeout(HOLD_MS);
    // Lifted before the view moves, so what the long press has opened is already there by then.
    await finger.up(1);
    await move();
  },
  async drags({ page, finger, at, move }: Hand) {
    // All three places are measured before the press, as the curve may be gone or lie elsewhere
    // once the view has moved.
    const [from, near, to] = [await at(0.25, 0.5), await at(0.4, 0.4), await at(0.6, 0.2)];
    await finger.down(1, from!.x, from!.y);
    await finger.move(1, near!.x, near!.y, 4);
    await move();
    await page.waitForTimeout(DRAWN_MS);
    await finger.move(1, to!.x, to!.y, 4);
    await finger.up(1);
  },
  /** The name has the focus, so that the panel waits for it. */
  async 'drags two points of'({ page, finger, at, move }: Hand) {
    await page.evaluate(() => document.querySelector<HTMLElement>('#sb-title-input')?.focus());
    await move();
    await page.waitForTimeout(DRAWN_MS);
    for (const t of [0.25, 0.75]) {
      // Measured anew for the second point, since the first drag may have had the panel drawn
      // again. With the curve gone there is nothing to drag, which is a good outcome too.
      const from = await at(t, 0.5);
      if (!from) return;
      await finger.down(1, from.x, from.y);
      await finger.move(1, from.x, from.y - 25, 4);
      await finger.up(1);
      await page.waitForTimeout(2 * DRAWN_MS);
    }
  },
} as const;

const readout = (label: string) => `.sb-range-wrap:has([aria-label="${label}"]) .sb-range-value`;
const THINGS: readonly (readonly [Panel, keyof typeof HANDS, string])[] = [
  ['kit', 'presses', '#sb-tab-Kit-more'],
  ['pattern', 'opens', '.kit-pattern-sel'],
  ['pattern', 'opens', '#sb-tab-Pattern-more'],
  ['track', 'opens', '#sb-tab-Track-more'],
  ['track', 'opens', readout('Beats')],
  ['track', 'presses', '.auto-add-btn'],
  ['track', 'drags', '.auto-lane [aria-label=Beats]'],
  ['track', 'opens', '.lane-hdr select-button'],
  ['track', 'holds', '.lane-curve'],
  ['track', 'drags', '.lane-curve'],
  ['track', 'drags two points of', '.lane-curve'],
  ['voice', 'drags two points of', '.env-curve-svg'],
  ['track', 'writes', '#sb-title-input'],
  ['step', 'opens', readout('Velocity')],
];

/** Answers whatever has opened, with something else than it shows. */
const answer = (page: Page, roll: number) =>
  page.evaluate(
    async ([roll, wait]) => {
      const said: string[] = [];
      for (let turn = 1; turn < 5; turn++) {
        const dialog = [...document.querySelectorAll('.knob-dialog-overlay')].at(-1);
        if (!dialog) break;
        const choices = [...dialog.querySelectorAll<HTMLElement>('.sel-dialog-opt:enabled, .manage-label')].filter(
          // Files ask for a disk, dice for luck, and that list is about all patterns.
          ({ textContent }) => !/Load|Save|Export|Random|Manage patterns/.test(textContent),
        );
        for (const field of dialog.querySelectorAll<HTMLInputElement>('input:enabled:not([type=checkbox])')) {
          const number = Number(field.value || Number.NaN);
          // Gives a value other than the one shown: 8 becomes 4, 0.4 becomes 0.65 and 0 becomes
          // 0.25. An empty field or a word is no number and gets an `x` at its end.
          field.value = Number.isNaN(number) ? `${field.value}x` : String(number > 0.5 ? number / 2 : number + 0.25);
          field.dispatchEvent(new Event('input', { bubbles: true }));
        }
        const buttons = dialog.querySelectorAll<HTMLElement>('.knob-dialog-ok, .knob-dialog-btns button');
        // Roll 0.5 in turn 1 gives 498, and of five choices 498 % 5 = 3, the fourth. In turn 2 it
        // is 997 % 5 = 2. Without choices the remainder is NaN, nothing is found there, and the
        // last button is pressed. The same roll picks alike in both plays.
        const press = choices[Math.floor(roll * 997 * turn) % choices.length] ?? buttons[buttons.length - 1];
        said.push(press.textContent);
        press.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
        press.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
        press.click();
        await new Promise((next) => setTimeout(next, wait));
      }
      return said.join(', ');
    },
    [roll, DRAWN_MS] as const,
  );

test('what is open when the view moves on edits what it was opened for, or nothing', {
  timeout: 60_000 * (1 + ROUNDS),
}, async () => {
  const { page, errors } = await openApp({ size: 'phone' });
  await begun(page);
  const finger = await touch(page);
  const random = chance(SEED);
  const scene = await makeScene(page);
  const ways = Object.keys(WAYS);
  const at = (selector: string) => (t: number, v: number) =>
    page.evaluate(
      ([selector, t, v]) => {
        const el = document.querySelector(`#sidebar ${selector}`);
        // Shares count from the plotted area where the thing has one, and otherwise from its own
        // box. `v` grows downwards, unlike the value of a point.
        const box = (el?.querySelector('.auto-curve-bg') ?? el)?.getBoundingClientRect();
        return box ? { x: box.x + box.width * t, y: box.y + box.height * v } : null;
      },
      [selector, t, v] as const,
    );
  /** What the store holds once the hand has done all, `move` or not. */
  const play = async ([panel, does, selector]: (typeof THINGS)[number], roll: number, move: Hand['move']) => {
    await showPanel(page, scene, panel);
    const before = await stored(page, scene);
    await aim(page.locator(`#sidebar ${selector}`).first());
    await HANDS[does]({ page, finger, at: at(selector), move });
    await page.waitForTimeout(DRAWN_MS);
    const said = await answer(page, roll);
    await page.evaluate(async (wait) => {
      (document.activeElement as HTMLElement | null)?.blur();
      // What a drag holds back goes out when it rests.
      await new Promise((next) => setTimeout(next, wait));
    }, 200);
    return { before, said, after: await stored(page, scene) };
  };

  const faults: string[] = [];
  let landed = 0;
  for (const thing of Array.from({ length: ROUNDS }, () => THINGS).flat()) {
    const [way, roll] = [ways[Math.floor(random() * ways.length)], random()];
    // The same hand with the same roll while nothing moves: what this play leaves in the store is
    // the measure for the next one.
    const still = await play(thing, roll, async () => {});
    const moved = await play(thing, roll, () => WAYS[way](page, scene));
    const hit = Object.keys(still.before).filter((part) => moved.after[part] !== still.before[part]);
    // A part may stay as it was, or become what it became without the move. Anything else is
    // wrong: if `lanes of B` changes in the moved play alone, the edit has gone astray.
    const wrong = hit.filter((part) => moved.after[part] !== still.after[part]);
    landed += hit.length - wrong.length;
    const story = `${thing.join(' ')}; ${way}; ${moved.said}`;
    if (process.env.MOVES_TELL) console.log(story, hit, wrong);
    if (wrong.length > 0) faults.push(`${story} => ${wrong.join(', ')}`);
  }
  expect(faults).toEqual([]);
  // If no edit arrived anywhere there would be no faults either, so at least one has to have
  // landed.
  expect(landed).toBeGreaterThan(0);
  expect(errors).toEqual([]);
});
