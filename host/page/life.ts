/**
 * What becomes of the page: hidden, shown again, left. How this run ends, and whether its start came to rest, is what the
 * next start asks about; it stands in local storage because only that can be written in a page's last moment.
 */
import { attempt } from '../../vocabulary/attempt';
import type { StartPhase } from '../../vocabulary/bridge';
import type { Bridge } from './bridge';
import type { Platform } from './platform';

const CLEAN_END = 'pelmatra.cleanEnd';
/** In ms. Whoever leaves a start later than that, and still sees no project, has given it up. */
const PATIENCE = 15_000;

function markCleanEnd(clean: boolean): void {
  attempt(() => (clean ? localStorage.setItem(CLEAN_END, '1') : localStorage.removeItem(CLEAN_END)));
}

/**
 * A cookie that ends with the browser: a tab that broke leaves it behind. A browser that is quit lets no page say a last
 * word, and that is nobody's fault.
 */
const countedStarts = (): number => Number(/pelmatra\.brokenStarts=(\d)/.exec(document.cookie)?.[1] ?? 0);

function countStarts(count: number): void {
  attempt(() => {
    // biome-ignore lint/suspicious/noDocumentCookie: the asynchronous way may come too late for a tab that is about to break.
    document.cookie = `pelmatra.brokenStarts=${count}; SameSite=Strict`;
  });
}

export class Start {
  /** Whether the run before ended well. Where storage is refused nothing is remembered, and each run counts as such. */
  readonly cleanEnd = attempt(() => localStorage.getItem(CLEAN_END) !== null) ?? true;
  /** How many starts in a row have broken off, or were given up, before all had come to rest. */
  readonly brokenStarts = this.cleanEnd ? 0 : (attempt(countedStarts) ?? 0);
  /** When the engine began to read the project, until that is there. */
  private waitingSince = Infinity;
  /** What this start has made of their number, until it has come to rest. */
  private counted = 0;

  readonly orders = {
    startIs: (phase: StartPhase) => {
      this.waitingSince = phase === 'begun' ? Date.now() : Infinity;
      // After two the engine begins with another project, and the count begins anew.
      if (phase === 'begun') this.counted = (this.brokenStarts % 2) + 1;
      if (phase === 'atRest') this.counted = 0;
      if (phase !== 'in') countStarts(this.counted);
    },
  };

  constructor() {
    this.goesOn();
  }

  goesOn(): void {
    markCleanEnd(false);
    if (this.counted > 0) countStarts(this.counted);
  }

  /** The mark is one for all tabs, and another may take it away again. The number stands. */
  ends(): void {
    if (Date.now() - this.waitingSince >= PATIENCE) return;
    markCleanEnd(true);
    if (this.counted > 0) countStarts(0);
  }
}

export function followPage(bridge: Bridge, platform: Platform, start: Start): void {
  let hidden = document.visibilityState === 'hidden';
  const leave = () => {
    start.ends();
    bridge.notice('hidden', null);
  };
  document.addEventListener('visibilitychange', () => {
    const now = document.visibilityState === 'hidden';
    if (now === hidden) return;
    hidden = now;
    if (hidden) return leave();
    start.goesOn();
    bridge.notice('shown', null);
    platform.fire('resume');
  });
  addEventListener('pagehide', leave);
  addEventListener('pageshow', () => {
    if (document.visibilityState === 'visible') start.goesOn();
  });
}

/** Stands in the browser's history for the app with something to take away: Back leaves this entry, and not the app. */
const INSIDE = 'pelmatra.inside';

/** Where a phone takes a drag for its own way back. */
const EDGE_PX = 40;
const FAR_PX = 40;
/** The browser goes back this soon behind the lift. */
const SWIPED_MS = 1000;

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
