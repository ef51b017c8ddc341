// The lists of tracks, patterns and kits: a tap picks, a drag by the grip moves, the bin deletes. Every gesture goes to
// the store at once, and names what this list drew by id: the project may have moved on beneath it.

import type { KitId, PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { patternLabel } from '../store/compose';
import {
  addDialogButtons,
  arrowsMoveFocus,
  attachListReorder,
  beginOnce,
  byId,
  centreRow,
  createEl,
  eventManager,
  listDialog,
  midiPatternAddress,
  textEl,
  whenFree,
  wireDialogDismiss,
} from '../ui';
import type { Move } from './app_arrangement';

export interface ManageRow<Id extends string> {
  readonly id: Id;
  readonly label: string;
  /** On the screen. */
  readonly current: boolean;
  /** Under the transport. */
  readonly playing?: boolean;
  /** Short, beside the name. */
  readonly badge?: string;
  readonly onDelete?: () => unknown;
}

export interface ManageList<Id extends string> {
  readonly title: string;
  /** Tells the list apart for whoever repaints its marks. */
  readonly list?: string;
  readonly rows: readonly ManageRow<Id>[];
  readonly onMove: (move: Move<Id>) => void;
  readonly onPick: (id: Id) => unknown;
  readonly onNew?: () => unknown;
  /** Draws the same list again, from what the store holds by then. */
  readonly reopen: () => void;
}

const LIST_ID = 'list-reorder-dialog';

export class AppManageLists {
  _openListReorderDialog<Id extends string>(this: PelmatraApp, options: ManageList<Id>): HTMLElement {
    const { title, list: kind, rows, onMove, onPick, onNew, reopen } = options;
    const scrolled = byId(LIST_ID)?.querySelector('.sel-dialog-list')?.scrollTop;
    closeList();
    const { overlay, box, list } = listDialog(LIST_ID, title);
    if (kind) overlay.dataset.list = kind;
    /** Closes first: what follows may rebuild the list, or ask a question. */
    const leaveFor =
      (run: () => unknown = () => {}) =>
      () => {
        closeList();
        run();
      };
    list.append(...manageRows(rows));

    const idAt = (place: number) =>
      ((list.children[place] as HTMLElement | undefined)?.dataset.id ?? null) as Id | null;
    let moves = 0;
    /** Not from under a finger, and only for the newest move: an earlier one would draw the order from before it. */
    const redraw = (move: number) =>
      whenFree(list, () => {
        if (byId(LIST_ID) !== overlay || move !== moves) return;
        reopen();
      });
    const move = (_from: number, to: number) => {
      const id = idAt(to);
      if (!id) return;
      const mine = ++moves;
      onMove({ id, before: idAt(to + 1) });
      this._afterStoreReconcile(() => redraw(mine));
    };
    const pick = (place: number) => {
      const id = idAt(place);
      if (id) leaveFor(() => onPick(id))();
    };
    eventManager.on(list, 'click', (event) => {
      const bin = (event.target as Element).closest('.manage-del');
      const id = bin?.closest<HTMLElement>('.manage-row')?.dataset.id;
      if (!id) return;
      // It is no pick of the row.
      event.stopImmediatePropagation();
      const remove = rows.find((row) => row.id === id)?.onDelete;
      leaveFor(() => beginOnce(`Delete ${id}`, () => remove?.()))();
    });
    attachListReorder(list, '.manage-row', move, pick, '.manage-row');
    arrowsMoveFocus(box, '.manage-row');
    eventManager.on(list, 'keydown', ({ key, target }) => {
      if (key === 'Enter' && target instanceof HTMLElement && target.matches('.manage-row')) target.click();
    });

    if (onNew) addDialogButtons(box, [{ label: 'New', press: leaveFor(onNew) }]);
    addDialogButtons(box, [{ label: 'Close', press: closeList }]);
    document.body.append(overlay);
    wireDialogDismiss(overlay, closeList);
    const shown = list.querySelector<HTMLElement>('.manage-row-current') ?? list.querySelector('.manage-row-playing');
    (shown ?? box).focus({ preventScroll: true });
    if (scrolled !== undefined) list.scrollTop = scrolled;
    else if (shown) centreRow(list, shown);
    return overlay;
  }

  /** Of the tracks that the pattern plays which it is opened over. */
  _openTrackList(this: PelmatraApp, pattern = this._viewPattern): void {
    const pads = this._kitOf(pattern)?.pads;
    if (!pads) return;
    this._openListReorderDialog<TrackId>({
      title: 'Manage tracks',
      rows: pads.map(({ id, name }, at) => ({
        id,
        label: name || this._unnamedTrackLabel(at),
        current: id === this._selTrack,
        onDelete: () => this._deleteTrack(id),
      })),
      onMove: (move) => this._movePadInKit(move),
      onPick: (track) => {
        if (this._viewedPos(track) !== null || this._showTrackIn(pattern, track)) this._goToTrack(track);
      },
      onNew: () => this._addTrack(pattern),
      reopen: () => this._openTrackList(pattern),
    });
  }

  _openPatternList(this: PelmatraApp): void {
    // What a MIDI master sends to select the pattern, where one may.
    const addressed = Boolean(this.midiProgramChangeInId);
    this._openListReorderDialog<PatternId>({
      title: 'Manage patterns',
      list: 'patterns',
      rows: this._snapMeta().slots.map((pattern, at) => ({
        id: pattern.id,
        label: patternLabel(pattern, at),
        ...this._patternListMarks(pattern.id),
        badge: addressed ? midiPatternAddress(at) : undefined,
        onDelete: () => this._confirmDeletePattern(pattern.id),
      })),
      onMove: (move) => this._movePattern(move),
      onPick: (pattern) => this._selectSongPattern(pattern),
      onNew: () => this._newPatternDialog(),
      reopen: () => this._openPatternList(),
    });
  }

  /** Of the kits for the pattern that it is opened over. */
  _openKitList(this: PelmatraApp, pattern = this._viewPattern): void {
    if (!pattern) return;
    const shown = this._kitOf(pattern)?.id;
    this._openListReorderDialog<KitId>({
      title: 'Manage kits',
      rows: this.kits.map((kit) => ({
        id: kit.id,
        label: kit.name,
        current: kit.id === shown,
        onDelete: () => this._deleteKit(kit),
      })),
      onMove: (move) => this._moveKit(move),
      onPick: (kit) => kit !== shown && this._switchSlotKit(pattern, kit),
      onNew: () => this._newKitDialog(pattern),
      reopen: () => this._openKitList(pattern),
    });
  }
}

function closeList(): void {
  const open = byId(LIST_ID);
  if (!open) return;
  eventManager.clean(open);
  open.remove();
}

/** Lists may be long, and a copy of a row costs a fraction of a new one. */
function manageRows(rows: readonly ManageRow<string>[]): HTMLElement[] {
  const blank = createEl('div', { class: 'manage-row', tabindex: -1 });
  textEl('span', 'manage-handle', '≡', blank);
  textEl('span', 'manage-label', '', blank);
  const bin = createEl('button', { type: 'button', class: 'manage-del', 'aria-label': 'Delete' });
  createEl('img', { src: 'img/delete.svg', class: 'bi', alt: '' }, bin);
  return rows.map(({ id, label, current, playing, badge, onDelete }) => {
    const row = blank.cloneNode(true) as HTMLElement;
    row.dataset.id = id;
    row.classList.toggle('manage-row-current', current);
    row.classList.toggle('manage-row-playing', Boolean(playing));
    row.lastElementChild!.textContent = label;
    if (badge) textEl('span', 'manage-badge', badge, row);
    if (onDelete) row.append(bin.cloneNode(true));
    return row;
  });
}

installMixin(AppManageLists);
