// What the dialog of a problem report shows and asks, down to its buttons.

import type { Incident } from '../../vocabulary';
import { ABOUT_EMAIL } from '../shell/about';
import { incidentSentence, reportContainsLine } from '../shell/wording';
import { createEl, eventManager, textEl } from '../ui';

export const UNBUILT = 'The report could not be built.';

export interface ReportForm {
  /** What went wrong, in the player's words; may be empty. */
  readonly description: () => string;
  readonly includesProject: () => boolean;
  /** Puts a report into the preview. */
  readonly show: (text: string) => void;
}

/** `refresh` shows the report with the description as it stands, before the preview opens. */
export function reportForm(box: HTMLElement, incident: Incident | null, refresh: () => Promise<unknown>): ReportForm {
  textEl('div', 'knob-dialog-title', incident ? 'Pelmatra closed unexpectedly' : 'Report a problem', box);
  const why = incident
    ? incidentSentence(incident)
    : 'This sends me what your device and this project look like right now, so I can work out what went wrong.';
  textEl('div', 'report-dialog-msg', why, box);

  const described = createEl('div', { class: 'report-desc-row' }, box);
  textEl('label', 'report-desc-label', 'Description', described).htmlFor = 'report-description';
  const placeholder = 'What went wrong, and what you were doing when it did.';
  const field = { id: 'report-description', class: 'sb-textarea report-desc-input', rows: 3, placeholder };
  const description = createEl('textarea', field, described);

  const contains = createEl('div', { class: 'report-contains-row' }, box);
  textEl('div', 'report-dialog-msg', reportContainsLine(Boolean(incident?.trace)), contains);
  const view = textEl('button', 'knob-dialog-btn report-view-btn', 'View', contains);
  const payload = textEl('pre', 'report-payload hidden', '', box);
  let open = false;
  eventManager.on(view, 'click', async () => {
    open = !open;
    if (open) await refresh();
    // A second tap may have come meanwhile.
    payload.classList.toggle('hidden', !open);
    view.textContent = open ? 'Hide' : 'View';
    // On a low screen it opens behind the buttons.
    if (open) contains.scrollIntoView();
  });

  const optIn = createEl('div', { class: 'report-optin-row' }, box);
  const include = createEl('input', { type: 'checkbox', id: 'report-include-project' }, optIn);
  textEl('label', 'report-optin-label', 'Include my project', optIn).htmlFor = include.id;
  const note = (text: string) => textEl('div', 'report-optin-note', text, box);
  note('Helps me reproduce the bug. This is your music — only tick it if you’re happy to share this song with me.');
  if (ABOUT_EMAIL) {
    const attached = note('With the project attached, fewer apps can accept the report — email is the reliable one.');
    attached.classList.add('hidden');
    eventManager.on(include, 'change', () => attached.classList.toggle('hidden', !include.checked));
  }

  return {
    description: () => description.value.trim(),
    includesProject: () => include.checked,
    show: (text) => {
      payload.textContent = text || UNBUILT;
    },
  };
}
