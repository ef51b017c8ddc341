/**
 * What every form that edits one track's sound drives. A value is a store edit and nothing else; a preview only makes a
 * drag audible before that edit lands. The client names its track by id, so a form may hold it while tracks move.
 */
import { MAX_POLYPHONY, type ParamValue } from '../../vocabulary';
import type { NativeAudioEngine } from './audio_native';
import { toEach } from './call';
import { FrameQueue } from './frame_queue';
import { plugin } from './native_calls';
import { VIEWED_DECK } from './native_live';

/** Lets the engine size the ramp from the gap between two writes, on its own clock. */
export const RAMP_ADAPTIVE = -1;

/** The parameters the engine can preview. */
export const NATIVE_PARAM_NAMES = {
  has: (name: string): boolean => Object.hasOwn(plugin().PARAM_IDS ?? {}, name),
};

/** Whole numbers that come from selects the view makes itself: an odd one is a fault, so none is clamped. */
const SELECTS = new Map<string, readonly [lo: number, hi: number]>([
  ['voiceMode', [1, MAX_POLYPHONY]],
  ['chokeGroup', [0, 8]],
  ['unisonCount', [1, 8]],
]);

function selectInt(name: string, value: unknown, lo: number, hi: number): number {
  const n = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value;
  if (Number.isInteger(n) && (n as number) >= lo && (n as number) <= hi) return n as number;
  throw new Error(`setParam: ${name} ${JSON.stringify(value)} is not ${lo}..${hi}`);
}

interface Preview {
  readonly name: string;
  readonly value: ParamValue;
}

export class NativePad {
  readonly _pendingNative = new FrameQueue<Preview>(() => this._flushNativeParams());

  constructor(
    private readonly _engine: NativeAudioEngine,
    private readonly _track: string,
  ) {}

  setParam(name: string, value: ParamValue): void {
    const range = SELECTS.get(name);
    this._paramChanged(name, range ? selectInt(name, value, ...range) : value);
  }

  /** Each detent sounds at once: pitch steps, it does not slide. */
  setParamStepped(name: string, value: ParamValue): void {
    this._paramChanged(name, value);
    if (this.previews(name)) plugin().setPadParamAt?.(VIEWED_DECK, this._track, name, value, 0);
  }

  setParamSmooth(name: string, value: ParamValue): void {
    this._paramChanged(name, value);
    if (this.previews(name)) this._pendingNative.put(name, { name, value });
  }

  /** While a knob is held its automation lane leaves it alone. */
  setParamTouch(name: string, on: boolean): void {
    if (this.previews(name)) plugin().setParamTouch?.(VIEWED_DECK, this._track, name, Boolean(on));
  }

  _flushNativeParams(): void {
    const previews = this._pendingNative.takeAll();
    if (!previews.length || !this._live()) return;
    toEach(previews, ({ name, value }) => {
      plugin().setPadParamRamp?.(VIEWED_DECK, this._track, name, value, RAMP_ADAPTIVE);
    });
  }

  _paramChanged(name: string, value: ParamValue): void {
    this._engine.onPadParam?.(this._track, name, value);
  }

  /** The track may have gone between a move and its frame. */
  _live(): boolean {
    return this._engine.hasTrack?.(this._track) === true;
  }

  private previews(name: string): boolean {
    return NATIVE_PARAM_NAMES.has(name) && this._live();
  }
}
