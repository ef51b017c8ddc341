// Patterns made and deleted. The store decides which pattern the document is on afterwards, and the view goes there once
// its answer has landed.

import type { KitId, PatternId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { patternLabel } from '../store/compose';
import { addDialogRow, createNameField, createSelect } from '../ui';

/** `new`: an empty kit of its own, so that no sound changed for this pattern changes another one's. */
type KitChoice = KitId | 'new';

export interface NewPattern {
  readonly name: string;
  readonly kit: KitChoice;
}

export class AppPatterns {
  async _newPatternDialog(this: PelmatraApp): Promise<void> {
    const wanted = await this._openNewPatternDialog(patternLabel(null, this._snapMeta().slots.length));
    if (!wanted) return;
    this._pushUndo();
    this._addPattern(wanted);
  }

  _openNewPatternDialog(this: PelmatraApp, defaultName: string): Promise<NewPattern | null> {
    const name = createNameField(defaultName);
    const kits = this.kits.map(({ id, name: kit }) => [id, kit] as const);
    const kit = createSelect('knob-dialog-input', [['new', 'New (empty kit)'], ...kits], 'new');
    return this._openDialog<NewPattern | null>({
      title: 'New Pattern',
      body: (box) => {
        addDialogRow(box, 'Name').append(name);
        addDialogRow(box, 'Kit').append(kit);
        return name;
      },
      buttons: [
        { label: 'Cancel', value: null },
        {
          label: 'Add',
          class: 'knob-dialog-ok',
          value: () => ({ name: name.value.trim() || defaultName, kit: kit.value as KitChoice }),
        },
      ],
      cancel: null,
    });
  }

  /** A clone shares its source's kit, and a new pattern without a choice the current one's. The caller marks the undo entry. */
  _addPattern(
    this: PelmatraApp,
    { cloneFrom, name, kit }: Partial<NewPattern> & { readonly cloneFrom?: PatternId },
  ): void {
    const { slots } = this._snapMeta();
    if (cloneFrom) {
      const at = this._patternPos(cloneFrom);
      if (at < 0) {
        this._emitMissed('addSongPattern', 'pattern', cloneFrom);
        return;
      }
      this._emitEdit('addSongPattern', { cloneFrom, name: `${patternLabel(slots[at], at)} Copy` });
    } else {
      this._emitEdit('addSongPattern', { name: name || patternLabel(null, slots.length) });
    }
    const before = new Set(slots.map(({ id }) => id));
    this._followNewPattern((pattern) => {
      if (cloneFrom || !kit) {
        this._showNewPattern();
        return;
      }
      if (kit === 'new') this._emitPatternEdit('addKit', pattern, { name: this._nextKitName(), pads: [] });
      else this._emitPatternEdit('setSlotKit', pattern, { kitId: kit });
      this._refreshFromStore(() => this._showNewPattern());
    }, before);
  }

  /**
   * Shows the pattern that the store has just made and moved to, and lets the transport reach it next, unless the player has
   * picked another one since. With the patterns from `before` the add, nothing follows a refused one: what would, is meant
   * for the new pattern alone.
   */
  _followNewPattern(
    this: PelmatraApp,
    then: (pattern: PatternId) => void,
    before: ReadonlySet<PatternId> = new Set(),
  ): void {
    this._refreshFromStore(() => {
      const { slots, currentSongPattern } = this._snapMeta();
      const made = [currentSongPattern, ...slots.map(({ id }) => id)].find((id) => id && !before.has(id));
      if (!made) return;
      // Whoever adds a pattern goes on at the same cell.
      this._adoptSlotFromMeta({ withStep: true });
      if (made === this._viewPattern && this._canPlayNext(made)) this.engine.transportQueuePattern(made);
      then(made);
    });
  }

  _showNewPattern(this: PelmatraApp): void {
    this._resetStepCache();
    this._registerCurrentSlotViews();
    this._scheduleStepsAreaRender();
    this._refreshKitBar();
    this._refreshPatternSelect();
    this._redrawSidebarAfterPatternMove();
  }

  /** Asks only where music would be lost. The engine is asked for it: of a pattern off screen the view holds no cells. */
  async _confirmDeletePattern(this: PelmatraApp, pattern: PatternId): Promise<void> {
    const at = this._patternPos(pattern);
    if (at < 0) return;
    const name = patternLabel(this._snapMeta().slots[at], at);
    const { steps, lanes } = await this.engine.content({ pattern });
    const isFull = steps.length > 0 || lanes.length > 0;
    const question = `${name} has content. Delete anyway?`;
    if (isFull && !(await this._openConfirmDialog('Delete Pattern', question, true))) return;
    if (this._patternPos(pattern) < 0) return;
    this._pushUndo();
    this._deletePattern(pattern, () => this._redrawSidebarAfterPatternMove());
  }

  _deletePattern(this: PelmatraApp, pattern: PatternId, done: () => void = () => {}): void {
    if (this._patternPos(pattern) < 0) return;
    // The store never holds no pattern at all.
    if (this._snapMeta().slots.length <= 1) this._addPattern({ name: 'New Pattern', kit: 'new' });
    this._emitEdit('deleteSongPattern', { pattern });
    const wasOn = this._viewPattern === pattern;
    this._refreshFromStore(() => this._afterPatternDeleted(wasOn, done));
  }

  _afterPatternDeleted(this: PelmatraApp, wasOn: boolean, done: () => void): void {
    this._adoptSlotFromMeta();
    if (wasOn) {
      this._resetStepCache();
      this._registerCurrentSlotViews();
      this._scheduleStepsAreaRender();
    }
    this._refreshKitBar();
    this._refreshPatternSelect();
    done();
  }

  /** A track's panel names the pattern that it was drawn for, and a track that the new pattern's kit may not hold. */
  _redrawSidebarAfterPatternMove(this: PelmatraApp): void {
    if (this.sidebarMode === 'pattern') this._redrawPatternSidebar();
    else this._scheduleSidebarRender();
  }
}

installMixin(AppPatterns);
