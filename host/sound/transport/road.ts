// The engine worker's end of the road to the audio thread. Commands and documents leave in one order, each command with the
// next number; frames come back. While there is no audio thread, a transport without sound answers from here.

import { PLAYHEAD_TRAIL_FIELDS, type Project, playheadTrail, UNSETTLED } from '../../../vocabulary/index';
import type { FileAudition, SampleAudition } from '../auditions';
import { memoryIn, type Sound, type Wavetable } from '../samples';
import { type Change, changeBetween } from './changes';
import { apply, type Command, type CommandName } from './commands';
import { type MidiOut, SILENCE } from './notes';
import { playheadOf } from './playhead';
import type { Recorded } from './recorder';
import { Transport } from './transport';

/** All that is in memory of a sound: what samples are played from, null where none are, and tables of cycles. */
export interface SoundOrder {
  readonly kind: 'sound';
  readonly hash: string;
  readonly sound: Sound | null;
  readonly tables: readonly { readonly frame: number; readonly table: Wavetable | null }[];
}

/** What travels to the audio thread, in order. */
export type Order =
  | {
      readonly kind: 'stage';
      readonly change: Change | null;
      readonly gen: number;
      /** Another project; and whether previews of knobs end, as after an undo, a paste or a load. */
      readonly replaced: boolean;
      readonly whole: boolean;
    }
  | { readonly kind: 'command'; readonly number: number; readonly command: Command }
  /** The last frame of the audio thread before. */
  | { readonly kind: 'resume'; readonly frame: readonly number[] }
  | SoundOrder
  | { readonly kind: 'playSample'; readonly sample: SampleAudition }
  | { readonly kind: 'playFile'; readonly file: FileAudition }
  /** Cuts what is played alone: files, or oscillators' samples. */
  | { readonly kind: 'hush'; readonly files: boolean }
  | { readonly kind: 'quality'; readonly quality: number }
  /** The stream sleeps until the next block is asked for. */
  | { readonly kind: 'sleep' }
  /** Arms a track's meter, or with 0 that of the output. */
  | { readonly kind: 'meter'; readonly track: number };

/** What comes back. Whatever was recorded stands beside the first frame that shows it applied. */
export interface Report {
  readonly frame: readonly number[];
  readonly recorded: readonly Recorded[];
  readonly midi: readonly MidiOut[];
  /** Of every armed meter: the track, or 0, and its largest sample since the report before. */
  readonly peaks: readonly (readonly [track: number, peak: number])[];
  /** The file played alone that has come to its end, 0 for none. */
  readonly ended: number;
}

export interface Far {
  /** What is in `transfer` is the other side's from then on. */
  postMessage(order: Order, options?: { readonly transfer?: ArrayBuffer[] }): void;
}

/** Of all that is set, what a new audio thread is told again. */
const STICKY: { readonly [Name in CommandName]?: boolean } = {
  setKbHold: true,
  setRecordConfig: true,
  setMetronomeConfig: true,
  setUiSelection: true,
  setOutputLatency: true,
  setMidiOut: true,
  setPadParamAt: false,
  setPadParamRamp: false,
  setParamTouch: false,
} satisfies { readonly [Name in Extract<CommandName, `set${string}`>]: boolean };
const STARTS: ReadonlySet<CommandName> = new Set<CommandName>(['transportPlay', 'masterStart', 'masterContinue']);
const STOPS: ReadonlySet<CommandName> = new Set<CommandName>(['transportStop', 'transportStopToTop', 'masterStop']);

const at = (field: (typeof PLAYHEAD_TRAIL_FIELDS)[number]) =>
  PLAYHEAD_TRAIL_FIELDS.indexOf(field) - PLAYHEAD_TRAIL_FIELDS.length;
const PLAYING = at('playing');
const FENCE = at('fence');
const GEN = at('gen');

export class Road {
  /** Recorded and not yet in the store. */
  recorded: Recorded[] = [];
  onRecorded: () => void = () => {};
  onMidi: (midi: readonly MidiOut[]) => void = () => {};
  /** The audio thread is gone, or sleeps: what it has begun outside has nobody to end it. */
  onBreak: () => void = () => {};
  /** A new audio thread has no sounds in its memory. */
  onOpen: () => void = () => {};
  onFileEnd: (token: number) => void = () => {};
  /** Each frame says whether the music runs. */
  onPlaying: (playing: boolean) => void = () => {};
  /** The music has come to its end by itself. Calls back when that has been heard. */
  onEnd: (heard: () => void) => void = (heard) => heard();
  private far: Far | null = null;
  /** Another audio thread was asked for: the frames of this one would be taken for the other's. */
  private parting = false;
  private near: Transport;
  private last: readonly number[];
  private project: Project | null = null;
  private gen = 0;
  /** Generation with which this project took the place of another: what was recorded before is none of its music. */
  private since = 0;
  private number = 0;
  /** Number of the newest Play or Stop: until it is applied, no frame can tell whether the music runs. */
  private edge = 0;
  private readonly settings = new Map<CommandName, Command>();
  private quality = 2;
  /** Largest samples since each was last asked for. */
  private readonly peaks = new Map<number, number>();
  /** Whether the last Play was for the song, and nobody has left it since. */
  playedSong = false;
  /** A start is on its way, and no frame has shown the music running since. */
  startPending = false;
  /** Another machine has stopped the music, and the view has yet to hear of it. */
  stopUnseen = false;
  /** Whether nobody has stopped the music since it began: if it ends now, it does so by itself. */
  private goesOn = false;
  /** The last frame before such an end, while that has yet to be heard. */
  private fading: readonly number[] | null = null;
  /** Sent, and not yet seen applied. */
  private waiting: { readonly number: number; readonly command: Command }[] = [];

  constructor() {
    this.near = new Transport(48000, SILENCE, 0);
    this.last = playheadOf(this.near);
  }

  /** A new audio thread. It goes on where the one before stood, and is told what that one never answered. */
  open(far: Far): void {
    if (!this.far) this.last = playheadOf(this.near);
    this.far = far;
    this.parting = false;
    const change = changeBetween(null, this.project);
    far.postMessage({ kind: 'quality', quality: this.quality });
    far.postMessage({ kind: 'stage', change, gen: this.gen, replaced: false, whole: false });
    for (const command of this.settings.values()) far.postMessage({ kind: 'command', number: 0, command });
    far.postMessage({ kind: 'resume', frame: this.last });
    for (const { number, command } of this.waiting) {
      // What was played on a stream that broke off is late by now.
      if (/^(transport|master)/.test(command[0])) far.postMessage({ kind: 'command', number, command });
    }
    this.onOpen();
  }

  /** Before another stream is opened in place of this one. */
  part(): void {
    this.parting = true;
    this.onBreak();
  }

  /** The stream sleeps, and with it the audio thread, which still answers. */
  sleep(): void {
    this.onBreak();
    this.far?.postMessage({ kind: 'sleep' });
  }

  /** The stream is gone and does not come back: the transport stands still. */
  close(): void {
    this.onBreak();
    this.far = null;
    this.near = new Transport(48000, SILENCE, 0);
    if (this.project) this.near.stage(this.project, this.gen);
    this.near.resume({ ...playheadTrail(this.last), pattern: null });
    for (const { number, command } of this.waiting) apply(this.near, number, command);
    this.waiting = [];
  }

  stage(project: Project, gen: number, replaced = false, whole = replaced): void {
    if (replaced) {
      this.recorded = [];
      this.since = gen;
      this.turn(false);
    }
    const change = changeBetween(this.project, project);
    this.project = project;
    this.gen = gen;
    if (this.far) this.far.postMessage({ kind: 'stage', change, gen, replaced, whole });
    else this.near.stage(project, gen, replaced);
  }

  /** Sends a command and answers its number: once a frame's fence has reached it, all before it is applied too. */
  send(...command: Command): number {
    const number = ++this.number;
    const [name] = command;
    if (STICKY[name]) this.settings.set(name, command);
    if (STARTS.has(name) || STOPS.has(name)) {
      this.edge = number;
      this.startPending = STARTS.has(name);
      this.stopUnseen = false;
      this.turn(STARTS.has(name));
    }
    if (name === 'transportPlay') this.playedSong = Boolean(command[2]);
    if (name === 'transportLeaveSongMode') this.playedSong = false;
    if (this.far) {
      this.waiting.push({ number, command });
      this.far.postMessage({ kind: 'command', number, command });
    } else apply(this.near, number, command);
    return number;
  }

  private turn(goesOn: boolean): void {
    this.goesOn = goesOn;
    this.fading = null;
  }

  /** A setting as it was last sent. */
  setting(name: 'setUiSelection'): Extract<Command, readonly [typeof name, ...unknown[]]> | undefined {
    return this.settings.get(name) as Extract<Command, readonly [typeof name, ...unknown[]]> | undefined;
  }

  setQuality(quality: number): void {
    this.quality = quality;
    this.far?.postMessage({ kind: 'quality', quality });
  }

  /** Moves a sound into the audio thread's memory, over what it had of it; with nothing, takes it out. */
  setSound(hash: string, sound: Sound | null, tables: SoundOrder['tables'] = []): void {
    this.far?.postMessage({ kind: 'sound', hash, sound, tables }, { transfer: memoryIn([sound, tables]) });
  }

  playSample(sample: SampleAudition): void {
    this.far?.postMessage({ kind: 'playSample', sample });
  }

  /** Answers whether there is anybody to play it. */
  playFile(file: FileAudition): boolean {
    this.far?.postMessage({ kind: 'playFile', file }, { transfer: memoryIn(file) });
    return this.far !== null;
  }

  hush(files: boolean): void {
    this.far?.postMessage({ kind: 'hush', files });
  }

  /** The largest sample since the last question, which also keeps the meter awake. 0 stands for the output. */
  takePeak(track: number): number {
    this.far?.postMessage({ kind: 'meter', track });
    const peak = this.peaks.get(track) ?? 0;
    this.peaks.delete(track);
    return peak;
  }

  hear({ frame, recorded, midi, peaks, ended }: Report): void {
    const before = this.last;
    // A new audio thread speaks before it has heard where the one before it stood.
    if (frame[frame.length + FENCE] >= this.last[this.last.length + FENCE]) this.last = frame;
    for (const [track, peak] of peaks) this.peaks.set(track, Math.max(peak, this.peaks.get(track) ?? 0));
    if (before[before.length + PLAYING] === 1 && this.last[this.last.length + PLAYING] === 0) this.fade(before);
    const fence = frame[frame.length + FENCE];
    if (fence >= this.edge && frame[frame.length + PLAYING] === 1) this.startPending = false;
    while (this.waiting.length > 0 && this.waiting[0].number <= fence) this.waiting.shift();
    if (recorded.length > 0 && frame[frame.length + GEN] >= this.since) {
      this.recorded.push(...recorded);
      this.onRecorded();
    }
    if (midi.length > 0 && !this.parting) this.onMidi(midi);
    if (ended > 0) this.onFileEnd(ended);
    this.onPlaying(frame[frame.length + PLAYING] === 1);
  }

  private fade(last: readonly number[]): void {
    if (!this.goesOn || !this.setting('setUiSelection')?.[3]) return;
    this.fading = last;
    this.onEnd(() => {
      if (this.fading === last) this.fading = null;
    });
  }

  /** The newest frame for those who play along: while they record, music that ends goes on until its end is heard. */
  heard(): readonly number[] {
    if (!this.fading) return this.frame();
    const frame = [...this.fading];
    for (const field of [GEN, FENCE]) frame[frame.length + field] = this.last[this.last.length + field];
    return frame;
  }

  /** The newest frame. While a Stop or Play is on its way, to the sound or to the view, it leaves open whether music runs. */
  frame(): readonly number[] {
    if (!this.far) this.last = playheadOf(this.near);
    const applied = this.last[this.last.length + FENCE] >= this.edge;
    if (applied && !this.startPending && !this.stopUnseen) return this.last;
    const frame = [...this.last];
    frame[frame.length + PLAYING] = UNSETTLED;
    return frame;
  }
}
