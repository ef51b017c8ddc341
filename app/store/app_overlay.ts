// Tickets: what an edit on its way will have set, shown until the store's own answer lands. A ticket closes on the
// generation that its edit made, so answers and pulls may come in any order.

import type { TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { snapshotGuard, snapshotGuardOn, unguarded } from './guard';
import { nextFrame } from './next_frame';
import { type OverlayPath, type OverlaySet, overlayApply, overlayRaw, type Ticket } from './overlay';
import { isKitView, patternOfView, type Snapshot } from './views';

const isRecord = (value: unknown): value is object => typeof value === 'object' && value !== null;

export class AppOverlay {
  /** Null when there is nothing to lay the preview over; the edit then shows when its pull lands. */
  _editPreview(this: PelmatraApp, view: string | null, sets: readonly OverlaySet[]): Ticket | null {
    const entry = view === null ? undefined : this._snapCache.get(view);
    if (view === null || !isRecord(entry?.data)) return null;
    const plain: [OverlayPath, unknown][] = [];
    for (const [path, value] of sets) {
      if (!path?.length) return null;
      plain.push([path, overlayRaw(value)]);
    }
    const ticket: Ticket = { view, sets: plain };
    this._overlay.push(ticket);
    this._overlayMoved(view);
    return ticket;
  }

  /** For an edit of the shown pattern's cells that a gesture has drawn already: it previews nothing more. */
  _paintedEdit(this: PelmatraApp, track: TrackId): Ticket | null {
    const view = this._patternView('steps', this._viewPattern);
    if (view === null) return null;
    const ticket: Ticket = { view, sets: [], painted: track };
    this._overlay.push(ticket);
    return ticket;
  }

  /** The store has taken the edit at generation `gen`, or refused it with 0. */
  _editAnswered(this: PelmatraApp, ticket: Ticket, gen: number): void {
    if (ticket.painted) this._forgetRowPainted(ticket.painted);
    if (!this._overlay.includes(ticket)) return;
    if (!(gen > 0)) {
      this._overlayDrop(ticket, true);
      return;
    }
    ticket.gen = gen;
    const landed = this._snapCache.get(ticket.view);
    if (landed && landed.gen >= gen) this._overlayDrop(ticket, false);
  }

  /** A view landed. Unanswered tickets stay: its pull may have been read before their edit. */
  _overlayClose(this: PelmatraApp, view: string, gen: number): void {
    const open = this._overlay.filter((ticket) => ticket.view !== view || ticket.gen === undefined || ticket.gen > gen);
    if (open.length === this._overlay.length) return;
    this._overlay = open;
    this._overlayInvalidate(view);
  }

  /** `repaint` where nothing else will correct what the preview showed. */
  _overlayDrop(this: PelmatraApp, ticket: Ticket | null | undefined, repaint: boolean): void {
    if (!ticket || !this._overlay.includes(ticket)) return;
    this._overlay = this._overlay.filter((other) => other !== ticket);
    this._overlayMoved(ticket.view);
    if (repaint) this._repaintAfterRefusal(ticket.view);
  }

  _overlayMoved(this: PelmatraApp, view: string): void {
    this._overlayInvalidate(view);
    if (view.startsWith('steps:') && this._snapCache.has(view)) {
      this._noteStepSignature(view, this._snapRaw(view as `steps:${string}`));
    }
  }

  /** Forgets only what the view feeds: a dragged knob moves its kit's view at the rate of the finger. */
  _overlayInvalidate(this: PelmatraApp, view: string): void {
    this._overlayShown.delete(view);
    if (isKitView(view)) {
      this._kitsArr = null;
      return;
    }
    const pattern = patternOfView(view);
    if (pattern === null) {
      this._dropComposedSlots();
      return;
    }
    this._songPatternsArr = null;
    this._composedSlots.delete(pattern);
  }

  /** The view's data under its tickets, kept until either moves. */
  _overlayShownOf(
    this: PelmatraApp,
    view: string,
    entry: Snapshot,
  ): { readonly base: unknown; readonly raw: unknown; readonly shown: unknown } {
    const known = this._overlayShown.get(view);
    if (known && known.base === entry.data) return known;
    const data = unguarded(entry.data);
    const tickets = this._overlay.filter((ticket) => ticket.view === view);
    let memo = { base: entry.data, raw: data, shown: entry.data };
    if (tickets.length > 0 && isRecord(data)) {
      const raw = overlayApply(data, tickets);
      memo = { base: entry.data, raw, shown: snapshotGuardOn() ? snapshotGuard(view, raw) : raw };
    }
    this._overlayShown.set(view, memo);
    return memo;
  }

  /** No pull will come to correct a refused preview, since the store did not move. One repaint a frame, for all. */
  _repaintAfterRefusal(this: PelmatraApp, view: string): void {
    const scheduled = this._refusedViews.size > 0;
    this._refusedViews.add(view);
    if (scheduled) return;
    nextFrame(() => {
      const refused = this._refusedViews;
      this._refusedViews = new Set();
      this._reconcileView(refused);
      this._refreshKeyboardSelection();
      this._scheduleSidebarRender();
    });
  }
}

installMixin(AppOverlay);
