/**
 * What becomes of the page: hidden, shown again, left. How this run ends, and whether its start came to rest, is what the
 * next start asks about; it stands in local storage because only that can be written in a page's last moment.
 */
import { attempt } from '../../vocabulary/attempt';
import type { Bridge } from './bridge';
import type { Platform } from './platform';

const CLEAN_END = 'pelmatra.cleanEnd';

function markCleanEnd(clean: boolean): void {
  attempt(() => (clean ? localStorage.setItem(CLEAN_END, '1') : localStorage.removeItem(CLEAN_END)));
}

/** A cookie that ends with the browser, which lets no page say a last word when it is quit: that is nobody's fault. */
const brokenStarts = (): number => Number(/pelmatra\.brokenStarts=(\d+)/.exec(document.cookie)?.[1] ?? 0);

function markBrokenStarts(count: number): void {
  attempt(() => {
    // biome-ignore lint/suspicious/noDocumentCookie: the asynchronous way may come too late for a tab that is about to break.
    document.cookie = `pelmatra.brokenStarts=${count}; SameSite=Strict`;
  });
}

/** A page that is hidden may end at any time, and one that is left has ended well, however long its start has taken. */
export class Start {
  /** Whether the run before ended well. Where storage is refused nothing is remembered, and each run counts as such. */
  get cleanEnd(): boolean {
    return attempt(() => localStorage.getItem(CLEAN_END) !== null) ?? true;
  }
  /** How many starts in a row have broken off before all had come to rest. */
  get brokenStarts(): number {
    return attempt(brokenStarts) ?? 0;
  }
  /** Their number if this one breaks off too, while that can be. */
  private counted = 0;
  private isShown = false;
  /** Another tab has the project, and its run is what counts. */
  private isOver = false;

  readonly orders = {
    countStarts: (broken: number) => {
      this.counted = broken;
      if (this.isShown || !broken) markBrokenStarts(broken);
    },
  };

  goesOn(): void {
    if (this.isOver) return;
    this.isShown = true;
    markCleanEnd(false);
    if (this.counted) markBrokenStarts(this.counted);
  }

  ends(): void {
    if (this.isOver) return;
    this.isShown = false;
    markCleanEnd(true);
    if (this.counted) markBrokenStarts(0);
  }

  passesOn(): void {
    this.isOver = true;
  }
}

export function followPage(bridge: Bridge, platform: Platform, start: Start): void {
  let hidden = document.visibilityState === 'hidden';
  let begun = false;
  const show = () => {
    // What the run before has left is known only now: it may have been another tab's, and last until this one is looked at.
    if (!begun) {
      const { cleanEnd, brokenStarts } = start;
      bridge.notice('start', { cleanEnd, brokenStarts, base: document.baseURI });
    }
    begun = true;
    start.goesOn();
  };
  if (!hidden) show();
  const leave = () => {
    start.ends();
    bridge.notice('hidden', null);
  };
  document.addEventListener('visibilitychange', () => {
    const now = document.visibilityState === 'hidden';
    if (now === hidden) return;
    hidden = now;
    if (hidden) return leave();
    show();
    bridge.notice('shown', null);
    platform.fire('resume');
  });
  addEventListener('pagehide', leave);
  addEventListener('pageshow', () => {
    if (document.visibilityState === 'visible') show();
  });
}

/** Stands in the browser's history for the app with something to take away: Back leaves this entry, and not the app. */
const INSIDE = 'pelmatra.inside';

/** Where a phone takes a drag for its own way back. */
const EDGE_PX = 40;
const FAR_PX = 40;
/** The browser goes back this soon behind the lift. */
const SWIPED_MS = 200;

/** Whether the browser may scroll sideways from there. Where it may not, it makes no swipe of a drag. */
function scrollsSideways(target: EventTarget): boolean {
  for (let at = target instanceof Element ? target : null; at; at = at.parentElement) {
    if (/^(none|pan-y)$/.test(getComputedStyle(at).touchAction)) return false;
  }
  return true;
}

/**
 * Tells whether a finger has just been drawn sideways over the page. Past the end of what it scrolls some browsers take that
 * for the way back, whatever the styles say.
 */
function followSwipes(): () => boolean {
  /** Where each finger came down that may still become a swipe. */
  const landed = new Map<number, { readonly x: number; readonly y: number }>();
  let at = Number.NEGATIVE_INFINITY;
  const options = { capture: true, passive: true };
  const begin = ({ changedTouches }: TouchEvent) => {
    for (const { identifier, clientX: x, clientY: y } of changedTouches) {
      if (x > EDGE_PX && x < innerWidth - EDGE_PX) landed.set(identifier, { x, y });
    }
  };
  const follow = ({ changedTouches }: TouchEvent) => {
    for (const { identifier, clientX, clientY, target } of changedTouches) {
      const from = landed.get(identifier);
      const far = from ? Math.abs(clientX - from.x) : 0;
      if (!from || far <= FAR_PX || far < Math.abs(clientY - from.y)) continue;
      if (scrollsSideways(target)) at = performance.now();
      else landed.delete(identifier);
    }
  };
  const end = (event: TouchEvent) => {
    follow(event);
    for (const { identifier } of event.changedTouches) landed.delete(identifier);
  };
  addEventListener('touchstart', begin, options);
  addEventListener('touchmove', follow, options);
  for (const name of ['touchend', 'touchcancel'] as const) addEventListener(name, end, options);
  return () => performance.now() - at < SWIPED_MS;
}

export function followBack(platform: Platform): void {
  // Only what a gesture adds is not skipped. After a reload the entry is still there.
  const step = () => {
    if (history.state !== INSIDE) history.pushState(INSIDE, '');
  };
  for (const gesture of ['click', 'keydown', 'touchend'] as const)
    addEventListener(gesture, step, { capture: true, passive: true });
  const hasSwiped = followSwipes();
  addEventListener('popstate', () => {
    if (history.state === INSIDE) return;
    if (hasSwiped() || platform.fire('back')) history.forward();
    else history.back();
  });
}

interface LaunchedFile {
  readonly name: string;
  getFile(): Promise<File>;
}

interface LaunchQueue {
  setConsumer(taken: (launch: { readonly files?: readonly LaunchedFile[] }) => void): void;
}

/** An installed app can be opened with files. The engine keeps them until the view asks, as it does on resume. */
export function takeOpenedFiles(bridge: Bridge, platform: Platform): void {
  const { launchQueue } = globalThis as { launchQueue?: LaunchQueue };
  launchQueue?.setConsumer(async ({ files }) => {
    if (!files?.length) return;
    for (const file of files) {
      const opened = await file.getFile().catch(({ message }: Error) => `Could not read "${file.name}": ${message}`);
      bridge.notice('openedWith', opened);
    }
    platform.fire('resume');
  });
}

/** A long press opens the browser's menu and cancels the touch: holds would die. Text keeps its menu. */
export function keepHolds(): void {
  addEventListener('contextmenu', (event) => {
    const target = event.target instanceof Element ? event.target : null;
    if (target?.closest('input, textarea, [contenteditable]')) return;
    if (target && getComputedStyle(target).userSelect === 'text') return;
    event.preventDefault();
  });
}

/**
 * A browser may put a page that was left to sleep, to show it again at "Back". An engine that slept would keep the
 * project's file, and with a write under way the whole storage, from the page that comes next. So it ends, before anybody
 * else who hears of the leaving can begin another write, and a page that is shown again starts anew.
 */
export function endWhenLeft(engine: Worker): void {
  addEventListener('pagehide', ({ persisted }) => persisted && engine.terminate());
  addEventListener('pageshow', ({ persisted }) => persisted && location.reload());
}
