// The sequencer screen with made-up music: the elements and marks that the grid and the keyboard draw.

import { beatShadeClass, createEl, createSelect, midiNoteName, textEl } from '../../app/ui';

/**
 * Only appends, so it is meant to be called once for a row.
 */
export function drawPatternBar(row: HTMLElement): void {
  const project = createEl('div', { class: 'kp-half kp-half-project' }, row);
  textEl('button', 'kp-project', 'Night drive', project);
  addPencil(project, 'kp-edit kp-edit-proj');
  const pattern = createEl('div', { class: 'kp-half kp-half-pattern' }, row);
  textEl('label', 'kp-label', 'Pattern/Kit', pattern);
  const names = ['Intro', 'Verse', 'Verse 2 with a long name', 'Chorus', 'Break', 'Outro'];
  // The index serves as the value, so the 1 passed below selects 'Verse (Dusty)'.
  const patterns = names.map((name, i) => [i, `${name} (Dusty)`] as const);
  createSelect('kp-sel kp-pat-sel', patterns, 1, pattern);
  textEl('button', 'kp-cue', '▶', pattern);
  addPencil(pattern, 'kp-edit kp-edit-pat sb-target');
}

function addPencil(half: Element, className: string): void {
  createEl('img', { src: 'img/edit.svg', alt: 'Edit' }, createEl('button', { class: className }, half));
}

/** Track name, marks of the name button, and entries as step, length, notes. */
type Entry = readonly [step: number, span: number, ...notes: number[]];
/**
 * Steps count from 0: [0, 3, 33] starts at the first step and lasts three. An entry without notes
 * is silent, and Bass ends with one that runs past step 16. The order of tracks matters, because
 * drawGrid gives rows 1, 3 and 5 marks of their own.
 */
const TRACKS: readonly (readonly [name: string, marks: string, ...entries: Entry[]])[] = [
  ['Kick', '', [0, 1, 36], [4, 1, 36], [8, 1, 36], [11, 1, 36], [12, 1, 36]],
  ['Snare', 'selected', [4, 1, 38], [12, 1, 38], [15, 1]],
  ['Hat closed', 'pad-muted', [0, 1, 42], [2, 1, 42], [4, 1, 42], [6, 1, 42], [8, 1, 42], [10, 1, 42]],
  ['Bass', '', [0, 3, 33], [3, 1, 45], [6, 2, 36], [8, 4, 31], [14, 4, 33]],
  ['Keys', 'pad-soloed', [0, 8, 60, 63, 67], [8, 4, 58, 62, 65]],
  ['Lead', '', [5, 1, 72], [7, 2, 75]],
  ['Pad 7', ''],
  ['Texture', '', [0, 16, 48]],
];
/**
 * Has 16 characters, as many as the steps drawn, and is read by step index.
 */
const SHADE = '1030203010302030';

/**
 * Starts from an empty row, so it can run again whenever the screen turns. `tracker` changes only
 * a class and the arrow on notes that run on: the elements stay the same.
 */
export function drawGrid(row: HTMLElement, tracker: boolean): void {
  row.replaceChildren();
  const area = createEl('div', { id: 'steps-area', class: 'steps-area', style: '--page-steps: 16' }, row);
  area.classList.toggle('tracker-layout', tracker);
  TRACKS.forEach(([name, marks, ...entries], pad) => {
    const line = createEl('div', { class: 'seq-pad-row', 'data-pad': pad }, area);
    textEl('button', `seq-pad-btn ${marks}`, name, line);
    const steps = createEl('div', { class: 'seq-steps' }, line);
    // Holds every step under an entry: [6, 2, 36] covers 6 and 7. Steps beyond 15 may get in but
    // are never asked for.
    const covered = new Set(entries.flatMap(([at, span]) => Array.from({ length: span }, (_, i) => at + i)));
    for (let i = 0; i < 16; i++) {
      // Row 5, Lead, stands for a track of 12 steps: its last four are drawn as empty and get no
      // cell or number on top.
      const shade = pad === 5 && i > 11 ? ' seq-step-empty' : beatShadeClass(SHADE, i);
      // The background goes into each column, even under a long note, while the numbered cell
      // follows only where no entry lies.
      createEl('div', { class: `seq-step seq-step-bg${shade}`, style: `grid-column:${i + 1};z-index:0` }, steps);
      if (covered.has(i) || (pad === 5 && i > 11)) continue;
      const cell = createEl('div', { class: `seq-step${shade}`, style: `grid-column:${i + 1};z-index:0` }, steps);
      textEl('span', 'step-num', String(i + 1), cell);
    }
    for (const [at, span, ...notes] of entries) {
      // Cuts a note at the end of the page. For [14, 4, 33] that leaves 2 of 4 steps: column 15,
      // span 2, z-index 31. Later entries lie above earlier ones and above the cells at 0.
      const shown = Math.min(span, 16 - at);
      const style = `grid-column:${at + 1}/span ${shown};z-index:${at + 17};--span:${shown}`;
      // Joined without a separator, so each mark brings its own leading space. The last one puts
      // the playhead on step 4: a note from 0 over 8 steps is playing, but one from 3 over 1 step
      // has just ended.
      const marked = [
        beatShadeClass(SHADE, at),
        notes.length ? '' : ' seq-step-silent',
        span > shown ? ' seq-step-overflow' : '',
        pad === 1 && at === 12 ? ' selected' : '',
        pad === 3 && at === 6 ? ' seq-step-override' : '',
        at <= 4 && at + span > 4 ? ' playing' : '',
      ];
      const cell = createEl('div', { class: `seq-step${marked.join('')} active`, style }, steps);
      // A silent entry shows its step number, counted from 1, where another shows its notes.
      if (notes.length === 0) textEl('span', 'step-num', String(at + 1), cell);
      else drawNotes(cell, notes);
      if (span > shown) textEl('span', 'step-num step-num-onward', tracker ? '↓' : '→', cell);
    }
    drawPager(line, '');
  });
  const add = createEl('div', { class: 'seq-pad-row seq-add-row' }, area);
  textEl('button', 'seq-pad-btn seq-add-btn', '+ Add', add);
  createEl('div', { class: 'seq-steps seq-add-spacer' }, add);
  // The add row gets steps and a pager as well, marked as spacers, so that it has the same columns
  // as the tracks above.
  drawPager(add, ' seq-add-spacer');
}

/**
 * The velocity bar belongs to the whole step, so a chord has one bar and a label for each note.
 */
function drawNotes(cell: Element, notes: readonly number[]): void {
  const overlay = createEl('div', { class: 'step-notes' }, cell);
  createEl('span', { class: 'step-vel', style: '--vel:0.8' }, overlay);
  for (const note of notes) textEl('span', 'step-note', midiNoteName(note), overlay);
}

function drawPager(line: Element, mark: string): void {
  const pager = createEl('div', { class: 'seq-pager' }, line);
  textEl('button', `page-btn page-btn-disabled${mark}`, '◀', pager);
  textEl('span', `page-num${mark}`, '1', pager);
  textEl('button', `page-btn${mark}`, '▶', pager);
}

const BLACK = [1, 3, 6, 8, 10];
/**
 * Keys are semitones above the leftmost key, not within an octave. 19 joins two states, and 9 and
 * 10 show the same mark on a white and on a black key.
 */
const MARKS: Record<number, string> = {
  7: 'kb-pressed',
  12: 'kb-selected',
  16: 'kb-latched',
  19: 'kb-selected kb-pressed',
  9: 'kb-oos',
  10: 'kb-oos',
};

export function drawKeyboard(row: HTMLElement): void {
  const wrap = createEl('div', { class: 'kb-wrap' }, row);
  const left = createEl('div', { class: 'kb-left' }, wrap);
  const buttons = createEl('div', { class: 'kb-btn-row' }, left);
  textEl('button', 'kb-accent-btn', 'Acct', buttons);
  textEl('button', 'kb-hold-btn active', 'Hold', buttons);
  const octave = createEl('div', { class: 'kb-oct-ctrl' }, left);
  textEl('button', 'oct-btn', '◀', octave);
  textEl('span', 'oct-label', 'Oct 4', octave);
  textEl('button', 'oct-btn', '▶', octave);

  const keys = createEl('div', { class: 'kb-keys' }, wrap);
  // Two octaves and the closing C: 25 keys, 15 of them white, so each white one takes 100 / 15,
  // about 6.67% of the width.
  const semis = Array.from({ length: 25 }, (_, semi) => semi);
  const whites = semis.filter((semi) => !BLACK.includes(semi % 12));
  const share = 100 / whites.length;
  whites.forEach((semi, i) => {
    const style = `left:${i * share}%;width:calc(${share}% - 1px)`;
    const key = createEl('div', { class: `kb-white ${MARKS[semi] ?? ''}`, style }, keys);
    if (semi % 12 === 0) textEl('span', 'kb-note-label', midiNoteName(60 + semi), key);
  });
  for (const semi of semis.filter((each) => BLACK.includes(each % 12))) {
    // Finds the white key a semitone below, which each black key has. For semitone 6 that is 5,
    // the fourth white key, so the left edge is 4 shares in, at about 26.7%.
    const gap = whites.indexOf(semi - 1);
    const style = `left:${(gap + 1) * share}%;width:${0.6 * share}%`;
    createEl('div', { class: `kb-black ${MARKS[semi] ?? ''}`, style }, keys);
  }
}
