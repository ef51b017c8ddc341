// Tracks made and deleted. A track belongs to its kit, and so to every pattern that plays the kit.

import type { KitId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  addDialogRow,
  bringIntoSight,
  createEl,
  createNameField,
  createSelect,
  DEFAULT_NOTE_OPTS,
  eventManager,
  type Option,
} from '../ui';

const KINDS: readonly Option[] = [
  ['voice', 'Synth'],
  ['midi', 'MIDI'],
];
const MACHINES: readonly Option[] = [
  ['poly', 'Poly synth'],
  ['mono', 'Mono synth'],
  ['drum', 'Drum synth'],
];

/** As the edit takes them. */
export interface NewTrack {
  readonly name: string;
  readonly kind: string;
  readonly voiceType: string;
  readonly defaultNote: string;
}

/** A file and the clipboard bring a name and a sound of their own. */
export type TrackWish = NewTrack | { readonly action: 'load' | 'paste' };

export class AppTracks {
  async _addTrack(this: PelmatraApp, pattern = this._viewPattern): Promise<void> {
    const kit = this._kitOf(pattern);
    if (!kit) return;
    if (this._kitTrackCount(kit) >= this.MAX_PADS) {
      const limit = `This pattern already has the maximum of ${this.MAX_PADS} tracks.`;
      this._openAlertDialog('Track limit reached', limit);
      return;
    }
    const wish = await this._openAddTrackDialog(pattern);
    if (!wish) return;
    if ('action' in wish && wish.action === 'load') {
      // The audition that it opens makes its own undo entry.
      await this._addTrackFromVoice(kit.id);
      return;
    }
    this._pushUndo();
    // Of all kits: the view may go on to another one before the track has landed.
    const before = new Set(this.kits.flatMap(({ pads }) => pads?.map(({ id }) => id) ?? []));
    if ('action' in wish) this._emitPatternEdit('pasteTrackNew', pattern, {});
    else this._emitEdit('addTrack', { kitId: kit.id, ...wish });
    this._selectNewTrack(before);
  }

  /** Once: by the second redraw the player may have gone on to another track. */
  _selectNewTrack(this: PelmatraApp, before: ReadonlySet<TrackId>): void {
    let found = false;
    this._renderAfterEdit(() => {
      if (found) return;
      this.render();
      const added = this._snapPads().find(({ id }) => !before.has(id));
      if (!added) return;
      found = true;
      this._goToTrack(added.id);
    });
  }

  /** Selects a track and brings it into sight: among many it may be anywhere. */
  _goToTrack(this: PelmatraApp, track: TrackId): void {
    this._selectPad(track);
    bringIntoSight(document.querySelector(`.seq-pad-btn[data-pad="${this._viewedPos(track)}"]`));
  }

  _nextTrackName(this: PelmatraApp, pattern = this._viewPattern): string {
    return `Track ${this._kitTrackCount(this._kitOf(pattern)) + 1}`;
  }

  _openAddTrackDialog(this: PelmatraApp, pattern = this._viewPattern): Promise<TrackWish | null> {
    const name = createNameField(this._nextTrackName(pattern));
    const select = (options: readonly Option[]) => createSelect('knob-dialog-input', options, options[0][0]);
    const kind = select(KINDS);
    const machine = select(MACHINES);
    const note = select(DEFAULT_NOTE_OPTS);
    const wanted = (): NewTrack => ({
      name: name.value.trim() || this._nextTrackName(pattern),
      kind: kind.value,
      voiceType: machine.value,
      defaultNote: note.value,
    });
    return this._openDialog<TrackWish | null>({
      title: 'Add Track',
      body: (box, close) => {
        const first = addDialogRow(box, 'Name');
        first.append(name);
        if (this._fsAvailable()) {
          const load = createEl('button', { class: 'knob-dialog-btn', type: 'button' }, first);
          load.textContent = 'Load';
          eventManager.on(load, 'click', () => close({ action: 'load' }));
        }
        addDialogRow(box, 'Type').append(kind);
        const machines = addDialogRow(box, 'Synth type');
        machines.append(machine);
        eventManager.on(kind, 'change', () => machines.classList.toggle('hidden', kind.value !== 'voice'));
        addDialogRow(box, 'Add note').append(note);
        return name;
      },
      buttons: [
        { label: 'Cancel', value: null },
        ...(this._clipboard.track ? [{ label: 'Paste', value: { action: 'paste' } as const }] : []),
        { label: 'Add', class: 'knob-dialog-ok', value: wanted },
      ],
      cancel: null,
    });
  }

  async _deleteTrack(this: PelmatraApp, track: TrackId): Promise<void> {
    const home = this._trackHome(track);
    if (!home) {
      this._emitMissed('removeTrack', 'track', track);
      return;
    }
    const users = this._patternsOn(home.kit.id);
    const name = this._trackName(track);
    const { steps, lanes } = await this.engine.content({ track });
    const others = users.filter(({ id }) => id !== this._viewPattern).length;
    const question = deleteQuestion(`"${name}"`, others, steps.length > 0 || lanes.length > 0);
    if (question && !(await this._openConfirmDialog('Delete Track', question, true))) return;
    if (!this._trackHome(track)) return;

    this._flushPadQueuedWrites();
    this._letGoOfTrack(track);
    this._pushUndo();
    this._emitEdit('removeTrack', { pad: track });
    this._refreshFromStore(() => {
      // The engine ends the track's own voices. What else rings is the music, unless there is none.
      if (!this.playing) this.engine.allNotesOff();
      this.render();
      if (this.sidebarMode === 'pad') this._scheduleSidebarRender();
    });
  }

  /** Ends what the ribbon holds on a track, while the engine still takes a note-off for it. */
  _letGoOfTrack(this: PelmatraApp, track: TrackId): void {
    for (const [note, latched] of [...this._kbLatched]) if (latched.track === track) this._unlatchNote(note);
    for (const [finger, held] of [...this._kbHeld]) {
      if (held.track !== track) continue;
      this._kbHeld.delete(finger);
      this._kbReleaseHeld(held);
    }
    this._paintRibbon();
  }

  /** Every pattern that plays the kit, with its place in the list. */
  _patternsOn(this: PelmatraApp, kit: KitId) {
    return this._snapMeta()
      .slots.map(({ id, name, kitId }, at) => ({ id, name, kitId, at }))
      .filter(({ kitId }) => kitId === kit);
  }
}

/** Nothing to ask where nothing is lost. */
function deleteQuestion(track: string, others: number, hasContent: boolean): string | null {
  if (others > 0) {
    const patterns = `${others} other ${others === 1 ? 'pattern' : 'patterns'}`;
    const steps = hasContent ? ', with its steps' : '';
    return (
      `Track ${track} is in use by ${patterns} and will be removed there too${steps}. ` +
      'Are you sure you want to continue?'
    );
  }
  return hasContent ? `Delete track ${track} and its steps?` : null;
}

installMixin(AppTracks);
