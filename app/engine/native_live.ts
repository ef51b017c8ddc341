/** Live gestures on their way to the engine: presses, recording, learning. Seconds become frames here. */
import {
  CTRL_KINDS,
  CTRL_PARAM_BASES,
  GLOBAL_PARAM_IDS,
  type KitFxParamName,
  namesByNumber,
  ownValue,
  PARAM_IDS,
  type ParamName,
} from '../../vocabulary';
import { toEach } from './call';
import { FrameQueue } from './frame_queue';
import { NativeCalls, plugin } from './native_calls';

/** Stands for whichever deck the transport is on: for what is playing. The engine alone knows which that is. */
export const ACTIVE_DECK = -1;
/** Stands for whichever deck holds the kit the view edits: for what is heard under a knob. */
export const VIEWED_DECK = -2;
export const DECK_A = 0;
export const DECK_B = 1;
/** Holds the kit the view looks at when no transport deck does. */
export const DECK_AUDITION = 2;

/** What the user is looking at while pressing: the press plays that step's own sound. */
export interface Audition {
  readonly slot?: string | null;
  readonly step?: number | null;
}

interface RecordedPoint {
  readonly pad: string;
  readonly id: number;
  readonly value: number;
  readonly gesture: number | undefined;
}

type Seconds = number | null | undefined;

/** The engine's number for a parameter's name or a MIDI control ("cc:7", "pb"); nothing for a name it lacks. */
export function resolveLaneParamId(target: unknown): number | undefined {
  if (typeof target !== 'string') return undefined;
  for (const { name, maxAddress } of CTRL_KINDS) {
    if (maxAddress === 0) {
      if (target === name) return CTRL_PARAM_BASES[name];
    } else if (target.startsWith(`${name}:`)) {
      const address = target.slice(name.length + 1);
      const inside = /^\d+$/.test(address) && Number(address) <= maxAddress;
      return inside ? CTRL_PARAM_BASES[name] + Number(address) : undefined;
    }
  }
  return ownValue<Readonly<Record<string, number>>>(PARAM_IDS, target);
}

const paramNames = namesByNumber<ParamName>(PARAM_IDS);
const globalParamNames = namesByNumber<KitFxParamName>(GLOBAL_PARAM_IDS);

export abstract class NativeLive extends NativeCalls {
  /** The engine's rate in Hz. */
  sampleRate = 48000;
  readonly _pendingRecPoints = new FrameQueue<RecordedPoint>(() => this._flushRecPoints());

  /** Brings the engine up; does nothing where it is up. */
  abstract init(): void;

  protected frames(seconds: number): number {
    return Math.round(seconds * (this.sampleRate || 48000));
  }

  /** 0 is a real time; only an absent one takes the default. */
  private position(seconds: Seconds, absent: number): number {
    return seconds === undefined || seconds === null ? absent : Math.max(0, this.frames(seconds));
  }

  triggerPad(
    pad: string,
    velocity = 1,
    time?: Seconds,
    noteNum?: number | null,
    noteOffTime?: Seconds,
    portamento?: boolean | null,
    portaFromNote?: number | null,
    audition?: Audition | null,
  ): void {
    this.init();
    plugin().trigger?.(
      ACTIVE_DECK,
      pad,
      this.position(time, 0),
      this.position(noteOffTime, -1),
      velocity,
      noteNum ?? -1,
      Boolean(portamento),
      typeof portaFromNote === 'number' && portaFromNote >= 0 ? portaFromNote : -1,
      typeof audition?.slot === 'string' ? audition.slot : null,
      typeof audition?.step === 'number' ? audition.step : -1,
    );
  }

  noteOffPad(pad: string, noteNum?: number | null, time?: Seconds): void {
    plugin().noteOff?.(ACTIVE_DECK, pad, this.position(time, 0), noteNum ?? -1);
  }

  /** Voices stop; effect tails ring on. The audition deck is left alone. */
  allNotesOff(): void {
    plugin().allNotesOff?.(DECK_A);
    plugin().allNotesOff?.(DECK_B);
  }

  clearMasterFx(): void {
    for (const deck of [DECK_A, DECK_B, DECK_AUDITION]) plugin().clearMasterFx?.(deck);
  }

  /** Restarts the track's note-synced modulators where the next press will sound. */
  lfoTrigger(pad: string): void {
    plugin().lfoTrigger?.(VIEWED_DECK, pad);
  }

  setKbHold(on: boolean): void {
    plugin().setKbHold?.(Boolean(on));
  }

  recordAvailable(): boolean {
    return Boolean(plugin().recordNoteOn);
  }

  autoRecordAvailable(): boolean {
    return Boolean(plugin().recordParamPoint);
  }

  recordNoteOn(pad: string, noteNum: number, velocity = 1, lateMs = 0): void {
    plugin().recordNoteOn?.(pad, noteNum, velocity, lateMs);
  }

  setRecordConfig(quantize: boolean, latencySec: number, overdub: boolean): void {
    plugin().setRecordConfig?.(Boolean(quantize), this.frames(latencySec), Boolean(overdub));
  }

  setMetronomeConfig(enabled: boolean, leading: boolean, level: number, accent: boolean): void {
    plugin().setMetronomeConfig?.(Boolean(enabled), Boolean(leading), level, Boolean(accent));
  }

  /** One point of a knob's gesture, in its own units. Answers the number that ends the stroke. */
  recordParamPoint(pad: string, param: string | number, value: number, gesture?: number): number | undefined {
    if (!plugin().recordParamPoint) return undefined;
    const id = typeof param === 'number' ? param : resolveLaneParamId(param);
    // The track is named here: a frame later its place in the kit could be another's.
    if (id !== undefined) this._pendingRecPoints.put(`${pad}:${id}`, { pad, id, value, gesture });
    return id;
  }

  /** The stroke's last value goes first, so that no frame can bring it after the end. */
  recordParamEnd(pad: string, param: string | number): void {
    const id = typeof param === 'number' ? param : resolveLaneParamId(param);
    if (!plugin().recordParamEnd || id === undefined) return;
    const last = this._pendingRecPoints.take(`${pad}:${id}`);
    try {
      if (last) this.sendPoint(last);
    } finally {
      plugin().recordParamEnd?.(pad, id);
    }
  }

  recordEndAll(): void {
    if (!plugin().recordEndAll) return;
    try {
      this._flushRecPoints();
    } finally {
      plugin().recordEndAll?.();
    }
  }

  _flushRecPoints(): void {
    toEach(this._pendingRecPoints.takeAll(), (point) => this.sendPoint(point));
  }

  private sendPoint({ pad, id, value, gesture }: RecordedPoint): void {
    plugin().recordParamPoint?.(pad, id, value, gesture);
  }

  midiAvailable(): boolean {
    return Boolean(plugin().midiListDevices);
  }

  setUiSelection(
    selectedPad: string,
    selectedStep: number,
    recording: boolean,
    playThrough: boolean,
    silentStepEntry?: boolean,
  ): void {
    plugin().setUiSelection?.(selectedPad, selectedStep, recording, playThrough, Boolean(silentStepEntry));
  }

  /** Whether the engine now waits for a control. */
  armMidiLearn(pad: string, param: string | number, outRow: boolean, min: number, max: number): boolean {
    const id = typeof param === 'number' ? param : resolveLaneParamId(param);
    const arm = plugin().armMidiLearn;
    if (id === undefined || !arm) return false;
    arm(pad, id, outRow, min, max);
    return true;
  }

  setLearnListenAll(on: boolean): void {
    plugin().setLearnListenAll?.(Boolean(on));
  }

  paramNameById(id: number): ParamName | undefined {
    return paramNames.get(id);
  }

  globalParamNameById(id: number): KitFxParamName | undefined {
    return globalParamNames.get(id);
  }
}
