// Under the form: the buttons that roll and step through the session's rolls, and where its list stands. One request is
// under way at a time; what is tapped meanwhile is not kept for later.

import { createEl, eventManager, textEl } from '../ui';

/** The roll that sounds, of `count`. */
export interface Position {
  readonly at: number;
  readonly count: number;
}
export const NO_ROLL: Position = { at: -1, count: 0 };

/** Each ask answers the new position, or the sentence that says why there is none. */
export interface Asks {
  readonly roll: () => Promise<Position | string>;
  readonly step: (delta: -1 | 1) => Promise<Position | string>;
}

export class RollControls {
  private position = NO_ROLL;
  private pending: Promise<void> | null = null;
  /** What a request threw; it is passed on when the dialog has closed. */
  fault: { readonly error: unknown } | null = null;

  private readonly back: HTMLButtonElement;
  private readonly forward: HTMLButtonElement;
  private readonly status: HTMLElement;
  private readonly note: HTMLElement;

  constructor(
    host: Element,
    asks: Asks,
    private readonly failed: () => void,
  ) {
    const row = createEl('div', { class: 'rnd-rolls' }, host);
    const button = (label: string, ask: () => Promise<Position | string>) => {
      const made = textEl('button', 'knob-dialog-btn', label, row);
      made.type = 'button';
      eventManager.on(made, 'click', () => this.run(ask));
      return made;
    };
    this.back = button('Back', () => asks.step(-1));
    button('Roll', asks.roll).classList.add('rnd-roll');
    this.forward = button('Forward', () => asks.step(1));
    this.status = textEl('div', 'rnd-status', '', host);
    this.note = textEl('div', 'knob-dialog-msg rnd-note', '', host);
    this.paint();
  }

  /** Once a request that is under way has landed. */
  async settled(): Promise<void> {
    await this.pending;
  }

  private run(ask: () => Promise<Position | string>): void {
    if (this.pending) return;
    this.pending = ask()
      .then((answer) => {
        const refusal = typeof answer === 'string';
        if (!refusal) this.position = answer;
        this.note.textContent = refusal ? answer : '';
      })
      .catch((error) => {
        this.fault = { error };
        this.failed();
      })
      .finally(() => {
        this.pending = null;
        this.paint();
      });
  }

  private paint(): void {
    const { at, count } = this.position;
    this.back.disabled = count === 0 || at <= 0;
    this.forward.disabled = count === 0 || at >= count - 1;
    this.status.textContent = count === 0 ? '' : `${at + 1} / ${count}`;
  }
}
