// The song view: rows of patterns in the order in which they play. It holds nothing of its own: every change is an edit,
// and the table is drawn anew from the store's answer.

import type { EditName, Edits, PatternId, RowId, SongRow, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  addDialogButtons,
  attachListReorder,
  byId,
  cancelDialog,
  createEl,
  eventManager,
  finderOf,
  textEl,
  whenFree,
  wireDialogDismiss,
} from '../ui';
import { replaceAround, SONG_COLUMNS, songCells, songNumberField, songTracksLabel, typedNumber } from './song_table';

const TRANSPOSES = Array.from({ length: 25 }, (_, i) => i - 12).map(
  (semitones) => [semitones, semitones > 0 ? `+${semitones}` : String(semitones)] as const,
);

/** The tracks of the kit that a row's pattern plays, and which of them the row leaves out. */
export interface RowTracks {
  readonly entry: SongRow;
  readonly pads: readonly { readonly id: TrackId; readonly name?: string }[];
  readonly count: number;
  readonly off: number;
  readonly on: (place: number) => boolean;
}

const rowOf = (control: Element) => control.closest<HTMLElement>('.song-row')?.dataset.row as RowId;
const songRows = (view: Element) => [...view.querySelectorAll<HTMLElement>('.song-row:not(.song-thead)')];

export class AppSong {
  _renderSongView(this: PelmatraApp): void {
    const view = byId('song-view');
    if (!view) return;
    // A late answer must not take a row from under the finger that drags it, nor a button from under a slow click.
    whenFree(view, () => this.songViewActive && this._drawSongView(view));
  }

  _drawSongView(this: PelmatraApp, view: HTMLElement): void {
    const shown = this._songShown();
    if (shown !== this._songDrawn || !view.firstElementChild) {
      this._songDrawn = shown;
      this._drawSong(view);
    }
    this._paintSongPointer();
  }

  /** A turned phone shows other rows. Once, for the page's life. */
  _watchSongSize(this: PelmatraApp): void {
    const view = byId('song-view');
    if (view) new ResizeObserver(() => this._fillSongRows(view)).observe(view);
  }

  /** All that the table is drawn from. The project moves with every pattern that the song enters, the table does not. */
  _songShown(this: PelmatraApp): string {
    const patterns = this._snapMeta().slots.map(({ id, name, bpm, patternBeats, kitId }) =>
      [id, name, bpm, patternBeats, kitId].join(),
    );
    const kits = this.kits.map(({ id, pads }) => [id, ...(pads ?? []).map((pad) => pad.id)].join());
    return JSON.stringify([this.songPlayMode, this.songArrangement, patterns, kits]);
  }

  _drawSong(this: PelmatraApp, view: HTMLElement): void {
    const fresh = createEl('div');
    this._mkSongHeader(fresh);
    if (this.songArrangement.length === 0) this._mkSongEmpty(fresh);
    else this._mkSongTable(fresh);

    eventManager.clean(view);
    const focused = view.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    const row = focused && songRows(fresh).find((other) => rowOf(other) === rowOf(focused));
    if (row) this._fillSongRow(row);
    const like = row && finderOf(focused, view)(fresh);
    if (focused instanceof HTMLInputElement && like instanceof HTMLInputElement) {
      // What was sent is shown as the store keeps it; what is half typed is the player's.
      const typing = focused.value !== focused.defaultValue;
      focused.placeholder = like.placeholder;
      if (!typing && focused.value !== like.value) focused.value = like.value;
      focused.defaultValue = like.defaultValue;
      replaceAround(view, focused, like);
    } else {
      view.replaceChildren(...fresh.childNodes);
      like?.focus({ preventScroll: true });
    }
    const table = view.querySelector<HTMLElement>('.song-table');
    if (!table) return;
    this._bindSongTable(table);
    this._fillSongRows(view);
    eventManager.on(view, 'scroll', () => this._fillSongRows(view));
  }

  /** Rows fill as they come near the screen: hundreds at once would hold up whoever opened the view. */
  _fillSongRows(this: PelmatraApp, view: HTMLElement): void {
    const rows = songRows(view);
    const [first, second = first] = rows;
    if (!first) return;
    const pitch = second.offsetTop - first.offsetTop || first.offsetHeight;
    const at = (view.scrollTop - first.offsetTop) / pitch;
    const screen = view.clientHeight / pitch;
    const near = rows.slice(Math.max(0, Math.floor(at - screen)), Math.ceil(at + 2 * screen));
    const empty = near.filter((row) => !row.firstElementChild);
    for (const row of empty) this._fillSongRow(row);
    // The row that plays shows its pass.
    if (empty.length > 0) this._paintSongPointer();
  }

  _mkSongHeader(this: PelmatraApp, view: HTMLElement): void {
    const header = createEl('div', { class: 'song-hdr' }, view);
    textEl('h2', 'song-title', 'Song', header);
    const controls = createEl('div', { class: 'song-transport' }, header);
    const toggle = createEl('label', { class: 'song-mode-toggle' }, controls);
    const box = createEl('input', { type: 'checkbox', class: 'song-mode-cb' }, toggle);
    textEl('span', 'song-mode-label', 'Song transport mode', toggle);
    box.checked = this.songPlayMode;
    eventManager.on(box, 'change', () => {
      this.songPlayMode = box.checked;
      if (!box.checked && this.playing && this._songPlaying) this._leaveSongModeWhilePlaying();
      this._refreshSongModePlay();
      this._renderSongView();
    });
    for (const [label, own, open] of [
      ['Export audio', 'song-export-btn', '_showExportDialog'],
      ['Export MIDI', 'song-export-midi-btn', '_showMidiExportDialog'],
    ] as const) {
      const button = textEl('button', `song-transport-btn ${own}`, label, controls);
      eventManager.on(button, 'click', () => this[open]({ kind: 'song' }));
    }
  }

  _mkSongEmpty(this: PelmatraApp, view: HTMLElement): void {
    const empty = createEl('div', { class: 'song-empty' }, view);
    textEl('p', '', 'No entries yet.', empty);
    const add = textEl('button', 'sb-btn', '+ Add first entry', empty);
    eventManager.on(add, 'click', () => this._emitSongEntry('insertSongEntry', { before: null }));
  }

  _mkSongTable(this: PelmatraApp, view: HTMLElement): void {
    const table = createEl('div', { class: 'song-table' }, view);
    const head = createEl('div', { class: 'song-row song-thead' }, table);
    for (const { label, cell } of SONG_COLUMNS) textEl('div', `song-cell song-th ${cell}`, label, head);
    for (const { id } of this.songArrangement) createEl('div', { class: 'song-row', 'data-row': id }, table);
  }

  _fillSongRow(this: PelmatraApp, row: HTMLElement): void {
    const tracks = this._songEntryTracks(rowOf(row));
    if (!tracks) return;
    const { entry } = tracks;
    const cells = songCells(row);
    cells.cue.classList.add('manage-handle');
    createEl('span', { class: 'song-cue-mark' }, cells.cue);
    createEl('span', { class: 'song-cue-rep' }, cells.cue);

    const { slots } = this._snapMeta();
    const pattern = createEl('select-button', { class: 'song-select', 'data-dialog-title': 'Pattern' }, cells.pattern);
    pattern.offerLater(
      slots.map(({ id, name }, place) => [id, name || `Pattern ${place + 1}`] as const),
      entry.pattern,
    );
    eventManager.on(pattern, 'change', () => {
      if (pattern.value)
        this._emitSongEntry('setSongEntryPattern', { row: entry.id, pattern: pattern.value as PatternId });
    });

    const head = slots.find(({ id }) => id === entry.pattern) ?? this._snapSlot(-1);
    for (const { key, label, number } of SONG_COLUMNS)
      if (number) songNumberField(cells[key], label, number, entry, head);

    const transpose = createEl(
      'select-button',
      { class: 'song-select', 'data-dialog-title': 'Transpose' },
      cells.transpose,
    );
    transpose.offerLater(TRANSPOSES, entry.transpose ?? 0);
    eventManager.on(transpose, 'change', () =>
      this._emitSongEntryField(entry.id, 'transpose', Number(transpose.value)),
    );

    const button = textEl('button', 'song-trk-btn', this._songTracksLabel(tracks), cells.tracks);
    button.classList.toggle('some-off', tracks.off > 0);
    textEl('button', 'song-act-btn', '✕', cells.remove).ariaLabel = 'Remove entry';
    textEl('button', 'song-act-btn song-ins-btn', '+', cells.insert).ariaLabel = 'Insert entry below';
  }

  /** Listens for all rows at once. Each is named by the id that it was drawn from. */
  _bindSongTable(this: PelmatraApp, table: HTMLElement): void {
    const rows = this.songArrangement;
    eventManager.on(table, 'change', ({ target }) => {
      if (!(target instanceof HTMLInputElement)) return;
      const number = SONG_COLUMNS.find((column) => column.number?.field === target.dataset.field)?.number;
      if (!number) return;
      target.defaultValue = target.value;
      this._emitSongEntryField(rowOf(target), number.field, typedNumber(target.value, number));
    });
    eventManager.on(table, 'keydown', ({ key, target }) => {
      if (key === 'Enter' && target instanceof HTMLInputElement) target.blur();
    });
    eventManager.on(table, 'click', ({ target }) => {
      const button = (target as Element).closest('button');
      if (!button) return;
      const row = rowOf(button);
      if (button.matches('.song-trk-btn')) this._openSongTracksDialog(row);
      else if (button.matches('.song-ins-btn')) {
        const below = rows[rows.findIndex(({ id }) => id === row) + 1];
        this._emitSongEntry('insertSongEntry', { before: below?.id ?? null, cloneFrom: row });
      } else this._emitSongEntry('removeSongEntry', { row });
    });
    // The rows stand as the finger has put them, the arrangement as the store last answered: only ids agree.
    const drawn = () => songRows(table).map(rowOf);
    attachListReorder(
      table,
      '.song-row:not(.song-thead)',
      (_, to) => {
        const [row, below] = drawn().slice(to);
        const others = this.songArrangement.filter(({ id }) => id !== row);
        const place = others.findIndex(({ id }) => id === below);
        this._moveSongEntry(this._rowPos(row), place < 0 ? others.length : place);
      },
      (place) => this._setSongRow(drawn()[place]),
    );
  }

  _moveSongEntry(this: PelmatraApp, from: number, to: number): void {
    const move = this._moveRef(this.songArrangement, from, to);
    if (!move) return;
    // A render that waited for the finger would show the old order once more.
    const view = byId('song-view');
    if (view) whenFree(view, () => {});
    this._emitSongEntry('moveSongEntry', { row: move.id, before: move.before });
  }

  _songEntryTracks(this: PelmatraApp, row: RowId): RowTracks | null {
    const entry = this.songArrangement.find(({ id }) => id === row);
    if (!entry) return null;
    const kitId = this._snapMeta().slots.find(({ id }) => id === entry.pattern)?.kitId;
    // Until the row's own kit has landed.
    const pads = this.kits.find(({ id }) => id === kitId)?.pads ?? this._snapPads();
    const on = (place: number) => !entry.disabled?.includes(pads[place]?.id);
    return { entry, pads, count: pads.length, on, off: pads.filter((_, place) => !on(place)).length };
  }

  _songTracksLabel(tracks: Pick<RowTracks, 'count' | 'off'>): string {
    return songTracksLabel(tracks);
  }

  _emitSongEntry<Op extends EditName>(this: PelmatraApp, op: Op, fields: Edits[Op]): void {
    this._pushUndo();
    this._emitEdit(op, fields);
    // Drawn even where the store keeps what it had: the field must not go on showing what was refused.
    this._songDrawn = null;
    this._renderAfterEdit(() => this.songViewActive && this._renderSongView());
  }

  _emitSongEntryField(this: PelmatraApp, row: RowId, field: string, value: number | null): void {
    this._emitSongEntry('setSongEntryField', { row, field, value });
  }

  _emitSongTracks<Op extends EditName>(this: PelmatraApp, op: Op, fields: Edits[Op], redraw: () => void): void {
    this._pushUndo();
    this._emitEdit(op, fields);
    redraw();
    this._afterStoreReconcile(redraw);
  }

  /** Every toggle applies at once, so there is nothing to confirm or to take back. */
  _openSongTracksDialog(this: PelmatraApp, row: RowId): void {
    cancelDialog(byId('song-tracks-dialog'));
    const place = this._rowPos(row);
    if (place < 0) return;
    const overlay = createEl('div', { id: 'song-tracks-dialog', class: 'knob-dialog-overlay' }, document.body);
    const box = createEl(
      'div',
      { class: 'knob-dialog-box', role: 'dialog', 'aria-modal': 'true', tabindex: -1 },
      overlay,
    );
    textEl('div', 'knob-dialog-title', `Tracks — entry ${place + 1}`, box);
    const all = createEl('div', { class: 'song-trk-dlg-all' }, box);
    const grid = createEl('div', { class: 'song-trk-dlg-grid' }, box);
    const close = () => {
      eventManager.clean(overlay);
      overlay.remove();
    };
    const draw = () =>
      this._refreshFromStore(() => {
        if (!overlay.isConnected) return;
        const tracks = this._songEntryTracks(row);
        if (tracks) this._drawSongTracks(grid, tracks);
        else close();
        if (this.songViewActive) this._renderSongView();
      });
    for (const on of [true, false]) {
      const button = textEl('button', 'sb-btn', on ? 'All on' : 'All off', all);
      eventManager.on(button, 'click', () => this._emitSongTracks('setSongEntryAllTracks', { row, on }, draw));
    }
    eventManager.on(grid, 'click', ({ target }) => {
      const button = (target as Element).closest<HTMLElement>('.song-tk-btn');
      if (!button?.dataset.pad) return;
      // Lit before the answer: a second tap asks for the opposite of what it sees.
      const on = button.classList.toggle('on');
      this._emitSongTracks('setSongEntryTrack', { row, pad: button.dataset.pad as TrackId, on }, draw);
    });
    addDialogButtons(box, [{ label: 'Close', press: close }]);
    wireDialogDismiss(overlay, close);
    box.focus({ preventScroll: true });
    draw();
  }

  /** In place, since the next toggle may be under a finger. */
  _drawSongTracks(this: PelmatraApp, grid: HTMLElement, { pads, on }: RowTracks): void {
    while (grid.children.length > pads.length) grid.lastElementChild?.remove();
    pads.forEach(({ id, name }, place) => {
      const button = (grid.children[place] as HTMLElement | undefined) ?? textEl('button', 'song-tk-btn', '', grid);
      button.dataset.pad = id;
      button.textContent = name || this._unnamedTrackLabel(place);
      button.classList.toggle('on', on(place));
    });
  }
}

installMixin(AppSong);
