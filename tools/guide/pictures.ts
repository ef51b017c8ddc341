// The pictures of the quick start: cut out of the running app, laid out at their sizes, and marked with fingers, arrows
// and captions. On a phone they are shown at a third of their size, so captions are large.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Locator, Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { passQuickStart } from '../../tests/quick_start';
import { type Fingers, touch } from '../../tests/touch';

/**
 * Exists in the page and not in Node: this line only gives it a type. Functions handed to
 * `evaluate` run in the browser, where nothing else of this module can be reached, so a value like
 * `PAD` has to go along as an argument.
 */
declare const app: PelmatraApp;

const SIZES = {
  upright: { width: 360, height: 640 },
  across: { width: 740, height: 360 },
  /** The smallest type, and yet much on the screen. */
  desk: { width: 890, height: 640 },
  laptop: { width: 1280, height: 800 },
} as const;

/**
 * The app opened afresh for one picture, with what a drawing needs to work it. Places and sizes
 * are in CSS pixels of the app's screen, not of the picture.
 */
interface Stage {
  readonly page: Page;
  readonly fingers: Fingers;
  tap(selector: string): Promise<void>;
  /** A piece of the screen, as a picture that can be placed. */
  cut(from: Box): Promise<string>;
  /**
   * Measured from the corner of the screen, as `cut` wants it. Throws for what is not visible, so
   * a renamed selector stops the run.
   */
  box(of: string | Locator): Promise<Box>;
  /** Selects a track of the demo by its place. */
  track(pad: number): Promise<void>;
  /**
   * Both count from 0. It only says where to look; the step is searched for when the locator is
   * used.
   */
  step(pad: number, at: number): Locator;
}

interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/**
 * `size` is that of the finished file in pixels, and everything in `draw` is placed in it;
 * `screen` is the size at which the app itself runs.
 */
interface Picture {
  readonly size: readonly [width: number, height: number];
  readonly screen: keyof typeof SIZES;
  /** What lies on the picture, as markup. */
  readonly draw: (stage: Stage) => Promise<string>;
}

/**
 * Without a height the picture keeps its proportions. With one it is scaled to fill the box, and
 * what is too much falls off at the right or the bottom.
 */
const place = (src: string, x: number, y: number, width: number, height?: number, look = ''): string =>
  `<img src="${src}" style="left:${x}px;top:${y}px;width:${width}px;${height ? `height:${height}px;` : ''}${look}">`;
const caption = (text: string, x: number, y: number, size: number, anchor = 'middle'): string =>
  `<text x="${x}" y="${y}" font-size="${size}" text-anchor="${anchor}">${text}</text>`;
const finger = (x: number, y: number, size: number, held = false): string =>
  `<circle class="finger" cx="${x}" cy="${y}" r="${size}"/>` +
  (held ? `<circle class="held" cx="${x}" cy="${y}" r="${size * 1.5}"/>` : '');
/**
 * The head is drawn pointing right with its tip at 0,0, then turned and moved to the end of the
 * line. From 434,150 down to 434,210 the turn is 90 degrees, clockwise because y grows downwards.
 */
const arrow = (x1: number, y1: number, x2: number, y2: number, size = 14): string => {
  const turn = (Math.atan2(y2 - y1, x2 - x1) * 180) / Math.PI;
  const head = `M${-size},${-size}L0,0L${-size},${size}`;
  return `<path class="arrow" d="M${x1},${y1}L${x2},${y2}"/><path class="arrow" d="${head}" transform="translate(${x2} ${y2}) rotate(${turn})"/>`;
};
/**
 * The drawing covers the whole picture, one unit a pixel. Later parts lie over earlier ones, so a
 * finger given after its arrow hides the arrow's start.
 */
const marks = (...parts: string[]): string => `<svg>${parts.join('')}</svg>`;

/**
 * The colours and the font are variables of the app's own stylesheets, which `drawPictures` puts
 * in front of these rules.
 */
const LOOK = `
  body { margin: 0; overflow: hidden; background: var(--panel); }
  img { position: absolute; object-fit: cover; object-position: 0 0; }
  svg { position: absolute; inset: 0; width: 100%; height: 100%; }
  text { fill: var(--text); font-family: var(--font); font-weight: 600; font-stretch: 87.5%; }
  .finger { fill: rgb(255 255 255 / 45%); stroke: #fff; stroke-width: 4; }
  .held { fill: none; stroke: #fff; stroke-width: 3; stroke-dasharray: 7 6; }
  .arrow { fill: none; stroke: #fff; stroke-width: 6; stroke-linecap: round; stroke-linejoin: round; }
`;

/**
 * Places in the demo's order of tracks, from 0: six drums come first. They have to follow when the
 * kit gains, loses or moves a track.
 */
const BASS = 6;
const LEAD = 7;
const PAD = 8;

/**
 * Each key is the name of the file and also what the command line asks for.
 */
const PICTURES: Readonly<Record<string, Picture>> = {
  grid_gestures: {
    size: [538, 124],
    screen: 'laptop',
    async draw({ page, fingers, cut, box, step }) {
      await fingers.tap(step(3, 1));
      await page.waitForTimeout(500);
      await fingers.drag(step(3, 3), 90, 0);
      await page.waitForTimeout(500);
      await fingers.tap(step(3, 7));
      await page.waitForTimeout(500);
      const { x, y } = await box(step(3, 0));
      // The cut begins 2 pixels outside the first step. Its 346 by 50 become 538 by 78, from 44
      // down to 122 of the 124 there are. The marks stand at fixed places, so another cut or scale
      // means moving them.
      return (
        place(await cut({ x: x - 2, y: y - 2, width: 346, height: 50 }), 0, 44, 538) +
        marks(
          caption('Tap', 102, 30, 26),
          finger(114, 96, 13),
          caption('Drag', 302, 30, 26),
          arrow(245, 96, 350, 96, 10),
          finger(245, 96, 13),
          caption('Hold', 500, 30, 26),
          finger(508, 94, 12, true),
        )
      );
    },
  },

  sidebar_tour: {
    size: [1280, 294],
    screen: 'desk',
    async draw({ page, tap, track, step, fingers, cut, box }) {
      const pieces: string[] = [];
      const look = async (title: string) => {
        await page.waitForTimeout(500);
        const { x, y, width } = await box('#sidebar');
        // Each look adds two pieces, so half their number is how many came before: 0, 323, 646 and
        // 969, and the last ends at 969 + 311 = 1280. The looks must therefore run one after
        // another.
        const at = (pieces.length / 2) * 323;
        pieces.push(
          place(await cut({ x, y, width, height: 178 }), at, 60, 311),
          marks(caption(title, at + 155, 44, 42)),
        );
      };
      await tap('.kp-edit-proj');
      await look('Project');
      await tap('.kp-edit-pat');
      await look('Pattern');
      await track(BASS);
      await look('Track');
      await fingers.tap(step(BASS, 4));
      await look('Step');
      return pieces.join('');
    },
  },

  keyboard: {
    size: [1280, 242],
    screen: 'desk',
    async draw({ page, track, step, fingers, cut, box }) {
      // Cuts the track's button and the keyboard separately and puts one under the other, leaving
      // out what lies between them on the screen.
      const half = async (left: number, title: string, pad: number) => {
        await page.waitForTimeout(600);
        const name = await box(page.locator('.seq-pad-btn').nth(pad));
        const keys = await box('.kb-keys');
        return (
          place(await cut({ x: name.x - 2, y: name.y - 2, width: 560, height: name.height + 4 }), left, 54, 632) +
          place(await cut({ x: keys.x, y: keys.y, width: 560, height: keys.height }), left, 108, 632) +
          marks(caption(title, left + 4, 38, 40, 'start'))
        );
      };
      await track(PAD);
      const key = await box('.kb-keys');
      // The finger stays down until the cuts are made, so that they show the keyboard while a key
      // is held.
      await fingers.down(1, key.x + 0.235 * key.width, key.y + 0.8 * key.height);
      const play = await half(0, 'Track: keys play it', PAD);
      await fingers.up(1);
      await fingers.tap(step(PAD, 0));
      return play + (await half(648, 'Step: keys are its notes', PAD));
    },
  },

  orientation: {
    size: [690, 690],
    screen: 'across',
    async draw({ page, cut }) {
      const across = await cut({ x: 0, y: 0, ...SIZES.across });
      // The same page is resized, not opened again, and gets longer than usual to lay itself out.
      await page.setViewportSize(SIZES.upright);
      await page.waitForTimeout(1500);
      const upright = await cut({ x: 0, y: 0, ...SIZES.upright });
      const device = 'border:9px solid #59666a;border-radius:26px;';
      return (
        place(across, 6, 6, 600, 292, device) +
        place(upright, 372, 132, 300, 533, device) +
        marks('<path class="arrow" d="M120,380A190,190 0 0 0 300,560"/>', arrow(296, 559, 306, 560, 20))
      );
    },
  },

  knobs: {
    size: [936, 387],
    screen: 'upright',
    async draw({ page, track, cut, box }) {
      // As it looks to someone with a controller.
      await page.evaluate(() => {
        // Replaces three methods of this page's app with fixed answers, before the sidebar is
        // opened and cut. The page is thrown away afterwards, so no other picture is affected.
        Object.assign(app, { _midiInOn: () => true, _midiInSelected: () => true, _midiInNone: () => false });
      });
      await track(BASS);
      await page.evaluate(() => app._openSidebar());
      await page.waitForTimeout(600);
      const knob = page.locator('#sidebar .knob-wrap:visible').first();
      await knob.scrollIntoViewIfNeeded();
      const { x, y, width, height } = await box(knob);
      // Wide enough for two knobs side by side, and cut before the double click, as the dialog may
      // cover them.
      const row = await cut({ x: x - 4, y: y - 4, width: 2 * width + 12, height: height + 8 });
      await knob.dblclick();
      await page.waitForTimeout(300);
      const dialog = await box('#knob-value-dialog .knob-dialog-box');
      // The dialog fits into 486 by 363 whatever its shape. One of 300 by 300 is shown 363 wide
      // and starts at 440 + 61.5; one of 400 by 200 would be held at 486.
      const shown = Math.min(486, (363 * dialog.width) / dialog.height);
      return (
        place(row, 0, 40, 420) +
        place(await cut(dialog), 440 + (486 - shown) / 2, 12, shown) +
        marks(arrow(104, 130, 104, 66), arrow(104, 150, 104, 214), finger(104, 140, 24))
      );
    },
  },

  mute_solo: {
    size: [580, 270],
    screen: 'desk',
    async draw({ page, cut, box }) {
      await page.evaluate(() => {
        const tracks = app._snapPads();
        app._togglePadFlag(tracks[1].id, 'muted', 'togglePadMuted');
        app._togglePadFlag(tracks[2].id, 'soloed', 'togglePadSoloed');
      });
      await page.waitForTimeout(800);
      const { x, y } = await box(page.locator('.seq-pad-btn').nth(1));
      // Starts at the second track's button and reaches down over the third, so the muted and the
      // soloed one stand beside their captions.
      return (
        place(await cut({ x: x - 2, y: y - 2, width: 86, height: 77 }), 0, 0, 301) +
        marks(caption('Muted', 340, 84, 46, 'start'), caption('Solo', 340, 218, 46, 'start'))
      );
    },
  },

  modulators: {
    size: [750, 480],
    screen: 'upright',
    async draw({ page, track, cut, box }) {
      await track(LEAD);
      await page.evaluate(() => app._openSidebar());
      await page.waitForTimeout(600);
      const first = page.locator('#sidebar :text-is("LFO 1")').first();
      await first.evaluate((heading) => heading.scrollIntoView({ block: 'center' }));
      await page.waitForTimeout(300);
      // Measured only after scrolling, which moves the heading.
      const { y } = await box(first);
      return place(await cut({ x: 16, y: y - 8, width: 320, height: 205 }), 0, 0, 750);
    },
  },

  automation: {
    size: [853, 332],
    screen: 'across',
    async draw({ page, track, cut, box }) {
      await page.evaluate(() => app._navigateToSlot(1));
      await page.waitForTimeout(800);
      await track(PAD);
      await page.evaluate((pad) => {
        const track = app._snapPads()[pad].id;
        // Needs a track with a lane, or `lane.id` below throws. The demo's Pad has one in both
        // patterns.
        const lane = app._trackOf(pad).automation[0];
        app._enterAutomationEdit(track, lane.id);
      }, PAD);
      await page.waitForTimeout(600);
      const { x, y, width, height } = await box('.auto-main-wrap');
      return (
        place(await cut({ x, y, width: width - 30, height }), 0, 0, 853, 332) +
        marks(arrow(434, 150, 434, 210), finger(434, 96, 22))
      );
    },
  },

  step_override: {
    size: [825, 380],
    screen: 'desk',
    async draw({ page, tap, fingers, step, cut }) {
      await fingers.tap(step(2, 2));
      await page.waitForTimeout(600);
      await tap('#sidebar .sb-hdr-led');
      await page.waitForTimeout(600);
      return place(await cut({ x: 0, y: 30, width: 500, height: 230 }), 0, 0, 825);
    },
  },

  graph: {
    size: [1066, 380],
    screen: 'desk',
    async draw({ page, track, cut, box }) {
      await track(BASS);
      await page.evaluate(() => app._toggleVoiceGraph());
      await page.waitForTimeout(4000);
      return place(await cut(await box('.auto-main-wrap')), 0, 0, 1066);
    },
  },
};

/**
 * Every picture gets a context of its own, so mutes, edits and replaced methods do not reach the
 * next one. The app counts as ready once a step stands in an area that is no longer pending.
 */
async function stage(browser: Browser, url: string, screen: keyof typeof SIZES): Promise<Stage> {
  const context = await browser.newContext({ viewport: SIZES[screen], hasTouch: true, deviceScaleFactor: 3 });
  const page = await context.newPage();
  await passQuickStart(page);
  await page.goto(url);
  await page.waitForSelector('#steps-area:not(.steps-area-pending) .seq-step');
  await page.waitForTimeout(500);
  const fingers = await touch(page);
  const box: Stage['box'] = async (of) => {
    const found = await (typeof of === 'string' ? page.locator(of).first() : of).boundingBox();
    if (!found) throw new Error(`${of} is not on the screen`);
    return found;
  };
  return {
    page,
    fingers,
    box,
    tap: (selector) => fingers.tap(page.locator(selector).first()),
    async track(pad) {
      await page.evaluate((at) => app._selectPad(app._snapPads()[at].id), pad);
      await page.waitForTimeout(500);
    },
    step: (pad, at) => page.locator('.seq-pad-row').nth(pad).locator(`.seq-step[data-step="${at}"]`),
    // Taken at three times the size, so 346 pixels of screen give 1038 and stay sharp when
    // enlarged to 538. As a data URL the cut outlives the page it came from.
    cut: async (clip) => `data:image/png;base64,${(await page.screenshot({ clip })).toString('base64')}`,
  };
}

/**
 * Draws in two rounds: the app is worked and cut on one page, then the pieces are laid out on a
 * second, whose screenshot is the file. An empty `wanted` means all pictures; a name that is not
 * in the list is passed over silently.
 */
export async function drawPictures(browser: Browser, url: string, folder: string, wanted: string[]): Promise<void> {
  for (const [name, { size, screen, draw }] of Object.entries(PICTURES)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue;
    const on = await stage(browser, url, screen);
    // Has to be read before the context closes; the second page gets its colours and font from
    // these links.
    const styles = await on.page.$$eval('link[rel="stylesheet"]', (links) =>
      links.map((link) => link.outerHTML).join(''),
    );
    const content = await draw(on);
    await on.page.context().close();

    const [width, height] = size;
    const sheet = await browser.newPage({ viewport: { width, height } });
    // The page is answered from here and not by the server, yet under the app's address, so that
    // relative links to stylesheets still lead there.
    await sheet.route('**/picture.html', (route) =>
      route.fulfill({ contentType: 'text/html', body: `<!doctype html>${styles}<style>${LOOK}</style>${content}` }),
    );
    await sheet.goto(new URL('picture.html', url).href);
    // Otherwise the captions could be caught in a substitute font.
    await sheet.evaluate(() => document.fonts.ready);
    const png = await sheet.screenshot();
    await sheet.close();
    writeFileSync(join(folder, `${name}.png`), png);
    console.log(`${name}.png  ${(png.length / 1000).toFixed(0)} kB`);
  }
}
