/**
 * What becomes of the page: hidden, shown again, left. The clean-end mark tells the next start that this run ended
 * well; it stands in local storage because only that can be written in a page's last moment.
 */
import type { Bridge } from './bridge';
import type { Platform } from './platform';

const CLEAN_END = 'pelmatra.cleanEnd';

/** Reads the mark of the run before, once. Where storage is refused every run counts as ended well. */
export function takeCleanEnd(): boolean {
  try {
    const clean = localStorage.getItem(CLEAN_END) !== null;
    localStorage.removeItem(CLEAN_END);
    return clean;
  } catch {
    return true;
  }
}

function markCleanEnd(clean: boolean): void {
  try {
    if (clean) localStorage.setItem(CLEAN_END, '1');
    else localStorage.removeItem(CLEAN_END);
  } catch {
    // Refused storage: nothing to remember.
  }
}

export function followPage(bridge: Bridge, platform: Platform): void {
  let hidden = document.visibilityState === 'hidden';
  const leave = () => {
    markCleanEnd(true);
    bridge.notice('hidden');
  };
  document.addEventListener('visibilitychange', () => {
    const now = document.visibilityState === 'hidden';
    if (now === hidden) return;
    hidden = now;
    if (hidden) return leave();
    markCleanEnd(false);
    bridge.notice('shown');
    platform.fire('resume');
  });
  addEventListener('pagehide', leave);
  addEventListener('pageshow', () => {
    if (document.visibilityState === 'visible') markCleanEnd(false);
  });
}

/** Stands in the browser's history for the app with something to take away: Back leaves this entry, and not the app. */
const INSIDE = 'pelmatra.inside';

export function followBack(platform: Platform): void {
  // Only what a gesture adds is not skipped. After a reload the entry is still there.
  const step = () => {
    if (history.state !== INSIDE) history.pushState(INSIDE, '');
  };
  for (const gesture of ['click', 'keydown'] as const)
    addEventListener(gesture, step, { capture: true, passive: true });
  addEventListener('popstate', () => {
    if (history.state === INSIDE) return;
    if (platform.fire('back')) history.forward();
    else history.back();
  });
}

interface LaunchQueue {
  setConsumer(taken: (launch: { readonly files?: readonly { getFile(): Promise<File> }[] }) => void): void;
}

/** An installed app can be opened with files. The engine keeps them until the view asks, as it does on resume. */
export function takeOpenedFiles(bridge: Bridge, platform: Platform): void {
  const { launchQueue } = globalThis as { launchQueue?: LaunchQueue };
  launchQueue?.setConsumer(async ({ files }) => {
    if (!files?.length) return;
    for (const file of files) {
      const opened = await file.getFile().catch(({ message }: Error) => message);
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
