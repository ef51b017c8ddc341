// The quick start: a few pages to leaf through, in a dialog of its own.

import { installMixin, type PelmatraApp } from '../shell/app';
import { claimTouches, createEl, eventManager, textEl } from '../ui';

declare global {
  /** The packaged pages, in order, where the build has them. */
  var QUICK_START_PAGES: readonly string[] | undefined;
}

/** The least sideways travel that turns a page, in pixels. */
export const QS_SWIPE_PX = 40;
/** The styles slide as long, in milliseconds. */
export const QS_TURN_MS = 260;

export class AppQuickStart {
  /**
   * Without the global the list is empty: the turner then makes no dots, and page 0 falls back to
   * the plain heading.
   */
  _quickStartPages(): readonly string[] {
    return globalThis.QUICK_START_PAGES ?? [];
  }

  /**
   * Appends a new block on each call and leaves earlier ones in place; taking the old one away is
   * up to the caller.
   */
  _renderQuickStart(this: PelmatraApp, container: HTMLElement, page = 0): HTMLElement {
    const block = createEl('div', { class: 'quick-start' }, container);
    const markup = this._quickStartPages()[page];
    if (markup) block.innerHTML = markup;
    else textEl('h2', '', 'Pelmatra', block);
    return block;
  }

  async _openQuickStartDialog(this: PelmatraApp): Promise<void> {
    // Made outside the dialog's body, so that its state can still be read once the dialog has
    // closed, by whatever way.
    const hide = createEl('input', { type: 'checkbox', id: 'qs-hide-chk' });
    hide.checked = this.hideQuickStart;
    await this._openDialog<void>({
      buttons: [],
      cancel: undefined,
      body: (box, close) => {
        box.classList.add('quick-start-dialog');
        box.setAttribute('aria-label', 'Quick help');
        const pane = createEl('div', { class: 'quick-start-pane' }, box);
        const dots = createEl('div', { class: 'quick-start-dots' }, box);
        new PageTurner(this, pane, dots);
        // Listens on the pane because the page blocks are replaced at each turn. `closest` also
        // catches a click on an element inside the link.
        eventManager.on(pane, 'click', (event) => {
          if (!(event.target instanceof Element && event.target.closest('a[href="#help"]'))) return;
          event.preventDefault();
          close();
          this._showHelp();
        });
        const foot = createEl('div', { class: 'quick-start-foot' }, box);
        const label = createEl('label', { for: hide.id }, foot);
        label.append(hide, 'Do not show this again');
        const done = createEl('button', { type: 'button', class: 'knob-dialog-btn knob-dialog-ok' }, foot);
        done.textContent = 'Close';
        eventManager.on(done, 'click', () => close());
      },
    });
    if (hide.checked === this.hideQuickStart) return;
    this.hideQuickStart = hide.checked;
    this._savePrefs();
  }
}

/** Which page is up, and every way to another: a dot, or a finger's swipe. */
class PageTurner {
  private readonly dots: readonly HTMLElement[];
  /**
   * -1 matches no page, so the first `show(0)` is not dismissed as already up.
   */
  private shown = -1;
  private block: HTMLElement | null = null;
  private swipe: { readonly id: number; readonly x: number; readonly y: number } | null = null;

  constructor(
    private readonly view: PelmatraApp,
    private readonly pane: HTMLElement,
    row: HTMLElement,
  ) {
    this.dots = view._quickStartPages().map((_, page) => {
      const dot = createEl(
        'button',
        { type: 'button', class: 'quick-start-dot', 'aria-label': `Page ${page + 1}` },
        row,
      );
      eventManager.on(dot, 'click', () => this.show(page));
      return dot;
    });
    // With one page or none there is nothing to pick. The dots stay in the array, so `show` can go
    // on marking them.
    if (this.dots.length < 2) row.remove();
    eventManager.on(pane, 'pointerdown', ({ pointerId, pointerType, clientX, clientY }) => {
      // A mouse selects text.
      if (pointerType !== 'mouse') this.swipe = { id: pointerId, x: clientX, y: clientY };
    });
    eventManager.on(pane, 'pointerup', (event) => this.lift(event));
    // The browser scrolls instead.
    eventManager.on(pane, 'pointercancel', () => {
      this.swipe = null;
    });
    claimTouches(pane, ({ touches: [finger] }) => this.isSideways(finger));
    this.show(0);
  }

  /**
   * Looser than the test at the lift: 50 px across and 30 down counts as sideways here, yet turns
   * no page, since 50 is less than twice 30.
   */
  private isSideways({ clientX, clientY }: Touch): boolean {
    return this.swipe !== null && Math.abs(clientX - this.swipe.x) > Math.abs(clientY - this.swipe.y);
  }

  /**
   * A second finger replaces the first in `swipe`, so the first one's lift is ignored by its id.
   * For example, 60 px to the left with 20 down passes both limits and shows the next page.
   */
  private lift({ pointerId, clientX, clientY }: PointerEvent): void {
    const from = this.swipe;
    if (from?.id !== pointerId) return;
    this.swipe = null;
    const dx = clientX - from.x;
    if (Math.abs(dx) < QS_SWIPE_PX || Math.abs(dx) < 2 * Math.abs(clientY - from.y)) return;
    this.show(this.shown + (dx < 0 ? 1 : -1));
  }

  private show(wanted: number): void {
    // Swiping on from the last of six pages asks for 6, is held to 5, and ends at the next line as
    // no change.
    const page = Math.max(0, Math.min(wanted, this.dots.length - 1));
    if (page === this.shown) return;
    const way = page > this.shown ? 'next' : 'prev';
    const left = this.block;
    // Must come before the scroll is reset below, as `leave` reads the pane's scroll position. The
    // first page has nothing to replace and so appears without a slide.
    if (left) this.leave(left, way);
    this.block = this.view._renderQuickStart(this.pane, page);
    if (left) this.block.classList.add(`qs-enter-${way}`);
    this.pane.scrollTop = 0;
    // `shown` still names the old page here; at the first call it is -1, which finds no dot.
    this.dots[this.shown]?.classList.remove('active');
    this.dots[this.shown]?.removeAttribute('aria-current');
    this.dots[page]?.classList.add('active');
    this.dots[page]?.setAttribute('aria-current', 'page');
    this.shown = page;
  }

  /** The page slides out from where the reader had scrolled it to. */
  private leave(block: HTMLElement, way: 'next' | 'prev'): void {
    // A pane scrolled down by 120 px gives -120px, which makes up for `show` setting the scroll
    // back to 0.
    block.style.top = `${-this.pane.scrollTop}px`;
    // A page left soon after it came may still carry its entering class.
    block.classList.remove('qs-enter-next', 'qs-enter-prev');
    block.classList.add('qs-leaving', `qs-leave-${way}`);
    block.setAttribute('aria-hidden', 'true');
    block.addEventListener('animationend', () => block.remove());
    // In case `animationend` never fires, as when no animation runs: after 360 ms the block goes
    // anyway. Removing it twice does no harm.
    setTimeout(() => block.remove(), QS_TURN_MS + 100);
  }
}

installMixin(AppQuickStart);
