// Which live MIDI device a saved choice means. A phone saves "usb:" with maker, product and serial, a browser "midi:"
// with the device's name; a project that moved between them still finds its instrument.

/** What binding needs to know of a device that is there. */
export interface LiveMidiDevice {
  readonly stableId?: string;
  readonly manufacturer?: string | null;
  /** Ports that can be received from, and sent to. */
  readonly inputs: number;
  readonly outputs: number;
}

const USB = 'usb:';
const MIDI = 'midi:';

/** Names are compared without runs of blanks and without case, of plain letters only. */
export function midiMatchText(s: string): string {
  return s
    .replace(/[ \t\n\v\f\r]+/g, ' ')
    .replace(/^ | $/g, '')
    .replace(/[A-Z]/g, (letter) => letter.toLowerCase());
}

export function midiNamesProduct(name: string, product: string): boolean {
  const wanted = midiMatchText(product);
  return wanted !== '' && midiMatchText(name).includes(wanted);
}

/**
 * Maker and product of the text after "usb:", which reads [maker "|"] product ["|" serial]. Of two parts only the live
 * device's maker can tell whether the first is a maker.
 */
export function midiUsbFields(body: string, liveMaker: string): [maker: string | null, product: string] {
  const parts = body.split('|');
  if (parts.length === 1) return [null, body];
  if (parts.length > 2) return [parts[0], parts.slice(1, -1).join('|')];
  const maker = midiMatchText(liveMaker);
  return maker !== '' && maker === midiMatchText(parts[0]) ? [parts[0], parts[1]] : [null, parts[0]];
}

/** Whether a choice saved in one form of id names a live device of the other form. */
export function midiCrossFormMatch(saved: string, device: Pick<LiveMidiDevice, 'stableId' | 'manufacturer'>): boolean {
  const live = device.stableId ?? '';
  const liveMaker = device.manufacturer ?? '';
  if (saved.startsWith(USB) && live.startsWith(MIDI)) {
    const [maker, product] = midiUsbFields(saved.slice(USB.length), liveMaker);
    const savedText = midiMatchText(maker ?? '');
    const liveText = midiMatchText(liveMaker);
    const makersAgree = savedText === '' || liveText === '' || savedText === liveText;
    return makersAgree && midiNamesProduct(live.slice(MIDI.length), product);
  }
  if (saved.startsWith(MIDI) && live.startsWith(USB)) {
    const [, product] = midiUsbFields(live.slice(USB.length), liveMaker);
    return midiNamesProduct(saved.slice(MIDI.length), product);
  }
  return false;
}

/** The device a saved choice is bound to, null while it is away. Two candidates bind nothing: the player picks. */
export function boundMidiDevice<D extends LiveMidiDevice>(
  devices: readonly D[],
  saved: string | null | undefined,
  needOut: boolean,
): D | null {
  if (!saved) return null;
  const usable = devices.filter((device) => (needOut ? device.outputs : device.inputs) > 0);
  const same = usable.find((device) => device.stableId === saved);
  if (same) return same;
  const akin = usable.filter((device) => midiCrossFormMatch(saved, device));
  return akin.length === 1 ? akin[0] : null;
}
