// The sidebar, the song and Settings with made-up content, in the elements those screens draw.

import { createEl, createSelect, Knob, paintVu, RangeInput, textEl } from '../../app/ui';

/**
 * The second value is a class suffix with its own leading space, so an empty one adds nothing and
 * ' active' gives 'sb-tab active'. Tab and button both carry it.
 */
function addTabs(panel: HTMLElement): void {
  const tabs = createEl('div', { class: 'sb-tabs' }, panel);
  for (const [name, on] of [
    ['Track', ''],
    ['Synth', ' active'],
  ]) {
    const tab = createEl('div', { class: `sb-tab${on}` }, tabs);
    textEl('button', `sb-tab-btn${on}`, name, tab);
    textEl('button', 'sb-tab-more', '⋮', tab);
  }
}

/**
 * Returns both elements because controls go to two places: rows into the section, a select or a
 * lamp into the heading itself.
 */
function addHeading(panel: HTMLElement, title: string): { section: HTMLElement; heading: HTMLElement } {
  const section = createEl('div', { class: 'sb-subsection' }, panel);
  return { section, heading: textEl('h5', 'sb-hdr-has-ctl', title, section) };
}

/**
 * Spreads the values without chance, so the picture is the same each time: 0.2, 0.57, 0.94, then
 * 1.31 wraps to 0.31. The remainder keeps them below 1, inside the knob's range. Knobs come back
 * in the order of the names, which callers rely on when they pick one by index.
 */
function addKnobs(section: HTMLElement, ...names: string[]): Knob[] {
  const row = createEl('div', { class: 'knobs-row' }, section);
  return names.map((name, i) => new Knob(row, name, 0, 1, (i * 0.37 + 0.2) % 1, () => {}));
}

/**
 * Each text is its own value, and the first choice is the selected one, so callers put what should
 * show in front.
 */
function addSelect(section: HTMLElement, label: string, ...choices: string[]): void {
  const wrap = createEl('div', { class: 'sb-select-wrap' }, section);
  textEl('label', '', label, wrap);
  createSelect(
    'sb-select',
    choices.map((text) => [text, text] as const),
    choices[0],
    wrap,
  );
}

/**
 * Appends without clearing the panel first, unlike the song and Settings below, so a second call
 * on the same panel would draw everything twice.
 */
export function drawSidebar(panel: HTMLElement): void {
  createEl('div', { class: 'sidebar-gutter' }, panel);
  addTabs(panel);
  const title = createEl('input', { class: 'sb-title-input', placeholder: 'Voice name' }, panel);
  title.value = 'Snare, dusty';
  paintVu(createEl('div', { class: 'sb-vu' }, panel), 0.3);

  const output = addHeading(panel, 'Output');
  addSelect(output.section, 'Pitch', 'Follows transpose and scale', 'Fixed');
  // Index 1 is Pan, which shows how a knob looks when an automation lane locks it. A name added in
  // front of it moves the mark.
  addKnobs(output.section, 'Level', 'Pan', 'Reverb', 'Delay', 'Porta time')[1].setLaneLocked(true);

  const osc = addHeading(panel, 'Oscillator 1');
  const wave = ['Saw', 'Square', 'Wavetable'].map((text) => [text, text] as const);
  createSelect('sb-select sb-hdr-ctl', wave, 'Saw', osc.heading);
  addSelect(osc.section, 'Send to', 'Filter 1', 'Direct (skip both)');
  const knobs = addKnobs(osc.section, 'Level', 'Oct', 'Tune', 'Fine', 'Fold', 'PD', 'Feedback');
  // Index 3 is Fine, the one knob here that shows the look of an overridden value.
  knobs[3].el.classList.add('voice-overridden');

  const envelope = addHeading(panel, 'Frequency envelope');
  envelope.heading.classList.add('sb-hdr-toggle');
  const lamp = createEl('input', { type: 'checkbox', class: 'sb-hdr-ctl sb-hdr-led' }, envelope.heading);
  // Lit here and left dark under Transient, so both states of the heading's lamp stand one above
  // the other. The dark one has no knobs below it.
  lamp.checked = true;
  addKnobs(envelope.section, 'Amount', 'Decay', 'Curve', 'Snap', 'Vel sens');
  const click = addHeading(panel, 'Transient');
  createEl('input', { type: 'checkbox', class: 'sb-hdr-ctl sb-hdr-led' }, click.heading);

  const track = addHeading(panel, 'Track');
  new RangeInput(track.section, 'Steps', { min: 1, max: 64, value: 16 });
  new RangeInput(track.section, 'Swing', { min: 50, max: 75, value: 58, displayFn: (v) => `${v}%` });
}

/**
 * Empties the view first, so the scene can be opened again and again without piling up tables.
 */
export function drawSong(view: HTMLElement): void {
  view.replaceChildren();
  const head = createEl('div', { class: 'song-hdr' }, view);
  textEl('h2', 'song-title', 'Song', head);
  const transport = createEl('div', { class: 'song-transport' }, head);
  const mode = createEl('label', { class: 'song-mode-toggle' }, transport);
  createEl('input', { type: 'checkbox', class: 'song-mode-cb', checked: '' }, mode);
  textEl('span', 'song-mode-label', 'Song transport mode', mode);
  textEl('button', 'song-transport-btn song-export-btn', 'Export audio', transport);
  textEl('button', 'song-transport-btn song-export-midi-btn', 'Export MIDI', transport);

  const table = createEl('div', { class: 'song-table' }, view);
  // The name completes a class and may bring a second one: 'num song-cell-rpt' becomes
  // 'song-cell-num song-cell-rpt'. The order matters too, since the rows below fill their cells by
  // index.
  const columns = [
    ['cue', ''],
    ['pat', 'Pattern'],
    ['num song-cell-rpt', 'Repeat'],
    ['num song-cell-beats', 'Beats'],
    ['num song-cell-offset', 'Offset'],
    ['num song-cell-bpm', 'BPM'],
    ['num song-cell-trans', 'Transpose'],
    ['trk', 'Tracks'],
    ['act song-cell-del', ''],
    ['act song-cell-ins', ''],
  ] as const;
  const thead = createEl('div', { class: 'song-row song-thead' }, table);
  for (const [name, label] of columns) textEl('div', `song-cell song-th song-cell-${name}`, label, thead);
  // One row for each mark the song can show, active, pending and cued, and two without. The long
  // name tries the width of the pattern column.
  const rows = [
    ['Intro', 'song-row-active'],
    ['Verse with a long name', 'song-row-pending'],
    ['Chorus', 'song-row-cued'],
    ['Verse 2', ''],
    ['Outro', ''],
  ];
  for (const [pattern, mark] of rows) {
    const row = createEl('div', { class: `song-row ${mark}` }, table);
    // Building the cells from the same columns as the head keeps both aligned. Their indexes are 0
    // cue, 1 pattern, 2 to 5 numbers, 6 transpose, 7 tracks, 8 delete and 9 insert.
    const cells = columns.map(([name]) => createEl('div', { class: `song-cell song-cell-${name}` }, row));
    cells[0].classList.add('manage-handle');
    textEl('span', 'song-cue-mark', '', cells[0]);
    // The span is there in every row, but only the active one has a repeat count in it.
    textEl('span', 'song-cue-rep', mark === 'song-row-active' ? '2' : '', cells[0]);
    createSelect('song-select', [['', pattern]], '', cells[1]);
    // The index also makes the value: 8 repeats, 12 beats, offset 16 and 20 BPM, the same in each
    // row.
    for (const i of [2, 3, 4, 5]) createEl('input', { type: 'number', class: 'song-input', value: i * 4 }, cells[i]);
    createSelect('song-select', [['0', '0']], '0', cells[6]);
    textEl('button', 'song-trk-btn', 'All', cells[7]);
    textEl('button', 'song-act-btn', '✕', cells[8]);
    textEl('button', 'song-act-btn song-ins-btn', '+', cells[9]);
  }
}

/**
 * Clears the view first, because the specimen draws its controls into the same element. Both
 * sections get the same rows: only their titles differ.
 */
export function drawSettings(view: HTMLElement): void {
  view.replaceChildren();
  textEl('h2', 'midi-title', 'Settings', createEl('div', { class: 'midi-header' }, view));
  for (const title of ['General', 'Audio']) {
    const section = createEl('div', { class: 'midi-section' }, view);
    textEl('h3', 'midi-section-title', title, section);
    textEl('p', 'midi-section-desc', 'What applies to this device and no project.', section);
    for (const [label, choice] of [
      ['Audio mode', 'None (default)'],
      ['Modulation quality', 'High'],
    ]) {
      const row = createEl('div', { class: 'midi-row' }, section);
      textEl('label', 'midi-setting-label', label, row);
      createSelect('midi-ch-sel', [['', choice]], '', row);
    }
    const row = createEl('div', { class: 'midi-row' }, section);
    textEl('label', 'midi-setting-label', 'Keep the screen on', row);
    createEl('input', { type: 'checkbox', checked: '' }, row);
    // The display function makes the text beside the slider, here '12 px', while the value stays a
    // plain number.
    new RangeInput(section, 'Short-edge margin', { min: 0, max: 50, value: 12, displayFn: (v) => `${v} px` });
  }
}
