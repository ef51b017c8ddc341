// What the dialog of a controller's knob makes of its fields.

import { clampTo, ctrlKind } from '../../vocabulary';
import { readNumber } from '../ui/number_field';

const NAME_UNITS = 64;

/** What was typed, without the space around it, and never cut inside a character. */
export function knobName(typed: string): string {
  const name = typed.trim();
  if (name.length <= NAME_UNITS) return name;
  let kept = '';
  for (const { segment } of new Intl.Segmenter().segment(name)) {
    if (kept.length + segment.length > NAME_UNITS) break;
    kept += segment;
  }
  return kept.trimEnd();
}

export const wholeOf = (text: string): number => Math.round(readNumber(text));

/** Null for a range that the kind cannot span. */
export function rangeOf(low: string, high: string, kind: string): { readonly lo: number; readonly hi: number } | null {
  const [lo, hi] = [wholeOf(low), wholeOf(high)];
  return lo >= 0 && hi <= ctrlKind(kind).wireMax && lo < hi ? { lo, hi } : null;
}

/** A value on another kind's scale: seven bits become fourteen, and back. */
export function rescaled(text: string, from: string, to: string): string {
  const value = wholeOf(text);
  const [old, now] = [ctrlKind(from).wireMax, ctrlKind(to).wireMax];
  return Number.isNaN(value) || old === now ? text : String(Math.round(clampTo(value / old, 0, 1) * now));
}

/** The range that is saved: the fields' own, or the one the dialog opened on, brought within the kind. */
export function savedRange(
  typed: ReturnType<typeof rangeOf>,
  open: { readonly lo: number; readonly hi: number },
  kind: string,
): { readonly lo: number; readonly hi: number } {
  const { wireMax } = ctrlKind(kind);
  const { lo, hi } = typed ?? open;
  const from = clampTo(lo, 0, wireMax - 1);
  return { lo: from, hi: clampTo(hi, from + 1, wireMax) };
}
