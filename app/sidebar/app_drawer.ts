// Upright, the sidebar is a drawer over the grid: a handle rides on its edge, and a swipe to the left closes it. Its one
// state is a class on the body; in landscape that class means nothing.

import { clampTo } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { byId, claimTouches, endTyping, tabStops } from '../ui';

/** Pixels sideways up to which a press on the handle is a tap. */
const TAP_SLOP = 8;
/** Pixels after which a press on the panel is judged, once: a close drag, or none of ours. */
const SWIPE_SLOP = 10;

/** What takes sideways drags for itself, and the strip that only scrolls. */
const NO_SWIPE = 'input, select, textarea, button, canvas, svg, a, [contenteditable], .sidebar-gutter';

/** Of the main area; the keyboard beneath stays free. */
const COVERED = '.pads-row, .seq-row';

/** Whether a drag has gone far enough to take the drawer to its other end. */
function carriesDrawer(dx: number, panelWidth: number): boolean {
  return Math.abs(dx) > Math.min(0.3 * panelWidth, 140);
}

/** Follows one finger on `el` from its press on, until it lifts or is taken away. Answers how to let go of it early. */
function follow(
  el: HTMLElement,
  { pointerId }: PointerEvent,
  moved: (event: PointerEvent) => void,
  ended: (event: PointerEvent) => void,
): () => void {
  const onMove = (event: PointerEvent) => event.pointerId === pointerId && moved(event);
  const onEnd = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    letGo();
    ended(event);
  };
  const letGo = () => {
    el.removeEventListener('pointermove', onMove);
    el.removeEventListener('pointerup', onEnd);
    el.removeEventListener('pointercancel', onEnd);
    if (el.hasPointerCapture(pointerId)) el.releasePointerCapture(pointerId);
  };
  el.addEventListener('pointermove', onMove);
  el.addEventListener('pointerup', onEnd);
  el.addEventListener('pointercancel', onEnd);
  return letGo;
}

/** Convenient, and not needed: a pointer that is gone already cannot be captured. */
function capture(el: HTMLElement, { pointerId }: PointerEvent): void {
  try {
    el.setPointerCapture(pointerId);
  } catch {}
}

const isOpen = () => document.body.classList.contains('sidebar-open');
function setOpen(open: boolean): void {
  document.body.classList.toggle('sidebar-open', open);
  byId('sidebar-handle')?.setAttribute('aria-label', open ? 'Close panel' : 'Open panel');
  // The styles glide the rest of the way. A finger that still drags, as when Back closes the panel, has lost its hold.
  for (const part of [byId('sidebar'), byId('sidebar-handle')]) {
    part?.classList.remove('dragging');
    part?.style.removeProperty('transform');
  }
}

/** By another finger. */
const isDragged = (part: HTMLElement) => part.classList.contains('dragging');

export class AppDrawer {
  _openSidebar(this: PelmatraApp): void {
    const panel = byId('sidebar');
    const comes = this.portraitMode && !isOpen();
    setOpen(true);
    // The keys go along, from what it covers.
    if (comes && panel && document.activeElement?.closest(COVERED)) tabStops(panel)[0]?.focus({ preventScroll: true });
  }

  _closeSidebar(this: PelmatraApp): void {
    // Nobody types into what is out of sight.
    if (this._drawerOpen()) endTyping();
    setOpen(false);
  }

  _drawerOpen(this: PelmatraApp): boolean {
    return this.portraitMode && isOpen();
  }

  /** Drawn first: behind the closed drawer the selection may have moved on. */
  _openSidebarPanel(this: PelmatraApp): void {
    this._renderCurrentSidebar();
    this._openSidebar();
  }

  /** Where the panel lies does not matter to its layout width. */
  _drawerPanelWidth(): number {
    return byId('sidebar')?.offsetWidth || window.innerWidth || 1;
  }

  _drawerDragStart(): void {
    byId('sidebar')?.classList.add('dragging');
    byId('sidebar-handle')?.classList.add('dragging');
  }

  /** From minus the panel's width, closed, to 0, open. Nothing once a turn of the device has settled the drag. */
  _drawerDragTo(panelTx: number, panelW: number): void {
    const panel = byId('sidebar');
    const handle = byId('sidebar-handle');
    if (!panel || !isDragged(panel)) return;
    panel.style.transform = `translateX(${panelTx}px)`;
    if (handle) handle.style.transform = `translateY(-50%) translateX(${panelTx + panelW}px)`;
  }

  _drawerSettle(this: PelmatraApp, open: boolean): void {
    if (open) this._openSidebarPanel();
    else this._closeSidebar();
  }

  _bindSidebarHandle(this: PelmatraApp): void {
    const handle = byId('sidebar-handle');
    if (handle) claimTouches(handle, () => isDragged(handle));
    // A key's. All other presses are drags, or none yet.
    handle?.addEventListener('click', ({ detail }) => detail === 0 && this._drawerSettle(!isOpen()));
    handle?.addEventListener('pointerdown', (press) => {
      if (!this.portraitMode || isDragged(handle)) return;
      press.preventDefault();
      capture(handle, press);
      const width = this._drawerPanelWidth();
      const wasOpen = isOpen();
      const rest = wasOpen ? 0 : -width;
      let furthest = 0;
      this._drawerDragStart();
      this._drawerDragTo(rest, width);
      follow(
        handle,
        press,
        ({ clientX }) => {
          const dx = clientX - press.clientX;
          // It comes into sight before it is open.
          if (!wasOpen && furthest <= TAP_SLOP && dx > TAP_SLOP) this._renderCurrentSidebar();
          furthest = Math.max(furthest, Math.abs(dx));
          this._drawerDragTo(clampTo(rest + dx, -width, 0), width);
        },
        ({ clientX, type }) => {
          const dx = clientX - press.clientX;
          if (!isDragged(handle)) return;
          // Taken away: the phone reads it as Back, and says so next.
          if (type === 'pointercancel') return this._drawerSettle(wasOpen);
          const tapped = furthest <= TAP_SLOP;
          const towardsOther = wasOpen ? dx < 0 : dx > 0;
          const turns = tapped || (towardsOther && carriesDrawer(dx, width));
          this._drawerSettle(turns ? !wasOpen : wasOpen);
        },
      );
    });
  }

  /** Bound to the panel itself, past its registry: a redraw in the middle of a swipe must not end it. */
  _bindSidebarCloseSwipe(this: PelmatraApp): void {
    const panel = byId('sidebar');
    if (panel) claimTouches(panel, () => isDragged(panel));
    panel?.addEventListener('pointerdown', (press) => {
      if (
        !this._drawerOpen() ||
        isDragged(panel) ||
        (press.target instanceof Element && press.target.closest(NO_SWIPE))
      )
        return;
      const width = this._drawerPanelWidth();
      let closing = false;
      const letGo = follow(
        panel,
        press,
        (event) => {
          const dx = event.clientX - press.clientX;
          const dy = event.clientY - press.clientY;
          if (!closing) {
            if (Math.abs(dx) < SWIPE_SLOP && Math.abs(dy) < SWIPE_SLOP) return;
            if (dx >= 0 || Math.abs(dx) <= Math.abs(dy)) {
              letGo();
              return;
            }
            closing = true;
            capture(panel, press);
            this._drawerDragStart();
          }
          event.preventDefault();
          this._drawerDragTo(clampTo(dx, -width, 0), width);
        },
        ({ clientX }) => {
          const dx = clientX - press.clientX;
          if (closing && isDragged(panel)) this._drawerSettle(!(dx < 0 && carriesDrawer(dx, width)));
        },
      );
    });
  }
}

installMixin(AppDrawer);
