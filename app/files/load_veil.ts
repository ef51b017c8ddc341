// The veil over a load: nothing the user does may meet a project that is being replaced. A short one is never seen.

import { createEl, textEl } from '../ui';

const LOAD_VEIL_TEXT_MS = 200;

const swallow = (event: Event): void => {
  event.preventDefault();
  event.stopImmediatePropagation();
};

/** A dialog that cannot be cancelled: Back does nothing while it is up. */
export async function underVeil<T>(run: () => Promise<T>): Promise<T> {
  const veil = createEl('div', { class: 'knob-dialog-overlay load-veil' }, document.body);
  const keys = ['keydown', 'keyup'] as const;
  for (const name of keys) addEventListener(name, swallow, true);
  const slow = setTimeout(() => {
    veil.classList.add('load-veil-shown');
    textEl('div', 'knob-dialog-title', 'Loading…', createEl('div', { class: 'knob-dialog-box', role: 'status' }, veil));
  }, LOAD_VEIL_TEXT_MS);
  try {
    return await run();
  } finally {
    clearTimeout(slow);
    for (const name of keys) removeEventListener(name, swallow, true);
    veil.remove();
  }
}
