/** The sidebar under the fingers: the drawer, names and notes, a pattern's length, and a kit's effects. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, type OpenOptions, openApp } from '../app';
import { middleOf, touch } from '../touch';

/**
 * Plays through the sidebar in a browser page by touch, mouse and keyboard, then compares what is
 * painted with what the app holds. A test starts from `openPanel`, which loads a small known
 * project and hands back helpers bound to that page. After a gesture or an edit, `drawn` lets the
 * answer arrive and be painted before anything is read. Undo depth is taken at the start and
 * compared at the end, so an edit stored too often or not at all shows in the count. The callbacks
 * given to `page.evaluate` run inside the page, where `app` is a global; this declaration only
 * gives them its type.
 */
declare const app: PelmatraApp;

/** After the store's answer to all that was sent has been painted. */
const drawn = (page: Page) =>
  page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    // One refresh may not be enough, as an answer can lead to a further edit or repaint. Three
    // rounds of a frame and a refresh cover such a chain, and the frame after the loop lets the
    // last result reach the screen.
    for (let pass = 0; pass < 3; pass++) {
      await frame();
      await app._refreshed();
    }
    await frame();
  });

/** The pattern view of an empty project with one track, and an entry on every fourth step. */
async function openPanel(size: OpenOptions['size'], tab: 'pattern' | 'kit' = 'pattern') {
  const { page, errors } = await openApp({ size });
  await begun(page);
  await page.evaluate(async (open) => {
    // The promise resolves when the engine calls back, so an awaited edit has been answered before
    // the next one is sent.
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    // An empty project, whatever a fresh start opens with.
    await app.engine.loadProject('null');
    // The kit, pattern and track ids used below come from the app's own copy of the project.
    // Without the refresh they would still be those of the project that was open before.
    await app._refreshed();
    app._adoptSlotFromMeta();
    await app._refreshed();
    app.selectedStep = -1;
    const kitId = app._curKitId();
    await send({ op: 'addTrack', kitId, name: 'One', voiceType: 'poly', kind: 'voice', defaultNote: 'c4' });
    // `_trackIdAt(0)` can name the new track only once the app has read it back from the engine.
    await app._refreshed();
    for (const step of [0, 4, 8, 12]) {
      await send({ op: 'createStep', slot: app._viewPattern, pad: app._trackIdAt(0), step, span: 1, velocity: 0.8 });
    }
    await app._refreshed();
    app.sidebarMode = 'pattern';
    app._patternSidebarTab = open;
    app._renderCurrentSidebar();
  }, tab);
  await drawn(page);
  // The number of undo entries. Tests compare it with an earlier reading and not with a fixed
  // number, since the edits made above may already count.
  const depth = () => page.evaluate(() => app._snap('history')!.undoDepth);
  // Finds the picker that directly follows its label, within one section if the same label occurs
  // in several. The dialog with the choices is looked up in the whole page, because it has an id
  // of its own and is not part of the section.
  const pick = async (label: string, choice: string, section = page.locator('#sidebar')) => {
    await section.locator(`label:text-is("${label}") + select-button`).tap();
    await page.locator(`#select-dialog button:text-is("${choice}")`).tap();
    await drawn(page);
  };
  // The heading must be a direct child with exactly this text, so neither an outer section nor one
  // with a longer title matches.
  const section = (title: string) => page.locator(`.sb-section:has(> h4:text-is("${title}"))`);
  const captions = (title: string) => section(title).locator('.knob-label').allTextContents();
  return { page, errors, fingers: await touch(page), depth, pick, section, captions };
}

test('upright, the drawer follows a tap, a drag and a swipe', async () => {
  const { page, errors, fingers } = await openPanel('smallPhone');
  const open = () => page.evaluate(() => document.body.classList.contains('sidebar-open'));
  const left = () => page.$eval('#sidebar', (panel) => Math.round(panel.getBoundingClientRect().left));
  // Waits for the animations running on the panel at this moment. The empty `then` drops their
  // results, since Animation objects are of no use outside the page.
  const settled = () =>
    page.$eval('#sidebar', (panel) =>
      Promise.all(panel.getAnimations().map(({ finished }) => finished)).then(() => {}),
    );
  const handle = page.locator('#sidebar-handle');
  const width = await page.$eval('#sidebar', (panel) => (panel as HTMLElement).offsetWidth);

  // Closed, the panel lies exactly its own width to the left of the screen; open, its left edge is
  // at 0.
  expect(await left()).toBe(-width);
  await fingers.tap(handle);
  await settled();
  expect([await open(), await left()]).toEqual([true, 0]);
  await fingers.tap(handle);
  await settled();
  expect([await open(), await left()]).toEqual([false, -width]);

  // Under the finger the panel is where the finger is; let go too early, it goes back.
  const { x, y } = await middleOf(handle);
  await fingers.down(1, x, y);
  await fingers.move(1, x + 90, y, 6);
  // The finger has gone 90 pixels from the closed position at `-width`, so the edge has to be at
  // `90 - width`. It is polled because the move is painted a little after it is sent.
  await expect.poll(left).toBe(90 - width);
  await fingers.up(1);
  await settled();
  expect([await open(), await left()]).toEqual([false, -width]);
  await fingers.drag(handle, 200, 0);
  await settled();
  expect([await open(), await left()]).toEqual([true, 0]);
  // The phone takes a swipe from its edge for Back, and tells of that next: it finds the panel as it was.
  const edge = await middleOf(handle);
  await fingers.down(1, edge.x, edge.y);
  await fingers.move(1, edge.x - 6, edge.y);
  // A cancelled touch is no release: the 6 pixels to the left must not count as the start of
  // closing.
  await fingers.cancel();
  await settled();
  expect([await open(), await left()]).toEqual([true, 0]);

  // Returns whether the drawer is still open afterwards. The order of the calls below matters: the
  // first three must leave it open, or the next would have nothing to start on, and the one that
  // closes it comes last.
  const swipe = async (from: string, dx: number, dy: number) => {
    await fingers.drag(page.locator(from).first(), dx, dy);
    await settled();
    return open();
  };
  expect(await swipe('.sb-range-input', -150, 0), 'a slider keeps its drag').toBe(true);
  expect(await swipe('label:text-is("Kit")', -20, -90), 'upwards it scrolls').toBe(true);
  expect(await swipe('label:text-is("Root")', -40, 0), 'too short').toBe(true);
  expect(await swipe('.pat-scale-sel', -170, 5), 'a swipe closes, also from a picker').toBe(false);
  // The closing swipe began on a picker, and its release must not count as a tap that opens the
  // choices.
  expect(await page.locator('#select-dialog').count()).toBe(0);
  expect(errors).toEqual([]);
});

test('a slider follows each finger, and the drawer around it none', async () => {
  const { page, errors, fingers, depth } = await openPanel('smallPhone');
  await fingers.tap(page.locator('#sidebar-handle'));
  const bpm = page.locator('.sb-range-wrap:has(.sb-range-label:text-is("BPM"))');
  // The slider's place is measured once and used for all four gestures, so they are positions on
  // the track and do not depend on where the thumb happens to be.
  const { y } = await middleOf(bpm.locator('input'));
  const { x, width } = (await bpm.locator('input').boundingBox())!;
  // Presses at a fraction of the slider's width, moves by `dx` pixels and returns the change in
  // tempo, whose sign gives the direction. With `dx` 0 it is a plain tap. On the way it checks
  // that the input and the number beside it both show the stored tempo.
  const slide = async (from: number, dx: number) => {
    const before = await page.evaluate(() => app._curSlot.bpm);
    await fingers.down(1, x + width * from, y);
    if (dx) await fingers.move(1, x + width * from + dx, y, 8);
    await fingers.up(1);
    await drawn(page);
    const after = await page.evaluate(() => app._curSlot.bpm);
    expect([await bpm.locator('input').inputValue(), await bpm.locator('.sb-range-value').textContent()]).toEqual([
      String(after),
      String(after),
    ]);
    return after - before;
  };
  const from = await depth();
  expect(await slide(0.9, 0), 'a tap').toBeGreaterThan(60);
  expect(await slide(0.9, -200), 'to the left').toBeLessThan(-60);
  expect(await slide(0.1, 150), 'to the right, away from the thumb').toBeGreaterThan(0);
  expect(await slide(0.9, -250), 'to the left, away from the thumb').toBeLessThan(0);
  // Four gestures make four entries: the many moves within one drag must not add entries of their
  // own.
  expect(await depth()).toBe(from + 4);
  // Drags of 200 and 250 pixels to the left would be long enough to close the drawer if they had
  // begun elsewhere in it.
  expect(await page.evaluate(() => app._drawerOpen())).toBe(true);
  expect(errors).toEqual([]);
});

test('who hears the page in place of seeing it is told what each control is for', async () => {
  const { page, errors, fingers } = await openPanel('smallPhone');
  // Counts the controls with this role and exactly this accessible name. Without `exact`, a name
  // that merely contains the text would count as well.
  const told = (role: 'button' | 'combobox', name: string) => page.getByRole(role, { name, exact: true }).count();
  await fingers.tap(page.getByRole('button', { name: 'Open panel' }));
  const buttons = ['Close panel', 'Open panel', 'Edit project', 'Edit pattern', 'Pattern Actions', 'Kit Actions'];
  // The zero belongs to "Open panel": while the drawer is open its handle goes by the other name,
  // so the two must not be there together.
  expect(await Promise.all(buttons.map((name) => told('button', name)))).toEqual([1, 0, 1, 1, 1, 1]);
  const pickers = ['Kit', 'Transpose', 'Root', 'Scale'];
  expect(await Promise.all(pickers.map((name) => told('combobox', name)))).toEqual([1, 1, 1, 1]);
  await fingers.tap(page.getByRole('button', { name: 'Close panel' }));
  expect(await told('button', 'Open panel')).toBe(1);
  expect(errors).toEqual([]);
});

test('the first tap after a swift drag of the drawer counts', async () => {
  const { page, errors, fingers } = await openPanel('smallPhone');
  const accent = page.locator('.kb-accent-btn');
  const lit = () => accent.evaluate((button) => button.classList.contains('active'));
  // The first drag opens the drawer and the second closes it, so the second needs the first. The
  // sign of `dx` also gives the state expected at the end of the pass.
  for (const [from, dx] of [
    ['#sidebar-handle', 200],
    ['.pat-scale-sel', -170],
  ] as const) {
    const before = await lit();
    await fingers.drag(page.locator(from), dx, 0, 4);
    // There is deliberately no wait after the drag. A tap swallowed as the tail of the gesture
    // would leave the accent button as it was.
    await fingers.tap(accent);
    expect(await lit(), from).toBe(!before);
    expect(await page.evaluate(() => document.body.classList.contains('sidebar-open'))).toBe(dx > 0);
  }
  expect(errors).toEqual([]);
});

test('what is typed is kept when a tap elsewhere takes the field away', async () => {
  const { page, errors, fingers, depth } = await openPanel('landscape');
  const cell = page.locator('.seq-step[data-step="4"]');
  // Pattern name, kit name and project description in one reading, so a text stored in the wrong
  // place shows up too.
  const names = () => page.evaluate(() => [app._curSlot.name, app._currentKit()!.name, app.projectDescription]);
  const [, kit] = await names();
  const before = await depth();

  // The blanks at both ends are there to be trimmed: "Verse" is what gets stored. No key ends the
  // typing, only the tap on a step that follows.
  await page.fill('#sb-title-input', '  Verse ');
  await fingers.tap(cell);
  await drawn(page);
  expect(await names()).toEqual(['Verse', kit, '']);
  expect(await depth()).toBe(before + 1);
  // The new name also has to reach the pattern picker, where it stands in front of the kit's name.
  await expect.poll(() => page.locator('.kp-pat-sel option').first().textContent()).toBe(`Verse (${kit})`);

  await page.tap('.kp-edit-pat');
  await page.tap('.sb-tab-btn:text-is("Kit")');
  await page.fill('#sb-title-input', '');
  await page.press('#sb-title-input', 'Enter');
  // An emptied kit name is refused and the old one comes back into the field. The wait is needed
  // because the field is restored after the key press.
  const kept = { message: 'a kit keeps its name' };
  await expect.poll(() => page.inputValue('#sb-title-input'), kept).toBe(kit);
  await page.fill('#sb-title-input', 'Dust');
  await page.press('#sb-title-input', 'Enter');
  await drawn(page);
  expect(await names()).toEqual(['Verse', 'Dust', '']);

  await page.tap('.kp-edit-proj');
  await page.fill('.sb-textarea', 'Slow it down\nin the end');
  // The button for the view that is already open is tapped, so the panel may be drawn anew while
  // the text is still in its field.
  await page.tap('.kp-edit-proj');
  await drawn(page);
  expect(await page.inputValue('.sb-textarea')).toBe('Slow it down\nin the end');
  // The page goes dark while a text is being typed.
  await page.fill('.sb-textarea', 'Faster');
  await page.evaluate(() => app._onPageHidden());
  await drawn(page);
  expect(await names()).toEqual(['Verse', 'Dust', 'Faster']);
  // Four entries: "Verse", "Dust" and the two descriptions. The refused empty kit name adds none.
  expect(await depth()).toBe(before + 4);
  expect(errors).toEqual([]);
});

test("a number typed for one step stays that step's, whatever the next tap draws anew", async () => {
  const { page, errors, fingers, depth } = await openPanel('landscape');
  await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const add = { op: 'addTrack', kitId: app._curKitId(), name: 'Outside', voiceType: 'poly', defaultNote: 'c4' };
    await send({ ...add, kind: 'midi' });
    await app._refreshed();
    // The last track is the one just added, which holds only after the refresh above has brought
    // the count up to date.
    const pad = app._trackIdAt(app._trackCount - 1)!;
    const at = { slot: app._viewPattern, pad, step: 0 };
    await send({ op: 'addPadCcControl', pad, control: { ccNum: 1, value: 64 } });
    await send({ op: 'toggleStepNote', ...at, noteNum: 60, velocity: 1 });
    // The override goes by the controller number written as text, so `'1'` here belongs to `ccNum:
    // 1` above and is the key that `kept` reads below.
    await send({ op: 'setStepOverrideParam', ...at, name: '1', value: 64 });
    await app._refreshed();
    app._takeStep(pad, 0);
    app._renderCurrentSidebar();
  });
  const field = page.locator('.sb-voice-override input[type="text"]');
  // Reads step 0 of the last track whatever is selected at the time, so a number that landed on
  // the newly tapped step would be missed here.
  const kept = () =>
    page.evaluate(() => app._patOf(app._curSlot, app._trackCount - 1)?.steps[0].voiceOverride?.voice.params['1']);
  const before = await depth();
  await field.fill('77');
  await fingers.tap(page.locator('.kb-white').nth(2));
  await expect.poll(kept).toBe(77);
  // The key's note and the number are two changes.
  await expect.poll(depth).toBe(before + 2);
  // `1e999` overflows to Infinity in JavaScript and ends at the upper limit of 127, while an empty
  // field counts as 0. The field has to show the stored number afterwards, not what was typed.
  for (const [typed, stored] of [
    ['1e999', 127],
    ['', 0],
  ] as const) {
    await field.fill(typed);
    await field.press('Enter');
    await expect.poll(kept).toBe(stored);
    expect(await field.inputValue()).toBe(String(stored));
  }
  await field.fill('88');
  // This tap goes to another track and another step, so the selection has moved on by the time 88
  // is stored.
  await fingers.tap(page.locator('.seq-step[data-pad="0"][data-step="4"]'));
  await expect.poll(kept).toBe(88);
  expect(errors).toEqual([]);
});

test('a text counts once it is left, or the page is: a word typed and deleted again leaves nothing', async () => {
  const { page, errors, depth } = await openPanel('laptop', 'kit');
  const before = await depth();
  const kit = await page.evaluate(() => app._currentKit()!.name);
  // Each entry holds how to open the view, its field, how to read the stored text and what that
  // was before. The readers are sent to the page as source, so they may use `app` but no variable
  // of this test.
  for (const [open, field, read, was] of [
    ['.sb-tab-btn:text-is("Kit")', '#sb-title-input', () => app._currentKit()!.name, kit],
    ['.sb-tab-btn:text-is("Pattern")', '#sb-title-input', () => app._curSlot.name, ''],
    ['.kp-edit-proj', '.sb-textarea', () => app.projectDescription, ''],
  ] as const) {
    const stored = async () => {
      await drawn(page);
      return page.evaluate(read);
    };
    await page.click(open);
    await page.click(field);
    await page.press(field, 'Control+a');
    // Real key presses are used here and not `fill`, so that the app sees the word grow letter by
    // letter.
    await page.keyboard.type('Nigh');
    // Longer than anybody thinks about a name.
    await page.waitForTimeout(1000);
    // The field still has the focus, so a pause in the typing must not be taken for its end.
    expect(await stored()).toBe(was);
    await page.press(field, 'Control+a');
    await page.keyboard.press('Backspace');
    await page.press(field, 'Tab');
    // Leaving the emptied field changes nothing: the kit keeps its name, and the other two were
    // empty to begin with.
    expect(await stored()).toBe(was);
    expect(await depth()).toBe(before);
  }

  // Back from another app, the name is deleted after all.
  await page.click('.kp-edit-pat');
  const name = page.locator('#sb-title-input');
  await name.fill('Nigh');
  await page.evaluate(() => app._onPageHidden());
  await expect.poll(() => page.evaluate(() => app._curSlot.name)).toBe('Nigh');
  await drawn(page);
  await name.fill('');
  await name.press('Tab');
  await expect.poll(() => page.evaluate(() => app._curSlot.name)).toBe('');
  // One entry for the name stored when the page was hidden and one for its deletion.
  expect(await depth()).toBe(before + 2);
  expect(errors).toEqual([]);
});

test('a click with the mouse that ends the typing of a name still lands', async () => {
  const { page, errors } = await openPanel('laptop');
  // Holds the button down for 120 ms. Pressing it takes the focus from the field, which stores the
  // name and may redraw the panel. A browser reports a click on an element only if press and
  // release both hit it, so a tab replaced in between would miss its click.
  const slowClick = async (target: string) => {
    await page.hover(target);
    await page.mouse.down();
    await page.waitForTimeout(120);
    await page.mouse.up();
    await drawn(page);
  };
  await page.fill('#sb-title-input', 'Verse');
  await slowClick('.sb-tab-btn:text-is("Kit")');
  expect(await page.textContent('.sb-tab-btn.active')).toBe('Kit');
  await page.fill('#sb-title-input', 'Dust');
  await slowClick('.sb-tab-btn:text-is("Pattern")');
  expect(await page.textContent('.sb-tab-btn.active')).toBe('Pattern');
  expect(await page.evaluate(() => [app._curSlot.name, app._currentKit()!.name])).toEqual(['Verse', 'Dust']);
  expect(errors).toEqual([]);
});

test('a pattern run short on the slider and long again has lost no step, in one undo entry', async () => {
  const { page, errors, fingers, depth } = await openPanel('laptop');
  // The positions of the steps that are set, so the four from `openPanel` read `[0, 4, 8, 12]`.
  const entries = () =>
    page.evaluate(() => app._curSlot.tracks[0].pattern.steps.flatMap(({ active }, at) => (active ? [at] : [])));
  const beats = () => page.evaluate(() => app._curSlot.patternBeats);
  const before = await depth();
  const slider = page.locator('.sb-range-wrap:has-text("Beats") input');
  const { y } = await middleOf(slider);
  const box = (await slider.boundingBox())!;

  await fingers.down(1, box.x + box.width / 12, y);
  // The finger goes to the left end, which is one beat, and stays down. Short and long again are
  // thus one gesture and may make only one undo entry.
  await fingers.move(1, box.x, y, 6);
  await drawn(page);
  expect(await beats()).toBe(1);
  await fingers.move(1, box.x + box.width / 2, y, 12);
  await fingers.up(1);
  await drawn(page);
  // The middle of the slider lies well beyond the four beats at the start, so every step that was
  // set must be back in range.
  expect(await beats()).toBeGreaterThan(16);
  expect(await entries()).toEqual([0, 4, 8, 12]);
  expect(await depth()).toBe(before + 1);
  await page.tap('#undo-btn');
  await drawn(page);
  // Undo goes back to the length before the gesture, passing over the single beat in the middle of
  // it.
  expect(await beats()).toBe(4);
  expect(await page.locator('.sb-range-wrap:has-text("Beats") .sb-range-value').textContent()).toBe('4');
  expect(errors).toEqual([]);
});

test('an insert is swapped for another effect and keeps what its own knobs were set to', async () => {
  const { page, errors, depth, pick, section, captions } = await openPanel('phone', 'kit');
  // On a phone the sidebar is a drawer, and its controls can be tapped only once it is open.
  await page.evaluate(() => app._openSidebar());
  const before = await depth();
  await pick('Type', 'Compressor', section('Insert 2'));
  const compressor = ['Threshold', 'Ratio', 'Knee', 'Attack', 'Release', 'Detect', 'Gain'];
  await expect.poll(() => captions('Insert 2')).toEqual(compressor);
  // Typed into the knob's own dialog.
  await section('Insert 2').locator('.knob-wrap').first().dblclick();
  await page.fill('.knob-dialog-input', '-33');
  await page.press('.knob-dialog-input', 'Enter');
  await pick('Type', 'Chorus', section('Insert 2'));
  await expect.poll(() => captions('Insert 2')).toEqual(['Delay', 'Rate', 'Depth', 'Feedback', 'Width']);
  await pick('Type', 'Compressor', section('Insert 2'));
  // The first knob is Threshold. Its -33 has to survive the time the slot spent as a Chorus, which
  // has no such knob.
  await expect.poll(() => section('Insert 2').locator('.knob-value').first().textContent()).toBe('-33.0');
  await pick('Type', 'None', section('Insert 2'));
  await expect.poll(() => captions('Insert 2')).toEqual([]);
  // Five entries: Compressor, the typed -33, Chorus, Compressor again and None.
  expect(await depth()).toBe(before + 5);
  expect(errors).toEqual([]);
});

test('a kit effect sounds while its knob is turned, makes one undo entry, and undo points at the knob', async () => {
  const { page, errors, fingers, depth, pick, section, captions } = await openPanel('landscape', 'kit');
  await page.tap('#play-btn');
  await page.waitForFunction(() => app._transport?.playing === 1);
  // The highest master level over 50 frames. A single reading could fall between two notes and
  // look like silence.
  const loudest = () =>
    page.evaluate(async () => {
      let peak = 0;
      for (let frame = 0; frame < 50; frame++) {
        await new Promise(requestAnimationFrame);
        peak = Math.max(peak, await new Promise<number>((answer) => app.engine.masterPeak(answer)));
      }
      return peak;
    });
  expect(await loudest()).toBeGreaterThan(0.01);

  const before = await depth();
  const output = page.locator('.knob-wrap:has-text("Output") svg');
  const gain = () => page.evaluate(() => app._currentKit()!.fxParams!.outputGain);
  const was = await gain();
  const { x, y } = await middleOf(output);
  await fingers.down(1, x, y);
  // In few events: a slow hand turns a knob less far.
  await fingers.move(1, x, y + 190, 4);
  // This result is dropped on purpose: the 50 frames give the turned-down gain time to take hold
  // and the sound before it time to pass, so that the next reading measures silence alone.
  await loudest();
  expect(await loudest(), 'silent before the finger lifts').toBeLessThan(0.001);
  await fingers.up(1);
  await drawn(page);
  // The finger is down during all of the above, so a gain of 0 with one more entry means the whole
  // turn was stored as one change.
  expect([await gain(), await depth()]).toEqual([0, before + 1]);

  await page.tap('#undo-btn');
  const flashed = page.locator('.undo-flash .knob-label');
  await flashed.waitFor();
  // Exactly one control may flash, the one whose value was taken back.
  expect(await flashed.allTextContents()).toEqual(['Output']);
  expect(await gain()).toBe(was);

  // What a control switches is there at once.
  await pick('Type', 'Slap-back', section('Delay'));
  await section('Delay').locator('label:text-is("Sync to clock")').tap();
  await drawn(page);
  // Caption and value are read as one text, so `Time1/4` is the Time knob showing a note length
  // now that it follows the clock.
  expect(await section('Delay').locator('.knob-wrap').allTextContents()).toEqual(['Time1/4', 'Width0.50']);
  expect(await captions('Limiter')).toEqual(['Gain', 'Ceiling', 'Release', 'Look\u00adahead']);
  await section('Limiter')
    .locator('h4')
    .tap({ position: { x: 5, y: 5 } });
  await drawn(page);
  expect(await captions('Limiter')).toEqual([]);
  expect(errors).toEqual([]);
});

test('a typed value reads as it will be kept', async () => {
  const { page } = await openPanel('landscape');
  const wrap = (label: string) => page.locator(`.sb-range-wrap:has(.sb-range-label:text-is("${label}"))`);
  const type = async (label: string, value: string) => {
    await wrap(label).locator('.sb-range-value').tap();
    await page.fill('#knob-value-dialog .knob-dialog-input', value);
    await page.tap('#knob-value-dialog .knob-dialog-ok');
    await drawn(page);
    // Returns the number painted beside the slider, which `kept` then compares with the stored
    // one.
    return Number(await wrap(label).locator('.sb-range-value').textContent());
  };
  const kept = () => page.evaluate(() => [app._snapCurSlot.bpm, app._snapCurSlot.patternBeats]);
  // The two calls run one after the other, as they share one dialog. 133.7 is rounded to 134, and
  // 2000 is held at the limit of 1024.
  expect([await type('BPM', '133.7'), await type('Beats', '2000')]).toEqual([134, 1024]);
  expect(await kept()).toEqual([134, 1024]);
  // Text that does not read as a number leaves the tempo as it was.
  expect(await type('BPM', '1.000,5')).toBe(134);
  // 1024 beats in bars of four make 256.
  expect(await page.locator('.sb-bars').textContent()).toBe('= 256 bars');
});
