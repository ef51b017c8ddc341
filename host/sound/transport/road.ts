// The engine worker's end of the road to the audio thread. Commands and documents leave in one order, each command with the
// next number; frames come back. While there is no audio thread, a transport without sound answers from here.

import { PLAYHEAD_TRAIL_FIELDS, type Project, playheadTrail } from '../../../vocabulary/index';
import { type Change, changeBetween } from './changes';
import { apply, type Command, type CommandName } from './commands';
import { type MidiOut, SILENCE } from './notes';
import type { Recorded } from './recorder';
import { Transport } from './transport';

/** What travels to the audio thread, in order. */
export type Order =
  | { readonly kind: 'stage'; readonly change: Change | null; readonly gen: number; readonly replaced: boolean }
  | { readonly kind: 'command'; readonly number: number; readonly command: Command }
  /** The last frame of the audio thread before. */
  | { readonly kind: 'resume'; readonly frame: readonly number[] };

/** What comes back. Whatever was recorded stands beside the first frame that shows it applied. */
export interface Report {
  readonly frame: readonly number[];
  readonly recorded: readonly Recorded[];
  readonly midi: readonly MidiOut[];
}

export interface Far {
  postMessage(order: Order): void;
}

/** Settings that a new audio thread is told again. */
const STICKY: ReadonlySet<CommandName> = new Set<CommandName>([
  'setKbHold',
  'setRecordConfig',
  'setMetronomeConfig',
  'setUiSelection',
  'setOutputLatency',
]);
const EDGES: ReadonlySet<CommandName> = new Set<CommandName>(['transportPlay', 'transportStop', 'transportStopToTop']);

const at = (field: (typeof PLAYHEAD_TRAIL_FIELDS)[number]) =>
  PLAYHEAD_TRAIL_FIELDS.indexOf(field) - PLAYHEAD_TRAIL_FIELDS.length;
const PLAYING = at('playing');
const FENCE = at('fence');

export class Road {
  /** Recorded and not yet in the store. */
  recorded: Recorded[] = [];
  onMidi: (midi: readonly MidiOut[]) => void = () => {};
  private far: Far | null = null;
  private near: Transport;
  private last: readonly number[];
  private project: Project | null = null;
  private gen = 0;
  private number = 0;
  /** Number of the newest Play or Stop: until it is applied, no frame can tell whether the music runs. */
  private edge = 0;
  private readonly settings = new Map<CommandName, Command>();
  /** Sent, and not yet seen applied. */
  private waiting: { readonly number: number; readonly command: Command }[] = [];

  constructor() {
    this.near = new Transport(48000, SILENCE, 0);
    this.last = this.near.frame();
  }

  /** A new audio thread. It goes on where the one before stood, and is told what that one never answered. */
  open(far: Far): void {
    const first = this.far === null && this.near.playing;
    this.far = far;
    far.postMessage({ kind: 'stage', change: changeBetween(null, this.project), gen: this.gen, replaced: false });
    for (const command of this.settings.values()) far.postMessage({ kind: 'command', number: 0, command });
    far.postMessage({ kind: 'resume', frame: this.last });
    for (const { number, command } of this.waiting) {
      // What was played on a stream that broke off is late by now.
      if (command[0].startsWith('transport')) far.postMessage({ kind: 'command', number, command });
    }
    // A Play that nobody could hear yet.
    if (first) this.send('transportPlay', 0, this.near.trail().songRow !== null);
  }

  /** The stream is gone and does not come back: the transport stands still. */
  close(): void {
    this.far = null;
    this.near = new Transport(48000, SILENCE, 0);
    if (this.project) this.near.stage(this.project, this.gen);
    const stopped = [...this.last];
    stopped[stopped.length + PLAYING] = 0;
    this.near.resume(playheadTrail(stopped));
    for (const { number, command } of this.waiting) apply(this.near, number, command);
    this.waiting = [];
  }

  stage(project: Project, gen: number, replaced = false): void {
    if (replaced) this.recorded = [];
    const change = changeBetween(this.project, project);
    this.project = project;
    this.gen = gen;
    if (this.far) this.far.postMessage({ kind: 'stage', change, gen, replaced });
    else this.near.stage(project, gen, replaced);
  }

  /** Sends a command and answers its number: once a frame's fence has reached it, all before it is applied too. */
  send(...command: Command): number {
    const number = ++this.number;
    const [name] = command;
    if (STICKY.has(name)) this.settings.set(name, command);
    if (EDGES.has(name)) this.edge = number;
    if (this.far) {
      this.waiting.push({ number, command });
      this.far.postMessage({ kind: 'command', number, command });
    } else apply(this.near, number, command);
    return number;
  }

  hear({ frame, recorded, midi }: Report): void {
    this.last = frame;
    const fence = frame[frame.length + FENCE];
    while (this.waiting.length > 0 && this.waiting[0].number <= fence) this.waiting.shift();
    if (recorded.length > 0) this.recorded.push(...recorded);
    if (midi.length > 0) this.onMidi(midi);
  }

  /** The newest frame. A Stop or Play on its way must not look like a transport that stopped by itself. */
  frame(): readonly number[] {
    if (!this.far) this.last = this.near.frame();
    if (this.last[this.last.length + FENCE] >= this.edge) return this.last;
    const frame = [...this.last];
    frame[frame.length + PLAYING] = 0;
    return frame;
  }
}
