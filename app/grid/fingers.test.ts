/*
 * Drives `Fingers` through presses, slides and releases and compares the string of notes its roads
 * hear with the expected order. Each test builds its own `ribbon`, whose `take` joins what was
 * heard since the last call and empties the list, so a later expectation sees only new events.
 */
import { expect, test } from 'vitest';
import { type Finger, Fingers } from './fingers';

const [c, d, e] = ['c', 'd', 'e'].map((name) => ({ name }) as unknown as Element);

/** Notes the roads hear: "+60" on, "-60" off, "~60" off by a slide. `refused` notes are taken by the host. */
function ribbon(refused: readonly number[] = []) {
  const heard: string[] = [];
  const fingers = new Fingers(new Map(), {
    onPress: (note) => (refused.includes(note) ? false : { silent: note === 64 }),
    onNoteOn: (note) => heard.push(`+${note}`),
    onNoteOff: (note, { held, slide }) => heard.push(`${slide ? '~' : '-'}${note}${held.silent ? ' silent' : ''}`),
  });
  const slide = (id: Finger, note: number, key: Element | null) => {
    // `press` alone would end and restart the note of a key that the finger is still on, so
    // `slidesOnto` has to agree first.
    if (fingers.slidesOnto(id, key)) fingers.press(note, key, { id });
  };
  return { fingers, slide, take: () => heard.splice(0).join(' ') };
}

test('every finger ends its own note, also where two hold the same one', () => {
  const { fingers, slide, take } = ribbon();
  fingers.press(60, c, { id: 1 });
  fingers.press(60, c, { id: 2 });
  slide(1, 62, d);
  // From here three slides change nothing: onto the same key, off the keys, and by a finger that
  // never pressed.
  slide(1, 62, d);
  slide(1, 0, null);
  slide(3, 62, d);
  expect(take()).toBe('+60 +60 ~60 +62');
  expect([fingers.release(1), fingers.release(1), fingers.release(2)]).toEqual([true, false, true]);
  expect(take()).toBe('-62 -60');
});

test('a key that the host takes leaves the finger what it had', () => {
  const { fingers, slide, take } = ribbon([62]);
  fingers.press(62, d, { id: 1 });
  expect(fingers.held.size).toBe(0);
  fingers.press(60, c, { id: 1 });
  // The refusal comes before the old note is ended, so no "~60" is heard yet.
  slide(1, 62, d);
  expect(fingers.held.get(1)).toMatchObject({ noteNum: 60, fingerEl: c });
  slide(1, 64, e);
  fingers.release(1);
  expect(take()).toBe('+60 ~60 +64 -64 silent');
});

test('lost fingers end as if they had lifted, and are counted once', () => {
  const { fingers, take } = ribbon();
  for (const [id, note] of [
    [1, 60],
    [2, 62],
    ['mouse', 65],
  ] as const)
    fingers.press(note, c, { id });
  take();
  expect(fingers.releaseWhere((id) => id !== 'mouse' && id !== 2)).toBe(1);
  // Gone from the map without a release: no "-62" follows, and only the mouse is left to count.
  fingers.held.delete(2);
  expect(fingers.releaseWhere(() => true)).toBe(1);
  expect(take()).toBe('-60 -65');
});
