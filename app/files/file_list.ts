/**
 * The rows of a folder. Only those in sight stand in the page, each at its own place: a folder of thousands costs what a
 * screenful does.
 */
import type { StoreEntry } from '../../vocabulary';
import { createEl, textEl } from '../ui';

/** Screens drawn above and below the one in sight: a fling may outrun the page. */
const SPARE = 0.75;

/**
 * Each function gives the row to go to and may overshoot either end, since onKey() clamps the
 * result.
 */
const KEYS: Readonly<Record<string, (at: number, page: number) => number>> = {
  ArrowDown: (at) => at + 1,
  ArrowUp: (at) => at - 1,
  PageDown: (at, page) => at + page,
  PageUp: (at, page) => at - page,
  Home: () => 0,
  End: () => Number.MAX_SAFE_INTEGER,
};

/**
 * `show` sets a folder's entries, and `paint` then keeps `drawn` in step with the scroll position.
 * Height and places come from the style properties `--rows` and `--at`, and row height is measured
 * back from the page.
 */
export class FileList {
  readonly el = createEl('div', { class: 'fb-list', role: 'listbox', tabindex: 0, 'aria-label': 'Files' });
  private readonly rows = createEl('div', { class: 'fb-rows', role: 'presentation' }, this.el);
  /**
   * Keyed by index into `entries`, so it holds for the current entries only and `show` clears it.
   */
  private readonly drawn = new Map<number, HTMLElement>();
  private entries: readonly StoreEntry[] = [];
  /**
   * A name, not an index. A folder of that name does not count as selected.
   */
  private selected: string | null = null;
  /** Where the keys are. */
  private cursor = -1;

  constructor(
    private readonly draw: (entry: StoreEntry, row: HTMLElement) => void,
    /** The keys have come to a row. */
    private readonly reached: (entry: StoreEntry) => void,
  ) {
    this.el.addEventListener('scroll', () => this.paint(), { passive: true });
    this.el.addEventListener('keydown', (event) => this.onKey(event));
    // Also paints once the list first gets a size, for a `show` that ran while it had none.
    new ResizeObserver(() => this.paint()).observe(this.el);
  }

  get scroll(): number {
    return this.el.scrollTop;
  }

  /** `line` stands under the rows. */
  show(entries: readonly StoreEntry[], line: string | null, selected: string | null, scroll: number): void {
    this.entries = entries;
    this.cursor = -1;
    this.drawn.clear();
    this.rows.replaceChildren();
    this.rows.style.setProperty('--rows', String(entries.length));
    this.el.querySelector('.fb-line')?.remove();
    if (line) textEl('div', 'fb-line', line, this.el);
    // Follows the row count and the line, because the browser limits scrollTop to the height of
    // the content.
    this.el.scrollTop = scroll;
    this.select(selected);
    this.paint();
  }

  /** A way on, under the line that says there is nothing. */
  offer(label: string, press: () => void): void {
    // Needs a `show` with a line before it; the next `show` removes the line and this button with
    // it.
    const line = this.el.querySelector('.fb-line');
    const way = textEl('button', 'knob-dialog-btn fb-way', label, line);
    way.type = 'button';
    way.addEventListener('click', press);
  }

  /** In place: the row may be under a finger. */
  select(name: string | null): void {
    this.selected = name;
    // The cursor stays only if its own row is the one selected, as when `reached` selects the row
    // the keys came to.
    if (this.entries[this.cursor]?.name !== name) this.cursor = -1;
    if (this.cursor < 0) this.el.removeAttribute('aria-activedescendant');
    for (const [at, row] of this.drawn) this.mark(at, row);
  }

  entryOf(target: EventTarget | null): StoreEntry | undefined {
    const row = target instanceof Element ? target.closest<HTMLElement>('.fb-row') : null;
    return row ? this.entries[Number(row.dataset.at)] : undefined;
  }

  /** The row that the keys are on, or else the selected one. */
  get current(): StoreEntry | undefined {
    return this.entries[this.cursor] ?? this.entries.find(({ name, isDir }) => !isDir && name === this.selected);
  }

  private mark(at: number, row: HTMLElement): void {
    const { name, isDir } = this.entries[at];
    const selected = !isDir && name === this.selected;
    row.classList.toggle('selected', selected);
    row.setAttribute('aria-selected', String(selected));
    row.classList.toggle('fb-cursor', at === this.cursor);
    // The tab key visits the buttons of one row, not of thousands.
    for (const button of row.querySelectorAll('button')) button.tabIndex = at === this.cursor || selected ? 0 : -1;
  }

  private rowHeight(): number {
    // 100 rows in 4800 pixels give 48. An empty list divides by 1, not 0.
    return this.rows.getBoundingClientRect().height / Math.max(this.entries.length, 1);
  }

  private paint(): void {
    const height = this.rowHeight();
    // No height means an empty or hidden list, and the divisions below would fail.
    if (!height) return;
    const { scrollTop, clientHeight } = this.el;
    // With rows of 50, a view of 400 and scrollTop 1000, `spare` is 300: first is 700 / 50 = 14,
    // end is 1700 / 50 = 34, so rows 14 to 33 are drawn.
    const spare = clientHeight * SPARE;
    const first = Math.max(0, Math.floor((scrollTop - spare) / height));
    const end = Math.min(this.entries.length, Math.ceil((scrollTop + clientHeight + spare) / height));
    for (const [at, row] of this.drawn) {
      if (at >= first && at < end) continue;
      row.remove();
      this.drawn.delete(at);
    }
    for (let at = first; at < end; at++) if (!this.drawn.has(at)) this.drawn.set(at, this.makeRow(at));
  }

  private makeRow(at: number): HTMLElement {
    const row = createEl('div', { class: 'fb-row', role: 'option', id: `fb-row-${at}`, 'data-at': at });
    row.style.setProperty('--at', String(at));
    // Comes before mark(), which sets the tabIndex of the buttons drawn here.
    this.draw(this.entries[at], row);
    this.mark(at, row);
    this.rows.append(row);
    return row;
  }

  private onKey(event: KeyboardEvent): void {
    // Keys pressed on a button inside a row bubble up to here and are left to that button.
    if (event.target !== this.el || this.entries.length === 0) return;
    const move = Object.hasOwn(KEYS, event.key) ? KEYS[event.key] : null;
    if (!move || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    // One row less than fits, so a row of the old page stays in sight: 400 / 50 = 8 gives 7.
    const page = Math.max(1, Math.floor(this.el.clientHeight / this.rowHeight()) - 1);
    // Without a current row this is -1, so ArrowDown leads to row 0.
    const from = this.current ? this.entries.indexOf(this.current) : -1;
    this.cursor = Math.min(Math.max(move(from, page), 0), this.entries.length - 1);
    this.reveal(this.cursor);
    // reveal() has just painted, so the row with this id is in the page.
    this.el.setAttribute('aria-activedescendant', `fb-row-${this.cursor}`);
    for (const [at, row] of this.drawn) this.mark(at, row);
    this.reached(this.entries[this.cursor]);
  }

  bringIntoView(name: string): void {
    const at = this.entries.findIndex((entry) => !entry.isDir && entry.name === name);
    if (at >= 0) this.reveal(at);
  }

  private reveal(at: number): void {
    const height = this.rowHeight();
    const top = at * height;
    // The least scroll that shows the whole row. For row 20 of height 50 in a view of 400, top is
    // 1000 and lowest 650: a scroll of 500 becomes 650, 1200 becomes 1000, and 800 stays.
    const lowest = top + height - this.el.clientHeight;
    if (this.el.scrollTop > top) this.el.scrollTop = top;
    else if (this.el.scrollTop < lowest) this.el.scrollTop = lowest;
    // The scroll event comes later, and callers need the row now.
    this.paint();
  }
}
