// MIDI control addresses as people read and type them.

export interface CtrlAddressSpace {
  readonly name: string;
  /** Largest address, 0 for a kind without one. */
  readonly maxAddress: number;
}

/** Numbered parameters are written as their two seven-bit halves. */
const isPaired = ({ name }: CtrlAddressSpace) => name === 'nrpn' || name === 'rpn';

export function ctrlAddressText(kind: CtrlAddressSpace, address: number): string {
  if (kind.maxAddress === 0) return '';
  const whole = Math.trunc(address);
  return isPaired(kind) ? `${Math.floor(whole / 128) % 128}:${whole % 128}` : String(whole);
}

/** The digits' number when it is at most `max`. */
function readNumber(text: string, max: number): number | null {
  const digits = text.trim();
  return /^[0-9]+$/.test(digits) && Number(digits) <= max ? Number(digits) : null;
}

/** Null for a text that names no address of the kind. */
export function ctrlAddressParse(kind: CtrlAddressSpace, text: string | null | undefined): number | null {
  if (kind.maxAddress === 0) return 0;
  const typed = text ?? '';
  if (!isPaired(kind) || !typed.includes(':')) return readNumber(typed, kind.maxAddress);
  const halves = typed.split(':').map((half) => readNumber(half, 127));
  const [high, low] = halves;
  return halves.length === 2 && high !== null && low !== null ? high * 128 + low : null;
}
