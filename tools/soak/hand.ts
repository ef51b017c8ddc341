// One finger that picks what it touches at random among what can be touched, and remembers it for whoever looks for a fault.

import type { Page } from 'playwright-core';
import { type Fingers, touch } from '../../tests/touch';

export type Random = () => number;

export function randomFrom(seed: number): Random {
  let state = seed >>> 0 || 1;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 2 ** 32;
  };
}

/** One of the rows, each as often as its first number says. */
export function pickFrom<Row extends readonly [weight: number, ...rest: unknown[]]>(
  rows: readonly Row[],
  random: Random,
): Row {
  let at = random() * rows.reduce((total, [weight]) => total + weight, 0);
  return rows.find(([weight]) => (at -= weight) < 0) ?? rows[0];
}

export interface Spot {
  readonly x: number;
  readonly y: number;
  readonly label: string;
  readonly turns: boolean;
}

/** Whatever lies over the screens. */
export const OVERLAYS = '.knob-dialog-overlay, .fb-overlay';

/** They leave the page, or ask the machine for something that nobody is there to give. */
const NEVER = 'a[href^=http], a[href^=mailto], .app-menu-quit, .fb-get, .fb-upload, [disabled]';
const NEVER_SAYS = /quit|factory|upload|download|full ?screen|restart|bluetooth|send/i;

/** What anybody would try. */
const CONTROLS =
  'button, select-button, input[type=checkbox], .knob-canvas, .fb-row, .sel-dialog-opt, .env-curve-preview, ' +
  '.sample-wave-preview, .sb-tab-btn, .sb-hdr-toggle, a[href^="#"]';

export interface Hand {
  readonly fingers: Fingers;
  readonly random: Random;
  /** What was done of late, the last at the end. */
  readonly trail: string[];
  /** One visible element of a kind, null when there is none. */
  find(selector: string): Promise<Spot | null>;
  /**
   * Touches one control of a part of the page, or of the dialog that lies over it; with `label`, only the one that says
   * so, `*` being any file. Null when there is none.
   */
  touch(part: string, label?: string): Promise<Spot | null>;
}

export async function handOn(page: Page, random: Random): Promise<Hand> {
  const fingers = await touch(page);
  const trail: string[] = [];
  const look = (part: string, selector: string, label: string | null, share: number) =>
    page.evaluate(
      ([part, selector, overlays, never, neverSays, label, share]) => {
        const overlay = [...document.querySelectorAll(overlays)].at(-1);
        const inside = part && (overlay ? [overlay] : [...document.querySelectorAll(part)]);
        const told = (element: Element) => {
          const knob = element.closest('.knob-wrap')?.querySelector('.knob-label');
          const words = knob?.textContent || element.getAttribute('aria-label') || element.textContent?.trim();
          return (words || element.id || element.localName).slice(0, 40);
        };
        const spots = [...document.querySelectorAll<HTMLElement>(selector)].flatMap((element) => {
          if (inside && !inside.some((one) => one.contains(element))) return [];
          if (inside && (element.matches(never) || new RegExp(neverSays, 'i').test(told(element)))) return [];
          if (label === '*' ? !element.matches('.fb-row') : label !== null && told(element) !== label) return [];
          if (inside && element.checkVisibility()) element.scrollIntoView({ block: 'nearest' });
          const { x, y, width, height } = element.getBoundingClientRect();
          const spot = { x: x + width / 2, y: y + height / 2 };
          const top = width && document.elementFromPoint(spot.x, spot.y);
          if (!top || !(element.contains(top) || top.contains(element))) return [];
          return [{ element, turns: element.matches('.knob-canvas') }];
        });
        const chosen = spots[Math.floor(share * spots.length)];
        if (!chosen) return null;
        const { element, turns } = chosen;
        if (inside) element.scrollIntoView({ block: 'nearest' });
        const { x, y, width, height } = element.getBoundingClientRect();
        return { x: x + width / 2, y: y + height / 2, label: told(element), turns };
      },
      [part, selector, OVERLAYS, NEVER, NEVER_SAYS.source, label, share] as const,
    );
  return {
    fingers,
    random,
    trail,
    find: (selector) => look('', selector, null, random()),
    async touch(part, label) {
      const share = random();
      let spot = await look(part, CONTROLS, label ?? null, share);
      // What was asked for may take its time to open.
      for (let wait = 0; label && !spot && wait < 20; wait++) {
        await page.waitForTimeout(100);
        spot = await look(part, CONTROLS, label, share);
      }
      if (!spot) return null;
      trail.push(`"${spot.label}"`);
      await fingers.down(1, spot.x, spot.y);
      if (spot.turns) await fingers.move(1, spot.x, spot.y + 120 * (random() - 0.5), 6);
      await fingers.up(1);
      return spot;
    },
  };
}
