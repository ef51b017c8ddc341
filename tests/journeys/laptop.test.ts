/** The app at a laptop: a mouse that is never quite still, a wheel, keys, and the browser's own Back. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { aim } from '../aim';
import { begun, launch, openApp, SIZES } from '../app';
import { middleOf, touch } from '../touch';

/**
 * Exists only in the browser. Code may name it just inside functions handed to page.evaluate and
 * its like, which run in the page and cannot see the variables of the test around them.
 */
declare const app: PelmatraApp;

/**
 * Each call makes a context of its own, so no test finds what another has stored. The wait for a
 * knob in the sidebar means that positions can be measured as soon as this returns. The errors are
 * read at the end of a test, after everything that could have added to them.
 */
async function open(hasTouch = false) {
  const context = await (await launch()).newContext({ viewport: SIZES.laptop, hasTouch });
  const { page, errors } = await openApp({ context });
  await begun(page);
  await page.waitForSelector('#sidebar .knob-wrap');
  return { page, errors, mouse: page.mouse, press: (key: string) => page.keyboard.press(key) };
}

/** The name or the words of what the keys reach. */
const reached = (page: Page) =>
  page.evaluate(() => {
    // The body has the focus when nothing else does, and that is told as null. An empty label
    // counts as none, so a button without one is known by its text.
    const { ariaLabel, textContent } = document.activeElement as HTMLElement;
    return document.activeElement === document.body ? null : ariaLabel || textContent;
  });
/**
 * Waits for the pending refresh before it asks for the project. Two of these answers that are
 * equal show that nothing in the project has changed between them.
 */
const stored = (page: Page) => page.evaluate(() => app._refreshed().then(() => app.engine.saveProject()));
/**
 * The first track's steps as one string, such as "1000" for four steps of which the first is
 * active. A string can be compared and polled as a whole.
 */
const firstSteps = (page: Page) =>
  page.evaluate(() =>
    app._refreshed().then(() => app._curSlot.tracks[0].pattern.steps.map(({ active }) => Number(active)).join('')),
  );

test('a click that moves a little turns nothing, a drag needs no hold, and the wheel changes no number', async () => {
  const { page, mouse, press, errors } = await open();
  const before = await stored(page);
  const knob = page.locator('#sidebar .knob-canvas').nth(1);
  await aim(knob);
  const { x, y } = (await knob.boundingBox())!;
  // The two rounds make one double click. Between down and up the mouse goes 1 pixel right and 2
  // down, which must count as a click and not as a turn. The dialog awaited below shows that the
  // double click was still understood.
  for (const clickCount of [1, 2]) {
    await mouse.move(x + 10, y + 10);
    await mouse.down({ clickCount });
    await mouse.move(x + 11, y + 12);
    await mouse.up({ clickCount });
  }
  await page.waitForSelector('#knob-value-dialog');
  await press('Escape');
  // The project could be equal and yet have an entry to undo, so the undo button is asked as well.
  expect([await stored(page), await page.locator('#undo-btn').isDisabled()]).toEqual([before, true]);

  await page.evaluate(() => app._openTrackList());
  const names = () => page.locator('.manage-label').allTextContents();
  // Only the second name is needed: when the first row is dragged down past it, this one must come
  // out on top.
  const [, second] = await names();
  const handle = page.locator('#list-reorder-dialog .manage-handle').first();
  await aim(handle);
  const grip = (await handle.boundingBox())!;
  await mouse.move(grip.x + 5, grip.y + 5);
  // The move follows the press with no pause between them. A drag that began only after a hold
  // would leave the list as it was.
  await mouse.down();
  await mouse.move(grip.x + 5, grip.y + 110, { steps: 3 });
  await mouse.up();
  await expect.poll(async () => (await names())[0]).toBe(second);
  await press('Escape');

  await page.evaluate(() => app._setActiveView('song'));
  await page.click('text="+ Add first entry"');
  const field = page.locator('.song-table .song-input').first();
  await field.click();
  const number = await field.inputValue();
  // Begun before the wheel turns and awaited after it. Without this the number could be read
  // before the event had arrived, and the test would pass without having tried anything. The
  // listener captures, so it hears the event even if something further down stops it.
  const turned = page.evaluate(() => new Promise((heard) => addEventListener('wheel', () => heard(null), true)));
  await mouse.wheel(0, 100);
  await turned;
  expect(await field.inputValue()).toBe(number);
  expect(errors).toEqual([]);
});

test('a drag is over when its button came up, elsewhere or beside another one, or another window was opened', async () => {
  const { page, mouse, errors } = await open();
  // A mouse moved by Playwright reports the buttons that it has pressed itself. The raw protocol
  // can send a move that says otherwise, as when the release happened where the page could not
  // hear it.
  const cdp = await page.context().newCDPSession(page);
  /** Answers what shows when the button is lost, and after the mouse has moved on without it. */
  const lose = async (selector: string, shown: () => Promise<unknown>, blur: boolean, buttons: number) => {
    // The second of its kind, so a row of the list has neighbours on both sides to change places
    // with.
    const grip = page.locator(selector).nth(1);
    await aim(grip);
    const { x, y } = (await grip.boundingBox())!;
    await mouse.move(x + 5, y + 5);
    await mouse.down();
    await mouse.move(x + 5, y + 60, { steps: 3 });
    // Stands for another window taking the focus. It comes before the first reading, so whatever
    // the drag does on ending is already part of that reading.
    if (blur) await page.evaluate(() => dispatchEvent(new Event('blur')));
    const before = await shown();
    // The drag stood at 60 below the start. These moves go back to 40, to 10 and then to 20 above
    // it, so a drag that was still alive would show another value or order.
    for (const way of [40, 10, -20]) {
      await cdp.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: x + 5, y: y + way, buttons });
    }
    // That nothing happens cannot be polled for. The pause gives a late drawing the time to show
    // itself.
    await page.waitForTimeout(100);
    const after = await shown();
    // Playwright still holds its button down, since the raw moves did not tell it otherwise.
    // Without this release the next round would begin with a button already pressed.
    await mouse.up();
    return [before, after];
  };
  const values = () => page.locator('#sidebar .knob-value').allTextContents();
  const names = () => page.locator('.manage-label').allTextContents();
  // Pairs of blur and buttons. The buttons are a bit mask: 0 is none, 2 is the right one alone. So
  // the left button is gone with nothing held, gone while the right is held, or lost to another
  // window.
  const ways = [
    [false, 0],
    [false, 2],
    [true, 0],
  ] as const;
  for (const [blur, buttons] of ways) {
    const [turned, left] = await lose('#sidebar .knob-canvas', values, blur, buttons);
    // The value may have changed while the button was down. What counts is that the moves after
    // its loss add nothing.
    expect(left).toEqual(turned);
  }
  await page.evaluate(() => app._openTrackList());
  for (const [blur, buttons] of ways) {
    const [moved, left] = await lose('#list-reorder-dialog .manage-handle', names, blur, buttons);
    expect(left).toEqual(moved);
  }
  expect(errors).toEqual([]);
});

test('only the first button of a mouse plays, turns and drags', async () => {
  const { page, mouse, press, errors } = await open();
  const at = async (selector: string) => {
    const thing = page.locator(selector).first();
    await aim(thing);
    const { x, y, width, height } = (await thing.boundingBox())!;
    // Moves without pressing, so the caller chooses the button. The point is in the middle across
    // and four fifths of the way down.
    await mouse.move(x + width / 2, y + height * 0.8);
  };
  // Read from the app itself, as the number of keys that it takes to be held.
  const held = () => page.evaluate(() => app._kbHeld.size);
  // This left click comes before the project is read, so what it does belongs to the state that
  // the later ones are compared with.
  await page.locator('.seq-step.active').first().click();
  await page.evaluate(() => app._openTrackList());
  const before = await stored(page);
  // For both other buttons and for each selector: press, see that no key sounds, drag 40 right and
  // 110 down from the corner, release. The project is compared once at the end, so a change made
  // by one of them cannot hide.
  const drags = async (...selectors: string[]) => {
    for (const button of ['right', 'middle'] as const) {
      for (const selector of selectors) {
        await at(selector);
        await mouse.down({ button });
        expect(await held()).toBe(0);
        const { x, y } = (await page.locator(selector).first().boundingBox())!;
        await mouse.move(x + 40, y + 110, { steps: 3 });
        await mouse.up({ button });
      }
    }
    expect(await stored(page)).toEqual(before);
  };
  await drags('#list-reorder-dialog .manage-handle');
  // The list has to go before the keys and steps are tried, or the mouse would meet the dialog
  // instead.
  await press('Escape');
  await drags('.kb-keys [data-semi="7"]', '.seq-step.active');

  await at('.kb-keys [data-semi="0"]');
  await mouse.down();
  // A second button goes down and up while the first holds the key. The count must stay at 1
  // through both and fall to 0 only when the first comes up.
  await mouse.down({ button: 'right' });
  await mouse.up({ button: 'right' });
  expect(await held()).toBe(1);
  await mouse.up();
  expect(await held()).toBe(0);
  expect(errors).toEqual([]);
});

test('while the mouse holds a knob or a key, a finger taps elsewhere and neither moves nor ends', async () => {
  const { page, mouse, errors } = await open(true);
  const fingers = await touch(page);
  // The gain of the first pad and the number of held keys, read together so that one check serves
  // both the knob and the key.
  const shown = () => page.evaluate(() => [app._padParams(0).gain, app._kbHeld.size]);
  for (const selector of ['#sidebar .knob-canvas', '.kb-keys [data-semi="7"]']) {
    const { x, y } = await middleOf(page.locator(selector).first());
    await mouse.move(x, y);
    await mouse.down();
    // Moves a little before the finger comes, so the mouse is in the middle of its gesture and not
    // merely pressed.
    await mouse.move(x, y + 12, { steps: 4 });
    const before = await shown();
    // The tap is known to have arrived when this attribute has changed. Only then does it mean
    // something that the mouse's values are still the same.
    const lit = await page.locator('#kb-accent-btn').getAttribute('aria-pressed');
    await fingers.tap(page.locator('#kb-accent-btn'));
    await expect.poll(() => page.locator('#kb-accent-btn').getAttribute('aria-pressed')).not.toBe(lit);
    expect(await shown()).toEqual(before);
    await mouse.up();
    // Only the release of the mouse ends its hold. For the knob the count was 0 throughout.
    expect((await shown())[1]).toBe(0);
  }
  expect(errors).toEqual([]);
});

test.each(['Shift', 'ArrowLeft'])(
  'with %s held the panel goes to the step that is clicked, and edits it',
  async (key) => {
    const { page, errors } = await open();
    /** Whether the two steps play every time. */
    const certain = () =>
      page.evaluate(async () => {
        // Without this wait the tracks could be read before the click has reached them.
        await app._refreshed();
        const [{ pattern: one }, { pattern: two }] = app._curSlot.tracks;
        return [one.steps[7], two.steps[4]].map(({ chance }) => chance === 100);
      });
    // The second click goes to whatever step the panel shows. It takes the chance of that step
    // away from 100.
    const choose = async (track: number, step: number) => {
      await page.click(`.seq-step[data-pad="${track}"][data-step="${step}"]`);
      await page.click('#sidebar input[aria-label="Chance %"]');
    };
    await choose(0, 7);
    expect(await certain()).toEqual([false, true]);
    // The key stays down through both clicks. If the panel kept to step 7 of the first track, the
    // second click would not touch step 4 of the other one, and its entry would remain true.
    await page.keyboard.down(key);
    await choose(1, 4);
    expect(await certain()).toEqual([false, false]);
    await page.keyboard.up(key);
    expect(errors).toEqual([]);
  },
);

test('a comma is a point in every number field, wherever it is typed', async () => {
  const { page, press, errors } = await open();
  const type = async (text: string) => {
    // Selects what is there, so the typed text takes its place instead of being added to it.
    await press('Control+A');
    await page.keyboard.type(text);
  };
  const typed = () => page.evaluate(() => (document.activeElement as HTMLInputElement).value);

  await page.locator('#sidebar .knob-wrap:has(> .knob-label:text-is("Level")) svg').first().dblclick();
  // The body has no value and answers undefined, so this waits until a field has the focus.
  await expect.poll(typed).not.toBeUndefined();
  // The field now holds 0.5: the comma became a point and the x was dropped. Home and two Deletes
  // take away the 0 and the point and leave 5. Typing "1," before it makes 1.5, so a comma is
  // turned at the caret and not just at the end.
  await type('0,5x');
  for (const key of ['Home', 'Delete', 'Delete']) await press(key);
  await page.keyboard.type('1,');
  expect(await typed()).toBe('1.5');
  // The arrow counts in hundredths here, from 1.50 to 1.51, and must find a number that it can
  // count on from after the comma was turned.
  await press('ArrowUp');
  expect(await typed()).toBe('1.51');
  await press('Enter');
  await expect.poll(() => page.evaluate(() => app._padParams(0).gain)).toBe(1.51);

  await page.evaluate(() => app._setActiveView('song'));
  await page.click('text="+ Add first entry"');
  await page.click('.song-input[data-field="beats"]');
  // A point with nothing behind it still makes a whole number: the entry gets 2.
  await type('2,');
  await press('Enter');
  await expect.poll(() => page.evaluate(() => app.songArrangement[0].beats)).toBe(2);
  await page.click('.song-input[data-field="beats"]');
  await type('3,5');
  await press('Enter');
  await expect.poll(() => page.evaluate(() => app.songArrangement[0].beats)).toBe(3.5);
  expect(errors).toEqual([]);
});

test('an arrow key counts on from what an empty field of the song stands for', async () => {
  const { page, press } = await open();
  await page.evaluate(() => app._setActiveView('song'));
  await page.click('text="+ Add first entry"');
  for (const name of ['beats', 'bpm']) {
    const field = page.locator(`.song-input[data-field="${name}"]`);
    // The placeholder is the number that applies while the field is empty. With a placeholder of 4
    // the arrow must write 5, and not 1 as it would when counting from nothing.
    const blank = Number(await field.getAttribute('placeholder'));
    await field.click();
    await press('ArrowUp');
    expect(await field.inputValue()).toBe(String(blank + 1));
  }
});

test('the keys of an input method are its own, and the Enter of a phone is meant', async () => {
  const { page, press, errors } = await open();
  const cdp = await page.context().newCDPSession(page);
  // Puts text into the field as an input method does while it is still being composed, with the
  // caret at its end. The length is counted in UTF-16 units, as the protocol wants it.
  const compose = (text: string) =>
    cdp.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  const name = page.locator('.knob-dialog-box input');
  // Not awaited here, because it resolves only when the dialog is answered. The name comes back
  // through it at the end.
  const asked = page.evaluate(() => new Promise((named) => app._openNameDialog('Name', 'x', named)));
  // A composition goes to the field that has the focus, so it must not begin before the dialog has
  // taken it.
  await expect.poll(() => name.evaluate((field) => field === document.activeElement)).toBe(true);
  await compose('おと');
  // While text is being composed, Enter accepts it and Escape discards it for the input method.
  // The dialog must still be there after both.
  for (const key of ['Enter', 'Escape']) {
    await press(key);
    expect(await name.count()).toBe(1);
  }
  // Composes afresh, so the Enter that follows comes while there is text under composition.
  await compose('おと');
  for (const type of ['rawKeyDown', 'keyUp'] as const) {
    // Sent by hand without the code of a physical key, which press would fill in. It names Enter
    // as the key, and this one has to answer the dialog with the composed text.
    await cdp.send('Input.dispatchKeyEvent', { type, key: 'Enter', windowsVirtualKeyCode: 13 });
  }
  expect(await asked).toBe('おと');
  expect(errors).toEqual([]);
});

test('what an input method makes of a number is that number', async () => {
  const { page, press, errors } = await open();
  const cdp = await page.context().newCDPSession(page);
  await page.evaluate(() => app._setActiveView('song'));
  await page.click('text="+ Add first entry"');
  // The first has full-width digits and an ideographic full stop, the second plain digits and a
  // comma. Both have to arrive as ordinary numbers.
  for (const [typed, beats] of [
    ['３。５', 3.5],
    ['2,5', 2.5],
  ] as const) {
    await page.click('.song-input[data-field="beats"]');
    await press('Control+A');
    // The composition grows by one character at a time, as "2", "2," and "2,5". A field that
    // rewrote its text in between would disturb the composition and end with another number.
    for (let end = 1; end <= typed.length; end++) {
      await cdp.send('Input.imeSetComposition', { text: typed.slice(0, end), selectionStart: end, selectionEnd: end });
    }
    // Commits the finished text in place of the composition.
    await cdp.send('Input.insertText', { text: typed });
    await press('Enter');
    await expect.poll(() => page.evaluate(() => app.songArrangement[0].beats)).toBe(beats);
  }
  expect(errors).toEqual([]);
});

test('Help and Settings scroll by keys as soon as they are open', async () => {
  const { page, press } = await open();
  for (const [name, id] of [
    ['Help', 'help-view'],
    ['Settings', 'midi-setup'],
  ]) {
    await page.click('#app-menu-btn');
    await page.click(`.app-menu-item:has-text("${name}")`);
    // Measured in heights of the view itself, so the limits below do not depend on the size of the
    // window.
    const pages = () => page.$eval(`#${id}`, ({ scrollTop, clientHeight }) => scrollTop / clientHeight);
    // Nothing was clicked inside the view before. The key can scroll it only if opening has put
    // the focus there.
    await press('PageDown');
    await expect.poll(pages).toBeGreaterThan(0.2);
    if (name === 'Help') {
      for (let time = 0; time < 5; time++) {
        // A down without an up between is a repeat, so this is one Space held for five beats.
        // PageDown and a single Space come to about two pages at most, so passing three shows that
        // the repeats scroll too.
        await page.keyboard.down('Space');
        await page.waitForTimeout(60);
      }
      await page.keyboard.up('Space');
      await expect.poll(pages).toBeGreaterThan(3);
    }
    await press('Escape');
    // Once closed, the view gives the focus back to the menu button that it was opened from.
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('app-menu-btn');
  }
});

test('a long Enter opens a dialog, and does not answer it', async () => {
  const { page } = await open();
  const before = await stored(page);
  await page.locator('.seq-add-btn').focus();
  await page.keyboard.down('Enter');
  // Waits for the focus and not just for the dialog, so the repeats below reach the field that
  // could take them for an answer.
  await page.waitForSelector('.knob-dialog-overlay input:focus');
  // Its repeats.
  for (let time = 0; time < 9; time++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // An answered dialog would be gone, and its answer would have changed the project. Both are
  // checked.
  expect([await page.locator('.knob-dialog-overlay').count(), await stored(page)]).toEqual([1, before]);
});

test('the keys are in the list of an entry’s tracks as soon as it is open', async () => {
  const { page, press } = await open();
  await page.evaluate(() => app._setActiveView('song'));
  await page.click('text="+ Add first entry"');
  await page.locator('.song-trk-btn').focus();
  await press('Enter');
  // Read at once and not polled, since the next key could come just as soon.
  expect(await page.evaluate(() => document.activeElement?.closest('#song-tracks-dialog') !== null)).toBe(true);
  // Escape closes the list and gives the focus back to its button. One Tab from there reaches the
  // neighbour, which shows that the focus did not begin again at the top of the page.
  for (const key of ['Escape', 'Tab']) await press(key);
  expect(await reached(page)).toBe('Remove entry');
});

test('an Enter as soon as a dialog is there answers it', async () => {
  const { page } = await open();
  // All of this happens within the page. A key sent from the test would need a trip to the
  // browser, and that delay could hide a dialog that is not ready yet.
  await page.evaluate(() => {
    // Not awaited, as it resolves only with the answer that the key below gives. The listener is
    // added after this call, so the dialog must take the focus later than the call itself, or the
    // listener would miss it.
    void app._openNumberDialog({ title: 'Shift', label: 'Steps', value: 1, min: 0, max: 9 });
    return new Promise<void>((pressed) => {
      const press = () => {
        document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
        pressed();
      };
      // The timer lets the handlers of the focus event finish and presses in the next task, which
      // is about as early as a key can come.
      addEventListener('focusin', () => setTimeout(press), { once: true });
    });
  });
  expect(await page.locator('.knob-dialog-overlay').count()).toBe(0);
});

test('a held key presses once, and nothing that has the focus after it', async () => {
  const { page, errors } = await open();
  // Presses six times without letting go, so the first is the press and the others are its
  // repeats. The pause after the release gives an unwanted effect time to appear before the caller
  // counts.
  const hold = async (selector: string, key: string) => {
    await page.locator(selector).first().focus();
    for (let time = 0; time < 6; time++) {
      await page.keyboard.down(key);
      await page.waitForTimeout(60);
    }
    await page.keyboard.up(key);
    await page.waitForTimeout(200);
  };
  const bins = '#sidebar .lfo-del-btn';
  // Each round removes all that it has added, so the same counts hold for the second key.
  for (const key of ['Enter', 'Space']) {
    for (const many of [1, 2, 3]) {
      await hold('.mod-add-btn:text-is("Add Env")', key);
      expect(await page.locator(bins).count()).toBe(many);
    }
    // When a button is deleted the focus moves on, perhaps to the next of its kind. A repeat that
    // pressed there would remove two at once, and the count would skip a number.
    for (const many of [2, 1, 0]) {
      await hold(bins, key);
      expect(await page.locator(bins).count()).toBe(many);
    }
    // The list that it opens is not answered yet.
    await hold('#pitch-mode-0', key);
    expect(await page.locator('#select-dialog').count()).toBe(1);
    await page.keyboard.press('Escape');
  }
  expect(errors).toEqual([]);
});

test('the keys go on where the hand was: at what was pressed, drawn anew or gone, and never at a button before it', async () => {
  const { page, press, errors } = await open();
  const steps = () => firstSteps(page);
  // Turns on the first inactive step and waits until the pattern has changed, so the caller has
  // the state after the click and not the one before it.
  const draw = async () => {
    const before = await steps();
    await page.locator('.seq-step[data-pad="0"]:not(.active)').first().click();
    await expect.poll(steps).not.toBe(before);
    return steps();
  };
  const one = await draw();
  await draw();
  // The undo button is now the last button that was pressed, before a step is drawn once more. If
  // it still had the focus, the Space below would press it and the pattern would fall back to the
  // earlier one.
  await page.click('#undo-btn');
  await expect.poll(steps).toBe(one);
  const drawn = await draw();
  await press('Space');
  // The pattern is expected to stay as it is, so there is no change to wait for, only time to let
  // pass.
  await page.waitForTimeout(300);
  expect(await steps()).toBe(drawn);

  await page.locator('.seq-pad-btn').first().click();
  const by = async (selector: string, ...keys: string[]) => {
    await page.locator(selector).first().focus();
    // Holds on to this very element. A locator would find its replacement, and could not tell when
    // the old one has left the page.
    const drawn = await page.locator(selector).first().elementHandle();
    for (const key of keys) await press(key);
    // Only when the pressed element is gone has the panel been drawn anew. Read earlier, the focus
    // could still be that of the old one.
    await expect.poll(() => drawn?.evaluate((el) => el.isConnected)).toBe(false);
    return reached(page);
  };
  expect(await by('.mod-add-btn:text-is("Add Env")', 'Enter')).toBe('Add Env');
  // The deleted button has no successor of its own. It is enough that the focus is somewhere and
  // has not fallen back to the body.
  expect(await by('#sidebar .lfo-del-btn', 'Enter')).not.toBeNull();
  expect(await by('#sidebar .sb-hdr-led', 'Space')).toBe('Transient');
  expect(await by('.sb-tab-btn:not(.active)', 'Enter')).toBe('Track');

  // A question answers to Enter, unless it destroys.
  const asked = (danger: boolean) => page.evaluate((destroys) => app._openConfirmDialog('Sure?', '', destroys), danger);
  const plainly = asked(false);
  // The question has to be on the screen before Enter is pressed, or the key would go to whatever
  // lies beneath.
  await aim(page.locator('.knob-dialog-btn').last());
  await press('Enter');
  expect(await plainly).toBe(true);
  // Whatever closes, its opener has the keys again.
  await expect.poll(() => reached(page)).toBe('Track');
  // This one draws the panel anew under its menu.
  const more = page.locator('.sb-tab:has-text("Synth") .sb-tab-more');
  await more.focus();
  await press('Enter');
  await page.locator('#action-menu button:text-is("Cancel")').focus();
  await press('Enter');
  // The locator looks for the button again at each try, so one that was drawn anew counts as the
  // opener.
  await expect.poll(() => more.evaluate((el) => el === document.activeElement)).toBe(true);
  const destroying = asked(true);
  await page.waitForSelector('.knob-dialog-box');
  // If Enter had confirmed, the promise would already hold true, and the Escape after it could not
  // change that.
  for (const key of ['Enter', 'Escape']) await press(key);
  expect(await destroying).toBe(false);

  await page.click('#app-menu-btn');
  for (const key of ['Tab', 'Escape']) await press(key);
  expect(await reached(page)).toBe('Menu');

  await page.click('.kp-edit-pat');
  const name = page.locator('#sb-title-input');
  const was = await name.inputValue();
  await name.pressSequentially('x');
  await press('Escape');
  // Escape puts the old name back and lets go of the field, so null is the right answer here: the
  // next keys belong to the app again.
  expect([await name.inputValue(), await reached(page)]).toEqual([was, null]);

  // Behind a question over a dialog its field is typed in again.
  await page.evaluate(() => {
    void app._openNumberDialog({ title: 'Shift', label: 'Steps', value: 1, min: 0, max: 9 });
  });
  await expect.poll(() => reached(page)).toBe('Steps');
  await page.evaluate(() => void app._openAlertDialog('Taken'));
  // The alert must first take the focus away. Otherwise the last check would pass without anything
  // having been given back.
  expect(await reached(page)).not.toBe('Steps');
  await press('Escape');
  expect(await reached(page)).toBe('Steps');
  expect(errors).toEqual([]);
});

test('in a narrow window the keys open the drawer, and reach nothing that it covers', async () => {
  const { page, press, errors } = await open();
  await page.setViewportSize({ width: 640, height: 800 });
  // The narrow layout is built step by step. The wait is for rows in an area that is no longer
  // pending, so the keys do not meet half of it.
  await page.waitForSelector('.portrait-mode #steps-area:not(.steps-area-pending) .seq-pad-row');
  await page.locator('.kp-edit-pat').focus();
  await press('Enter');
  await expect.poll(() => reached(page)).toBe('Pattern');
  await press('Escape');
  await page.locator('#sidebar-handle').focus();
  await press('Enter');
  expect(await reached(page)).toBe('Close panel');
  // Counts an element with hidden visibility as not visible, which a plain check would not. Such
  // an element is also out of reach for the tab key. A row that is not there at all ends the wait
  // too.
  await page.waitForFunction(
    () => !document.querySelector('#main-area .seq-row')?.checkVisibility({ visibilityProperty: true }),
  );

  const stops: (string | null)[] = [];
  // The list starts empty, so at least one Tab is pressed. The loop goes once around and ends
  // where it began, and it relies on the focus coming back to that button.
  while (stops.at(-1) !== 'Close panel') {
    await press('Tab');
    stops.push(await reached(page));
    expect(await page.evaluate(() => document.activeElement?.closest('.pads-row, .seq-row'))).toBeNull();
  }
  // The drawer does not shut the keys in: the octave button is still among the stops.
  expect(stops).toContain('Octave up');
  expect(errors).toEqual([]);
});

test('on the way back up the tab key stops at nothing that a pinned head covers', async () => {
  const { page, press, errors } = await open();
  const covered = () =>
    page.evaluate(() => {
      const stop = document.activeElement!;
      const { x, y, width, height } = stop.getBoundingClientRect();
      // Looks near the top of the element, because a pinned head covers from above. The middle
      // could still be free while the upper part is hidden.
      const hit = document.elementFromPoint(x + width / 2, y + height / 4);
      const head = hit?.closest('.sb-tabs, .sb-sticky-head, .help-header');
      // An element inside the head is not covered by it. Otherwise the HTML is returned instead of
      // a plain true, so that a failure shows which stop it was.
      return head && !head.contains(stop) ? stop.outerHTML : null;
    });
  // Starts at the last match and goes backwards, so the page has to scroll up and the stops come
  // in from under the head.
  const climb = async (from: string, many: number) => {
    await page.locator(from).last().focus();
    for (let stop = 0; stop < many; stop++) {
      await press('Shift+Tab');
      expect(await covered()).toBeNull();
    }
  };
  await page.locator('.seq-pad-btn').first().click();
  await climb('#sidebar .mod-add-btn', 25);
  await page.evaluate(() => app._setActiveView('help'));
  await climb('.help-body a', 12);
  expect(errors).toEqual([]);
});

test('Back takes away what is on top, and leaves when nothing is, also after reloads', async () => {
  const { page, errors } = await open();
  // Goes through the page's own history, which does what the browser's button does.
  const back = () => page.evaluate(() => history.back());
  const view = () => page.evaluate(() => app.activeView);
  const entries = () => page.evaluate(() => history.length);
  const go = async (label: string) => {
    await page.click('#app-menu-btn');
    await page.click(`.app-menu-item:has-text("${label}")`);
  };
  await page.click('#play-btn');
  await go('Song');
  // Taken with Song open and Help not yet. The length after all the steps and reloads is held
  // against this one.
  const many = await entries();
  await go('Help');
  for (const beneath of ['song', 'sequencer']) {
    await back();
    await expect.poll(view).toBe(beneath);
    // The way back is open again.
    await page.waitForFunction(() => history.state !== null);
  }
  // The sound went on through both steps back, so neither of them left the page.
  expect(await page.evaluate(() => app.playing)).toBe(true);
  for (let times = 0; times < 2; times++) {
    await page.reload();
    await begun(page);
    await page.click('#stop-btn');
  }
  // Had the returns or the reloads piled up entries, the length would have grown, and leaving
  // would take more than one Back.
  expect(await entries()).toBe(many);
  expect(errors).toEqual([]);
  await back();
  // The blank page is what the tab showed before the app. A single Back from the bottom view has
  // to reach it.
  await page.waitForURL('about:blank');
});
