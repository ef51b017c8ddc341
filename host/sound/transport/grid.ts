// A track's cells in time. Light, sound and takes read the same curve, so that they agree under swing.

/** Where the place `x`, in cells from the top of a loop, lies in time, in straight cells. Loops repeat both ways. */
export function cellTime(x: number, steps: number, swing: number): number {
  return swing === 0 ? x : bent(x, steps, 1 + swing, 1);
}

/** The place that plays at a time in straight cells. */
export function cellPlace(time: number, steps: number, swing: number): number {
  return swing === 0 ? time : bent(time, steps, 1, 1 + swing);
}

/**
 * Of each pair of cells the first is stretched and the second squeezed, so the middle moves from `from` to `to`; both
 * count in halves of the pair. A last cell without a partner stays straight.
 */
function bent(x: number, steps: number, to: number, from: number): number {
  const top = Math.floor(x / steps) * steps;
  const pair = top + Math.floor((x - top) / 2) * 2;
  if (pair + 1 >= top + steps) return x;
  const within = x - pair;
  if (within < from) return pair + (within * to) / from;
  return pair + to + ((within - from) * (2 - to)) / (2 - from);
}
