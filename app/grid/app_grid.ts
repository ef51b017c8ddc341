// The step grid: rows of cells drawn from the shown pattern, whole or a row at a time. Nothing else is kept of the model
// here, and no cell is held across a paint: whoever needs one asks the index that the drawing fills.

import { type Note, snapToScale, stepOverrideActive, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { DenseStep, Slot } from '../store/compose';
import { nextFrame } from '../store/next_frame';
import { arrowPairSide, beatShadeClass, byId, createEl, eventManager, light, midiNoteName, textEl } from '../ui';
import { type Cell, lastPage, type Page, type Piece, rowPieces, spanOwner } from './cell_geometry';

/** Shared, so that the playhead allocates nothing for a track without lit cells. */
export const EMPTY_CELLS: readonly Element[] = Object.freeze([]);

export function sameNodes(a: readonly Element[], b: readonly Element[]): boolean {
  return a.length === b.length && a.every((node, i) => node === b[i]);
}

/** The direction of the steps, for whoever measures along them. */
export interface GridAxis {
  readonly down: boolean;
  pos(point: Pick<MouseEvent, 'clientX' | 'clientY'>): number;
  near(rect: DOMRect): number;
  size(rect: DOMRect): number;
}

const ACROSS: GridAxis = {
  down: false,
  pos: ({ clientX }) => clientX,
  near: ({ left }) => left,
  size: ({ width }) => width,
};
const DOWN: GridAxis = {
  down: true,
  pos: ({ clientY }) => clientY,
  near: ({ top }) => top,
  size: ({ height }) => height,
};

/** What all rows of one paint share. */
export interface StepRowContext {
  readonly PAGE_SIZE: number;
  readonly BACK: string;
  readonly ONWARD: string;
  readonly WRAPPED: string;
  /** What a cell shown over `n` columns adds to its style. */
  spanVar(n: number): string;
  readonly slot: Slot;
  readonly container: HTMLElement;
  readonly muted: ReadonlySet<number>;
  readonly soloed: ReadonlySet<number>;
  /** The layers of empty cells built so far. Most tracks have the same, and a copy costs a fraction of a new one. */
  readonly layers: Map<string, DocumentFragment>;
}

export class AppGrid {
  _renderStepsArea(this: PelmatraApp, container: HTMLElement): void {
    const seen = new Set(Array.from(container.querySelectorAll('.seq-pad-row')).filter(onScreen).map(padOf));
    container.classList.toggle('tracker-layout', this._trackerLayout);
    container.style.setProperty('--page-steps', String(this._pageSize));
    // Cells have no listeners of their own, and there may be thousands of them to look through.
    for (const cells of container.querySelectorAll('.seq-steps')) cells.remove();
    eventManager.clean(container);
    container.replaceChildren();
    this._resetStepCache();
    const known = this._trackCount;
    this._stepElByPad = Array.from({ length: known }, () => new Map());
    this._highlightStepPainted = [];

    const slot = this._snapCurSlot;
    container.classList.toggle('steps-area-pending', slot.pending);
    if (slot.pending) {
      this._forgetStepsPainted();
      container.classList.remove('steps-area-empty');
      const state = this._projectRefused ? 'No project is open — New or Load in the menu.' : 'Loading…';
      textEl('div', 'seq-loading', state, container);
      return;
    }

    const context = this._stepRowContext(slot, container);
    const rows = document.createDocumentFragment();
    const drawable = Math.min(known, slot.tracks.length);
    for (let pad = 0; pad < drawable; pad++) {
      const track = this._trackIdAt(pad);
      if (track !== null && track === this._provisionalPad) continue;
      rows.append(this._buildStepRow(pad, context));
    }
    const empty = rows.childElementCount === 0;
    container.classList.toggle('steps-area-empty', empty);
    if (empty) textEl('div', 'seq-empty', 'No tracks yet — add one to start.', rows);
    rows.append(this._buildAddRow());
    keepInReach(Array.from(rows.children).filter((row) => seen.has(padOf(row))));
    container.append(rows);

    this._updateStepHighlight();
    this._scrollBack(container);
    this._bindStepGrid(container);
    this._syncSidebarTargetClass();
    this._paintUndoFlash();
    this._noteStepsPainted(this._patternView('steps', this._viewPattern));
  }

  /** To where the grid was before. */
  _scrollBack(this: PelmatraApp, container: HTMLElement): void {
    const { _seqScrollTop: top, _seqScrollLeft: left } = this;
    const keep = () => {
      this._seqScrollTop = container.scrollTop;
      this._seqScrollLeft = container.scrollLeft;
    };
    eventManager.on(container, 'scroll', keep);
    // Each lays the grid out here and now.
    if (top) container.scrollTop = top;
    if (left) container.scrollLeft = left;
    // Under an editor it cannot be scrolled, and comes back where it was.
    if ((top || left) && container.checkVisibility()) keep();
  }

  _stepRowContext(this: PelmatraApp, slot: Slot, container: HTMLElement): StepRowContext {
    const shared = {
      PAGE_SIZE: this._pageSize,
      slot,
      container,
      muted: this.mutedPads,
      soloed: this.soloedPads,
      layers: new Map(),
    };
    return this._trackerLayout
      ? { ...shared, BACK: '↑', ONWARD: '↓', WRAPPED: '↰', spanVar: (n) => `;--span:${n}` }
      : { ...shared, BACK: '←', ONWARD: '→', WRAPPED: '↩', spanVar: () => '' };
  }

  /** The row of the track at place `p`, for the caller to put in its place. */
  _buildStepRow(this: PelmatraApp, p: number, context: StepRowContext): HTMLElement {
    this._stepElByPad[p] = new Map();
    this._highlightStepPainted[p] = null;
    const { slot } = context;
    const track = this._trackIdAt(p);
    const { steps: length, shade, pattern } = slot.tracks[p];
    const size = context.PAGE_SIZE;
    const last = lastPage(length, size);
    const remembered = this._pageOf(slot.id, track);
    const shown = Math.min(remembered, last);
    if (shown !== remembered) this._setPageOf(slot.id, track, shown);
    const page: Page = { from: shown * size, size, length };

    const row = createEl('div', { class: 'seq-pad-row', 'data-pad': p });
    const marks = ['seq-pad-btn', context.muted.has(p) && 'pad-muted', context.soloed.has(p) && 'pad-soloed'];
    const label = textEl('button', marks.filter(Boolean).join(' '), this._trackLabel(p), row);
    light(label, p === this.selectedPad, 'selected');
    label.dataset.pad = String(p);
    if (track) this._bindPadNameGestures(label, track);

    const wrap = createEl('div', { class: 'seq-steps' }, row);
    wrap.append(baseLayer(page, shade, context.layers));
    const sounding = this._soundingNote(p);
    const selected = p === this.selectedPad ? this.selectedStep : -1;
    for (const piece of rowPieces(pattern.steps, page)) {
      const step = pattern.steps[piece.step];
      const place = `grid-column:${piece.column} / ${piece.column + piece.span};z-index:${piece.z}`;
      const look = pieceClass(piece, step, shade) + (piece.step === selected ? ' selected' : '');
      const cell = cellEl(look, place + context.spanVar(piece.span), wrap);
      cell.dataset.pad = String(p);
      cell.dataset.track = track ?? '';
      cell.dataset.step = String(piece.step);
      this._indexStepCell(p, piece.step, cell);
      fillPiece(cell, piece, step, context, sounding);
    }
    this._buildPager(row, track, shown, last);
    return row;
  }

  /** How a track's stored notes sound in the shown pattern, asked once for a whole row. */
  _soundingNote(this: PelmatraApp, pad: number): (note: number) => number {
    const lens = this._padFollowsLens(pad) ? this._slotLens() : null;
    return lens ? (note) => snapToScale(note + lens.transpose, lens.root, lens.mask) : (note) => note;
  }

  _buildPager(this: PelmatraApp, row: HTMLElement, track: TrackId | null, shown: number, last: number): void {
    const pager = createEl('div', { class: 'seq-pager' }, row);
    const arrow = (glyph: string, label: string, off: boolean) => {
      const button = textEl('button', off ? 'page-btn page-btn-disabled' : 'page-btn', glyph, pager);
      button.setAttribute('aria-label', label);
      if (off) button.tabIndex = -1;
      return button;
    };
    const back = arrow('◀', 'Previous page', shown === 0);
    const number = textEl('span', 'page-num', String(shown + 1), pager);
    const on = arrow('▶', 'Next page', shown === last);
    const pattern = this._viewPattern;
    eventManager.on(pager, 'click', (event) => {
      const next = this._pageOf(pattern, track) + arrowPairSide(event, pager, back, on, number);
      if (next < 0 || next > last) return;
      this._setPageOf(pattern, track, next);
      // The other rows keep what fingers are painting on them.
      this._rebuildStepRow(this._viewedPos(track) ?? -1);
    });
  }

  /** Invisible copies of a row's parts give the button the width of a track's name. */
  _buildAddRow(this: PelmatraApp): HTMLElement {
    const row = createEl('div', { class: 'seq-pad-row seq-add-row' });
    const off = this._trackCount >= this.MAX_PADS || !this._currentKit();
    const add = textEl('button', `seq-pad-btn seq-add-btn${off ? ' disabled' : ''}`, '+ Add', row);
    eventManager.on(add, 'click', () => this._addTrack());
    createEl('div', { class: 'seq-steps seq-add-spacer' }, row);
    const pager = createEl('div', { class: 'seq-pager' }, row);
    textEl('span', 'page-btn seq-add-spacer', '◀', pager);
    textEl('span', 'page-num seq-add-spacer', '1', pager);
    textEl('span', 'page-btn seq-add-spacer', '▶', pager);
    return row;
  }

  /** Asks for a redraw of the whole grid: one a frame, however many ask, and from freshly pulled data. */
  _scheduleStepsAreaRender(this: PelmatraApp): void {
    if (this._stepsAreaRenderPending) return;
    this._stepsAreaRenderPending = true;
    nextFrame(() => {
      this._stepsAreaRenderPending = false;
      this._registerCurrentSlotViews();
      this._refreshFromStore(() => {
        const grid = this._stepGridEl();
        if (grid) this._renderStepsArea(grid);
      });
    });
  }

  /** Replaces the rows whose tracks changed. False when only a full redraw is safe; then nothing was touched. */
  _patchStepRows(this: PelmatraApp, container: HTMLElement | null): boolean {
    if (!container || container.classList.contains('steps-area-pending')) return false;
    const view = this._patternView('steps', this._viewPattern);
    const stale = this._staleStepRows(view);
    if (!stale) return false;
    if (stale.size === 0) return true;
    const slot = this._snapCurSlot;
    if (slot.pending) return false;
    const drawable = Math.min(this._trackCount, slot.tracks.length);
    const rows = new Map<number, Element>();
    for (const pad of stale) {
      const row = pad < drawable && this._trackIdAt(pad) !== this._provisionalPad && rowOf(container, pad);
      if (!row) return false;
      rows.set(pad, row);
    }
    this._replaceStepRows(rows, slot, container);
    this._noteStepsPainted(view);
    return true;
  }

  /** Redraws one row in place: other rows may be under a finger. */
  _rebuildStepRow(this: PelmatraApp, pad: number): void {
    const container = this._stepGridEl();
    if (!container) return;
    const row = rowOf(container, pad);
    const slot = this._snapCurSlot;
    if (!row || slot.pending) this._renderStepsArea(container);
    else this._replaceStepRows(new Map([[pad, row]]), slot, container);
  }

  _replaceStepRows(this: PelmatraApp, rows: ReadonlyMap<number, Element>, slot: Slot, container: HTMLElement): void {
    const context = this._stepRowContext(slot, container);
    for (const [pad, row] of rows) {
      eventManager.clean(row);
      const drawn = this._buildStepRow(pad, context);
      if (onScreen(row)) keepInReach([drawn]);
      row.replaceWith(drawn);
    }
    this._updateStepHighlight();
    this._syncSidebarTargetClass();
    this._paintUndoFlash();
  }

  _stepGridEl(): HTMLElement | null {
    return byId('steps-area');
  }

  _stepRowWrap(this: PelmatraApp, pad: number): HTMLElement | null {
    const grid = this._stepGridEl();
    return grid && (rowOf(grid, pad)?.querySelector<HTMLElement>('.seq-steps') ?? null);
  }

  /** The one writer of the index of cells. */
  _indexStepCell(this: PelmatraApp, pad: number, step: number, el: Element): void {
    const cells = this._stepElByPad[pad];
    const drawn = cells?.get(step);
    if (drawn) drawn.push(el);
    else cells?.set(step, [el]);
  }

  /** Every cell drawn for an entry: two where it runs round the track's end, none on another page. */
  _stepCells(this: PelmatraApp, pad: number, step: number): readonly Element[] {
    const drawn = this._stepElByPad[pad]?.get(step);
    if (!drawn) return EMPTY_CELLS;
    if (drawn.every((cell) => cell.isConnected)) return drawn;
    const here = drawn.filter((cell) => cell.isConnected);
    return here.length > 0 ? here : EMPTY_CELLS;
  }

  /** The one that a drag holds: the head where the page has it. */
  _stepCell(this: PelmatraApp, pad: number, step: number): Element | null {
    const cells = this._stepCells(pad, step);
    return cells.find((cell) => !cell.classList.contains('seq-step-tail')) ?? cells[0] ?? null;
  }

  /** Puts a picture of an entry on a page that has none. The next build of the row drops it. */
  _stampStepCell(this: PelmatraApp, pad: number, step: number, stamp: Element): Element | null {
    const wrap = this._stepRowWrap(pad);
    if (!wrap) return null;
    const copy = stamp.cloneNode(true) as Element;
    wrap.append(copy);
    this._indexStepCell(pad, step, copy);
    return copy;
  }

  _gridAxis(this: PelmatraApp): GridAxis {
    return this._trackerLayout ? DOWN : ACROSS;
  }

  _spanOwner(pattern: { readonly steps: readonly Cell[] }, stepIdx: number, trackLen?: number): number | null {
    return spanOwner(pattern.steps, stepIdx, trackLen);
  }
}

const padOf = (row: Element): string | undefined => (row as HTMLElement).dataset.pad;

/** The browser draws no other rows. */
function onScreen(row: Element): boolean {
  return row.firstElementChild?.checkVisibility({ contentVisibilityAuto: true }) === true;
}

/** For rows drawn in place of others that were on the screen: a quick finger lands on them before their first frame. */
function keepInReach(rows: readonly Element[]): void {
  for (const row of rows) row.classList.add('seq-pad-row-fresh');
  nextFrame(() => {
    for (const row of rows) row.classList.remove('seq-pad-row-fresh');
  });
}

function rowOf(grid: Element, pad: number): Element | null {
  return grid.querySelector(`.seq-pad-row[data-pad="${pad}"]`);
}

/** A full grid has more than a thousand of these. */
function cellEl(className: string, style: string, wrap: ParentNode): HTMLElement {
  const cell = document.createElement('div');
  cell.className = className;
  cell.style.cssText = style;
  wrap.append(cell);
  return cell;
}

function baseLayer({ from, size, length }: Page, shade: string, layers: Map<string, DocumentFragment>): Node {
  const key = `${from} ${length} ${shade}`;
  let layer = layers.get(key);
  if (!layer) {
    layer = document.createDocumentFragment();
    for (let column = 1; column <= size; column++) {
      const step = from + column - 1;
      const look = step >= length ? ' seq-step-empty' : beatShadeClass(shade, step);
      const cell = cellEl(`seq-step seq-step-bg${look}`, `grid-column:${column};z-index:0`, layer);
      cell.setAttribute('aria-hidden', 'true');
    }
    layers.set(key, layer);
  }
  return layer.cloneNode(true);
}

function pieceClass({ kind, step: at, onward }: Piece, step: DenseStep, shade: string): string {
  const override = step.active && stepOverrideActive(step) ? ' seq-step-override' : '';
  if (kind === 'tail' || kind === 'wrapped') return `seq-step active seq-step-tail${override}`;
  const silent = step.active && step.notes.length === 0 ? ' seq-step-silent' : '';
  const active = step.active ? ' active' : '';
  return `seq-step${beatShadeClass(shade, at)}${active}${override}${silent}${onward ? ' seq-step-overflow' : ''}`;
}

function fillPiece(
  cell: HTMLElement,
  { kind, step: at, onward }: Piece,
  step: DenseStep,
  { BACK, ONWARD, WRAPPED }: StepRowContext,
  sounding: (note: number) => number,
): void {
  if (kind === 'tail' || kind === 'wrapped') {
    cell.textContent = `${kind === 'tail' ? BACK : WRAPPED} ${at + 1}`;
  } else if (step.active && step.notes.length > 0) {
    drawNotes(cell, step.notes, sounding);
    if (onward) textEl('span', 'step-num step-num-onward', ONWARD, cell);
  } else {
    textEl('span', 'step-num', onward ? `${at + 1} ${ONWARD}` : String(at + 1), cell);
  }
}

function drawNotes(cell: HTMLElement, notes: readonly Note[], sounding: (note: number) => number): void {
  const overlay = createEl('div', { class: 'step-notes' }, cell);
  const mean = notes.reduce((sum, { velocity }) => sum + velocity, 0) / notes.length || 0;
  const meter = createEl('span', { class: 'step-vel' }, overlay);
  meter.style.setProperty('--vel', Math.min(Math.max(mean, 0), 1).toFixed(3));
  for (const { noteNum } of notes.toSorted((a, b) => a.noteNum - b.noteNum)) {
    const heard = sounding(noteNum);
    textEl('span', heard === noteNum ? 'step-note' : 'step-note step-note-lensed', midiNoteName(heard), overlay);
  }
}

installMixin(AppGrid);
