// MIDI controls: a control is a kind and, except for pitch bend, an address.

export interface CtrlKindRow {
  readonly name: CtrlKind;
  /** What integer arguments and number frames carry for the kind. */
  readonly code: number;
  /** Highest address, 0 when the kind has none. */
  readonly maxAddress: number;
  /** Highest value. */
  readonly wireMax: number;
}
/** Plain controller, controller pair of 14 bits, numbered parameters (free and registered), pitch bend. */
export type CtrlKind = 'cc' | 'cchr' | 'nrpn' | 'rpn' | 'pb';

/** In code order. */
export const CTRL_KINDS: readonly CtrlKindRow[] = [
  { name: 'cc', code: 0, maxAddress: 127, wireMax: 127 },
  { name: 'cchr', code: 1, maxAddress: 31, wireMax: 16383 },
  { name: 'nrpn', code: 2, maxAddress: 16383, wireMax: 16383 },
  { name: 'rpn', code: 3, maxAddress: 16383, wireMax: 16383 },
  { name: 'pb', code: 4, maxAddress: 0, wireMax: 16383 },
];

/** Where a control stands in for a parameter, its number is this base plus its address, above every parameter's. */
export const CTRL_PARAM_BASES: Readonly<Record<CtrlKind, number>> = {
  cc: 16384,
  cchr: 20480,
  nrpn: 32768,
  rpn: 49152,
  pb: 65536,
};

/** The control behind such a number; null for a parameter's. */
export function ctrlOfParam(param: number): { readonly kind: CtrlKindRow; readonly address: number } | null {
  const kind = CTRL_KINDS.findLast(({ name }) => param >= CTRL_PARAM_BASES[name]);
  return kind ? { kind, address: param - CTRL_PARAM_BASES[kind.name] } : null;
}

/** Throws for a value that no kind has, so that an unknown kind is never taken for a plain controller. */
export function ctrlKindWhere(field: keyof CtrlKindRow, value: unknown): CtrlKindRow {
  const row = CTRL_KINDS.find((kind) => kind[field] === value);
  if (!row) throw new Error(`no MIDI control kind has ${field} ${JSON.stringify(value)}`);
  return row;
}

/** An absent name means a plain controller. */
export function ctrlKind(name: unknown = 'cc'): CtrlKindRow {
  return ctrlKindWhere('name', name);
}
