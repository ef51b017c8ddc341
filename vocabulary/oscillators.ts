// How one oscillator of a voice acts on another.

import type { ChoiceOf } from './params';

/** `sync`: restarts the other's cycle, so this one needs a cycle of its own. `depthMax` null: up to the knob's top. */
export const OSC_MOD_KINDS = {
  fm: { sync: false, depthMax: null },
  ring: { sync: false, depthMax: 1 },
  am: { sync: false, depthMax: 1 },
  sync: { sync: true, depthMax: 1 },
  pm: { sync: false, depthMax: null },
  softsync: { sync: true, depthMax: 1 },
} as const;
export type OscModKind = keyof typeof OSC_MOD_KINDS;

export interface OscMod {
  /** As stored in the oscillator's Mod parameter. */
  readonly name: Exclude<ChoiceOf<'osc4Mod'>, 'none'>;
  readonly kind: OscModKind;
  /** Number of the oscillator it acts on. */
  readonly to: 1 | 2 | 3;
}

/** Every kind onto every lower oscillator. The place in this list, counted from 1, is the routing's wire number. */
function modsOnto(...lower: OscMod['to'][]): readonly OscMod[] {
  const kinds = Object.keys(OSC_MOD_KINDS) as OscModKind[];
  return kinds.flatMap((kind) => lower.map((to) => ({ name: `${kind}${to}` as const, kind, to })));
}

/** What an oscillator's Mod offers beside "none". Oscillator 1 is the carrier and modulates nothing. */
export const OSC_MODS: { readonly [osc in 2 | 3 | 4]: readonly OscMod[] } = {
  2: modsOnto(1),
  3: modsOnto(1, 2),
  4: modsOnto(1, 2, 3),
};

/** Oscillators without a cycle: a sync routing stored on one plays as none. */
export const ACYCLIC_OSC_TYPES: readonly ChoiceOf<'osc1Type'>[] = ['noise', 'pcm'];
