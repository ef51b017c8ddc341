/**
 * Makes controls out of a channel's messages: plain controllers, pairs of two for 14 bits, the numbered parameters that
 * are first selected and then set, and the pitch bend.
 */
import type { CtrlKind } from '../../../vocabulary';

export interface Control {
  readonly kind: CtrlKind;
  readonly address: number;
  /** In the kind's own space. */
  readonly value: number;
}

const NOTHING: readonly Control[] = [];
const DATA = 6;
const DATA_FINE = 38;
/** All that moves a selected parameter: its value, and a step up or down. */
const ENTRIES: readonly number[] = [DATA, DATA_FINE, 96, 97];
/** Selects no parameter. */
const NULL_ADDRESS = 16383;

export class ControlReader {
  private readonly coarse = new Map<string, number>();
  private readonly fine = new Map<string, number>();
  private selected: { kind: 'nrpn' | 'rpn'; msb: number; lsb: number } | null = null;

  /**
   * What has moved; a message may be two things, of which the first is the likelier. Empty for one that only prepares
   * others.
   */
  read(status: number, first: number, second: number): readonly Control[] {
    const kind = status & 0xf0;
    if (kind === 0xe0) return [{ kind: 'pb', address: 0, value: (second << 7) | first }];
    if (kind !== 0xb0) return NOTHING;
    if (first >= 98 && first <= 101) return this.select(first, second);
    const { selected } = this;
    if (selected && (first === DATA || first === DATA_FINE)) {
      const address = (selected.msb << 7) | selected.lsb;
      return [{ kind: selected.kind, address, value: this.join(`${selected.kind}${address}`, second, first === DATA) }];
    }
    const plain: Control = { kind: 'cc', address: first, value: second };
    if (first >= 64) return [plain];
    const address = first & 31;
    return [plain, { kind: 'cchr', address, value: this.join(`${address}`, second, first < 32) }];
  }

  private select(number: number, value: number): readonly Control[] {
    const kind = number < 100 ? 'nrpn' : 'rpn';
    const before = this.selected?.kind === kind ? this.selected : { kind, msb: 0, lsb: 0 };
    const selected = { ...before, ...(number % 2 === 1 ? { msb: value } : { lsb: value }) } as typeof before;
    const isNull = kind === 'rpn' && ((selected.msb << 7) | selected.lsb) === NULL_ADDRESS;
    this.selected = isNull ? null : { kind, msb: selected.msb, lsb: selected.lsb };
    return NOTHING;
  }

  /** What was just read, for somebody who hears of other parameters too: each value comes with the number of its own. */
  whole(message: readonly number[]): readonly (readonly number[])[] {
    const { selected } = this;
    const [status, first] = message;
    if (!selected || status >> 4 !== 0xb || !ENTRIES.includes(first)) return [message];
    const number = selected.kind === 'nrpn' ? 98 : 100;
    return [[status, number + 1, selected.msb], [status, number, selected.lsb], message];
  }

  /** Who sends the coarse half alone still reaches both ends. */
  private join(control: string, value: number, coarse: boolean): number {
    (coarse ? this.coarse : this.fine).set(control, value);
    const high = this.coarse.get(control) ?? 0;
    return (high << 7) | (this.fine.get(control) ?? high);
  }
}
