// A panel that is redrawn by late answers must not take a button from under a slow click.

/** Answers whether a press on the panel still waits for its click. */
export function watchPress(panel: HTMLElement): () => boolean {
  let clicked = false;
  // Before the click's own handler, whose redraw is not to wait.
  for (const press of ['pointerdown', 'keydown']) {
    panel.addEventListener(
      press,
      () => {
        clicked = false;
      },
      true,
    );
  }
  panel.addEventListener(
    'click',
    () => {
      clicked = true;
    },
    true,
  );
  // The browser counts a finger that drags as active no more, and a button that was tapped for a while longer.
  return () => !clicked && panel.matches(':active');
}
