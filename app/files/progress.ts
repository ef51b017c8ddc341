// How far a long work is, with a way to end it.

import { addDialogButtons, createEl, eventManager, textEl, wireDialogDismiss } from '../ui';

export interface ProgressBox {
  readonly overlay: HTMLElement;
  /** The one line that tells how far it is. */
  readonly msg: HTMLElement;
  /** What it does is for the flow to say. */
  readonly cancelBtn: HTMLButtonElement;
}

/** A stray tap on the backdrop must not throw work away. */
export function openProgress(title: string, line: string, layer: string): ProgressBox {
  const overlay = createEl('div', { class: layer }, document.body);
  const box = createEl('div', { class: 'knob-dialog-box', role: 'dialog', 'aria-modal': 'true' }, overlay);
  textEl('div', 'knob-dialog-title', title, box);
  const msg = textEl('div', 'knob-dialog-msg export-progress-msg', line, box);
  const [cancelBtn] = addDialogButtons(box, [{ label: 'Cancel', press: () => {} }]);
  wireDialogDismiss(overlay, () => cancelBtn.click(), { backdrop: false });
  box.tabIndex = -1;
  box.focus({ preventScroll: true });
  return { overlay, msg, cancelBtn };
}

/** In ms: what is over sooner is never seen. */
const PATIENCE = 200;

/** A work over an open file browser. */
export class Progress {
  cancelled = false;
  private line = '';
  private box: ProgressBox | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly title: string) {}

  /** False once the user has had enough. */
  show(line: string): boolean {
    this.line = line;
    if (this.box) this.box.msg.textContent = line;
    else this.timer ??= setTimeout(() => this.open(), PATIENCE);
    return !this.cancelled;
  }

  /** It may begin again behind a question. */
  end(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (!this.box) return;
    eventManager.clean(this.box.overlay);
    this.box.overlay.remove();
    this.box = null;
  }

  private open(): void {
    this.box = openProgress(this.title, this.line, 'fb-overlay');
    const { cancelBtn } = this.box;
    cancelBtn.onclick = () => {
      this.cancelled = true;
      cancelBtn.disabled = true;
    };
  }
}
