// Whose finger is at work. A control tells its host of a move in its own name, so that what two thumbs do at once stays
// apart.

let speaking: object | null = null;

/** The control that tells of a move right now; null for a button, a menu, or whatever comes by itself. */
export const speaker = (): object | null => speaking;

/** What waits for a moment keeps the name and is told in it later. */
export function inNameOf(control: object | null, tell: () => void): void {
  const before = speaking;
  speaking = control;
  try {
    tell();
  } finally {
    speaking = before;
  }
}
