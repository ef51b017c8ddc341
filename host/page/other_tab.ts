/** All that is left of a page whose project another tab has: a word about it, and the way back. */
import { attempt } from '../../vocabulary/attempt';
import { BUSY_LOCK } from '../../vocabulary/bridge';

/** The project comes here again: also from a tab that is busy, which nobody else would take it from. */
async function goOn(): Promise<void> {
  await attempt(() => navigator.locks.request(BUSY_LOCK, { steal: true }, () => {}))?.catch(() => {});
  location.reload();
}

export function showOtherTab(): void {
  const surface = document.createElement('dialog');
  surface.className = 'other-tab';
  const icon = new Image();
  icon.src = 'img/app.svg';
  icon.alt = '';
  const title = document.createElement('h1');
  title.textContent = 'Pelmatra is open in another tab';
  const button = document.createElement('button');
  button.className = 'knob-dialog-btn knob-dialog-ok';
  button.textContent = 'Go on here';
  button.onclick = () => void goOn();
  surface.append(icon, title, button);
  document.body.append(surface);
  // Nothing lies behind it: Escape and Back would open a view without an engine.
  surface.onclose = () => surface.showModal();
  surface.showModal();
}
