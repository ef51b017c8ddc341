// The ⋮ menus of the sidebar's tabs. A row acts on what its panel was drawn for, wherever the view has gone since, and
// closes the menu first: what it runs may rebuild the panel or ask a question of its own.

import type { PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  addDialogButtons,
  arrowsMoveFocus,
  beginOnce,
  byId,
  createEl,
  eventManager,
  listDialog,
  textEl,
  wireDialogDismiss,
} from '../ui';

/**
 * Builds modal lists of commands for a track, a voice, a pattern or a kit. Each opener binds the
 * ids it was given into closures and hands them with their labels to _openActionMenu, which draws
 * the rows and wires Cancel, dismissal and the arrow keys. A press on a row removes the list and
 * starts its closure through beginOnce. Greyed states come from app state read at opening, such as
 * the clipboard flags, and do not change while the menu is open.
 */
export interface MenuCommand {
  /** A picture of the `img` folder. */
  readonly icon: string;
  /**
   * Besides naming the row, this ends the key that is given to beginOnce, so two rows of one menu
   * with the same label would share a key.
   */
  readonly label: string;
  readonly run: () => unknown;
  readonly danger?: boolean;
  /** Stays in its place, greyed, so that the menu keeps its shape. */
  readonly disabled?: boolean;
}

/** A heading, a command, or nothing. */
export type MenuItem = { readonly group: string } | MenuCommand | false | null | undefined;

const MENU_ID = 'action-menu';

export class AppActionMenus {
  _openActionMenu(this: PelmatraApp, title: string, items: readonly MenuItem[]): void {
    // A menu still open has the same id, and closeMenu removes one element per call, so the old
    // one must go before the new one is added.
    closeMenu();
    // First part of each row's beginOnce key, fixed at opening: title Track, pattern p1 and track
    // t3 give "Track,p1,t3", and the row adds its label, as in "Track,p1,t3 Copy all".
    const subject = [title, this._viewPattern, this._selTrack].join();
    const { overlay, box, list } = listDialog(MENU_ID, title);
    for (const item of items) {
      // Falsy entries are passed over, so a caller can put a condition in the list itself.
      if (!item) continue;
      // The property alone tells a heading from a command, so a command must never carry one named
      // group.
      if ('group' in item) textEl('div', 'sel-dialog-group', item.group, list);
      else list.append(commandRow(item, subject));
    }
    addDialogButtons(box, [{ label: 'Cancel', press: closeMenu }]);
    document.body.append(overlay);
    wireDialogDismiss(overlay, closeMenu);
    arrowsMoveFocus(box, '.sel-dialog-opt:enabled');
    // Focus needs an element that is in the document, so this has to come after the append.
    box.focus({ preventScroll: true });
  }

  _openTrackActions(this: PelmatraApp, sidebar: HTMLElement, pattern: PatternId | null, track: TrackId): void {
    if (!pattern) return;
    // A track without a place in the view gives null, which becomes -1, finds no type and counts
    // as audio. Place 0 passes through, since ?? replaces only null and undefined.
    const isMidi = this.padTypes[this._viewedPos(track) ?? -1] === 'midi';
    const scope = { kind: 'track', slot: pattern, pad: track } as const;
    const redraw = () => this._redrawTrackView(sidebar);
    this._openActionMenu('Track', [
      { group: 'Track' },
      { icon: 'copy', label: 'Copy track', run: () => this._copyTrack(pattern, track) },
      {
        icon: 'paste',
        label: 'Paste track',
        disabled: !this._clipboard.track,
        run: () => this._pasteTrack(pattern, track),
      },
      isMidi
        ? { icon: 'save', label: 'Export MIDI…', run: () => this._runMidiExport(scope) }
        : { icon: 'save', label: 'Export audio…', run: () => this._showExportDialog(scope) },
      { icon: 'clone', label: 'Manage tracks', run: () => this._openTrackList(pattern) },
      { icon: 'delete', label: 'Delete track', danger: true, run: () => this._deleteTrack(track) },
      { group: 'Steps' },
      { icon: 'copy', label: 'Copy all', run: () => this._copyTrackAllSteps(pattern, track) },
      {
        icon: 'paste',
        label: 'Paste all',
        disabled: !this._stepClipboard,
        run: () => this._pasteTrackAllSteps(pattern, track),
      },
      { icon: 'copy', label: 'Copy page', run: () => this._copyTrackPageSteps(pattern, track) },
      {
        icon: 'paste',
        label: 'Paste page',
        disabled: !this._stepClipboard,
        run: () => this._pasteTrackPageSteps(pattern, track),
      },
      {
        icon: 'shift_forward',
        label: 'Shift steps…',
        // The redraw waits for the dialog's promise, so the panel shows the steps as the tool left
        // them. If the promise rejects, there is no redraw.
        run: () => this._shiftTrackStepsDialog(pattern, track).then(redraw),
      },
      {
        icon: 'transpose_up',
        label: 'Transpose…',
        run: () => this._transposeTrackDialog(pattern, track).then(redraw),
      },
      {
        icon: 'sequencer',
        label: 'Randomize…',
        run: () => this._randomizeStepsDialog(pattern, track).then(redraw),
      },
      { icon: 'delete', label: 'Clear all', danger: true, run: () => this._clearTrack(pattern, track) },
      { icon: 'delete', label: 'Clear page', danger: true, run: () => this._clearTrackPage(pattern, track) },
    ]);
  }

  _openVoiceActions(this: PelmatraApp, sidebar: HTMLElement, pattern: PatternId | null, track: TrackId): void {
    if (!pattern) return;
    const isMidi = this.padTypes[this._viewedPos(track) ?? -1] === 'midi';
    const redraw = () => this._redrawTrackView(sidebar);
    this._openActionMenu('Voice', [
      {
        icon: 'load',
        label: 'Load…',
        run: () => this._loadVoiceOnto(pattern, track, redraw),
      },
      { icon: 'save', label: 'Save…', run: () => this._padExport(track) },
      {
        icon: 'performance',
        label: 'Normalize level',
        disabled: isMidi,
        run: () => this._normalizeVoiceLevel(track),
      },
      {
        icon: 'sequencer',
        label: 'Randomize sound…',
        disabled: isMidi,
        run: () => this._randomizeSoundDialog(track).then(redraw),
      },
      { icon: 'copy', label: 'Copy', run: () => this._copyPad(track) },
      {
        icon: 'paste',
        label: 'Paste',
        disabled: !this._clipboard.pad,
        run: () => {
          // _pastePad makes no undo entry of its own, unlike _pasteTrack, so it is made here,
          // before the voice is overwritten.
          this._pushUndo();
          this._pastePad(track);
        },
      },
    ]);
  }

  _openPatternActions(this: PelmatraApp, cur: PatternId | null): void {
    if (!cur) return;
    const copied = this._clipboard.pattern;
    const scope = { kind: 'pattern', slot: cur } as const;
    // Makes the action of a paste row: paste(true) is the full paste, paste(false) the steps
    // alone. The undo entry belongs here because _pastePattern pushes none.
    const paste = (full: boolean) => () => {
      this._pushUndo();
      this._pastePattern(cur, full);
    };
    this._openActionMenu('Pattern', [
      { group: 'Pattern' },
      { icon: 'new', label: 'New…', run: () => this._newPatternDialog() },
      {
        icon: 'clone',
        label: 'Clone',
        run: () => {
          this._pushUndo();
          this._addPattern({ cloneFrom: cur });
        },
      },
      { icon: 'load', label: 'Load…', run: () => this._patternImport(cur) },
      { icon: 'save', label: 'Save…', run: () => this._patternExport(cur) },
      { icon: 'copy', label: 'Copy', run: () => this._copyPattern(cur, 'full') },
      // With its kit, name and tempo, which a copy of the steps alone does not bring.
      { icon: 'paste', label: 'Paste', disabled: copied?.kind !== 'full', run: paste(true) },
      { icon: 'save', label: 'Export audio…', run: () => this._showExportDialog(scope) },
      { icon: 'save', label: 'Export MIDI…', run: () => this._showMidiExportDialog(scope) },
      { icon: 'clone', label: 'Manage patterns', run: () => this._openPatternList() },
      { icon: 'delete', label: 'Delete pattern', danger: true, run: () => this._confirmDeletePattern(cur) },
      { group: 'Steps' },
      { icon: 'copy', label: 'Copy steps', run: () => this._copyPattern(cur, 'steps') },
      { icon: 'paste', label: 'Paste steps', disabled: !copied || this._trackCount === 0, run: paste(false) },
      { icon: 'delete', label: 'Clear steps', danger: true, run: () => this._clearPattern(cur) },
    ]);
  }

  /** Deleting a kit is the list's: this one is in use by its pattern. */
  _openKitActions(this: PelmatraApp, pattern: PatternId | null): void {
    if (!pattern) return;
    const kit = this._kitOf(pattern);
    // Gives a row both its greyed state and its action, to be spread into the command. The kit is
    // the one found at opening, so a later switch of the pattern's kit does not change what Clone,
    // Save or Rename acts on. With no kit the row is greyed and its action does nothing.
    const onKit = (run: (shown: NonNullable<typeof kit>) => unknown) => ({
      disabled: !kit,
      run: () => kit && run(kit),
    });
    this._openActionMenu('Kit', [
      { icon: 'new', label: 'New…', run: () => this._newKitDialog(pattern) },
      { icon: 'clone', label: 'Clone', ...onKit((shown) => this._cloneKit(pattern, shown)) },
      { icon: 'load', label: 'Load…', run: () => this._kitImport(pattern) },
      { icon: 'save', label: 'Save…', ...onKit((shown) => this._kitExport(shown)) },
      { icon: 'edit', label: 'Rename…', ...onKit((shown) => this._renameKit(shown)) },
      { icon: 'clone', label: 'Manage kits', run: () => this._openKitList(pattern) },
    ]);
  }

  /** After a tool that may have changed what the panel shows, unless the panel shows something else by now. */
  _redrawTrackView(this: PelmatraApp, sidebar: HTMLElement): void {
    if (this.sidebarMode === 'pad') this._renderSidebar(sidebar);
  }
}

/**
 * Does nothing when no menu is open, so a row, Cancel, dismissal and the next opening can all call
 * it without checking.
 */
function closeMenu(): void {
  const menu = byId(MENU_ID);
  if (!menu) return;
  eventManager.clean(menu);
  menu.remove();
}

function commandRow({ icon, label, run, danger, disabled }: MenuCommand, subject: string): HTMLButtonElement {
  const row = createEl('button', { type: 'button', class: danger ? 'sel-dialog-opt danger' : 'sel-dialog-opt' });
  createEl('img', { src: `img/${icon}.svg`, class: 'bi', alt: '' }, row);
  textEl('span', 'bi-label', label, row);
  // A disabled button fires no click, so the handler below need not ask again whether the command
  // may run.
  row.disabled = Boolean(disabled);
  eventManager.on(row, 'click', () => {
    closeMenu();
    beginOnce(`${subject} ${label}`, run);
  });
  return row;
}

installMixin(AppActionMenus);
