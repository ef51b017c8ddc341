/** Opens the built app in Chromium as a person would: with fingers, at a size, on a fresh profile. */
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, inject } from 'vitest';
import { passQuickStart } from './quick_start';

/**
 * What the browser goes without. The suggestions of its address bar are pages of their own, which every window opened anew:
 * half the work of a start. A list replaces the driver's own, which is the rest of it.
 */
const LEFT_OUT = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
];

let browser: Promise<Browser> | undefined;

export function launch(): Promise<Browser> {
  browser ??= chromium.launch({
    executablePath: process.env.CHROMIUM || '/usr/bin/chromium',
    args: [
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-quic',
      `--disable-features=${LEFT_OUT}`,
      // Another machine, to the browser: what it serves over plain HTTP is not secure.
      '--host-resolver-rules=MAP another.test localhost',
    ],
  });
  return browser;
}

/** A page left open goes on painting and computing sound beside the next test. */
const opened = new Set<BrowserContext>();
afterEach(async () => {
  const contexts = [...opened];
  opened.clear();
  await Promise.all(contexts.map((context) => context.close()));
});

afterAll(async () => {
  await (await browser)?.close();
  browser = undefined;
});

export const SIZES = {
  phone: { width: 412, height: 915 },
  smallPhone: { width: 360, height: 640 },
  landscape: { width: 915, height: 412 },
  tablet: { width: 800, height: 1280 },
  laptop: { width: 1280, height: 800 },
} as const;

export interface Opened {
  page: Page;
  context: BrowserContext;
  /** Uncaught errors and console errors of the page, in order. */
  errors: string[];
}

export interface OpenOptions {
  size?: keyof typeof SIZES;
  /** Runs in the page before any script of it. */
  before?: () => void;
  context?: BrowserContext;
  /** Leaves it to the app to offer its quick start. */
  quickStart?: boolean;
}

/** The app's workers begin with this code. */
export function inWorkers(context: BrowserContext, code: string): Promise<unknown> {
  return context.route('**/assets/worker-*.js', async (route) => {
    const answer = await route.fetch();
    await route.fulfill({ response: answer, body: `${code}\n${await answer.text()}` });
  });
}

/** The project has come in and has opened its first track: from here on the panel is the player's. */
export async function begun(page: Page): Promise<void> {
  await page.waitForSelector('#steps-area:not(.steps-area-pending) :is(.seq-pad-row, .seq-empty)');
  await page.waitForFunction(() => app?._bootSidebarPending === false);
}

/** A page on the served app; a context handed in keeps what an earlier page stored. */
export async function openApp(options: OpenOptions = {}): Promise<Opened> {
  const viewport = SIZES[options.size ?? 'phone'];
  const context = options.context ?? (await (await launch()).newContext({ viewport, hasTouch: true }));
  opened.add(context);
  const page = await context.newPage();
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(String(error)));
  page.on('console', (message) => {
    if (message.type() === 'error') errors.push(message.text());
  });
  if (!options.quickStart) await passQuickStart(page);
  if (options.before) await page.addInitScript(options.before);
  await page.goto(inject('origin'));
  return { page, context, errors };
}
