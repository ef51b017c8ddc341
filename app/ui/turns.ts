// The device may be turned under a finger. The finger stays where it is on the glass, and lies elsewhere on the page: how far
// it has travelled there tells nothing.

let turns = 0;

/** How often the device has been turned so far. */
export const deviceTurns = (): number => turns;

globalThis.matchMedia?.('(orientation: portrait)').addEventListener('change', () => {
  turns++;
});
