/**
 * The audio thread's entry: renders what the player makes, fed by the engine worker over a port of its own. That port
 * speaks while the audio still sleeps too.
 */
import { Player } from '../sound/player';
import type { CommandName } from '../sound/transport/commands';
import type { FromAudio, Load } from '../sound/transport/health';
import type { Order } from '../sound/transport/road';
import { Rehearsal } from './rehearsal';

declare const sampleRate: number;
declare const currentFrame: number;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void;

/** How far the wall clock may run ahead of the rendered time at once before the ear has heard a gap, in ms. */
const GAP = 60;

/** A tap that the sleeping stream could not sound for this long after its lift is no longer expected, in ms. */
const PATIENCE = 1000;
const TOUCHES: ReadonlySet<string> = new Set<CommandName>(['trigger', 'noteOff', 'outsideNoteOn', 'outsideNoteOff']);

class PelmatraProcessor extends AudioWorkletProcessor {
  private readonly player = new Player(sampleRate, Date.now() >>> 0, 2);
  private road: MessagePort | null = null;
  private rehearsal: Rehearsal | null = null;
  /** When a key was last pressed or let go that no block has sounded yet. */
  private touchedAt = 0;
  private busy = 0;
  private worst = 0;
  private breaks = 0;
  private loadAt = 0;
  private lastClock = 0;
  private lastFrame = 0;

  constructor() {
    super();
    this.player.goOutside();
    this.port.onmessage = ({ data: [road, ...toItself] }: MessageEvent<[MessagePort, MessagePort, MessagePort]>) => {
      this.road = road;
      this.rehearsal = new Rehearsal(sampleRate, toItself);
      road.onmessage = ({ data: order }: MessageEvent<Order>) => {
        if (order.kind === 'command' && TOUCHES.has(order.command[0])) this.touchedAt = Date.now();
        this.player.take(order);
        this.rehearsal?.see(order, this.player.transport.playing);
        this.tell(null);
      };
    };
  }

  process(_inputs: Float32Array[][], [output]: Float32Array[][]): boolean {
    const before = Date.now();
    if (this.touchedAt && before - this.touchedAt > PATIENCE) this.player.dropWaiting();
    this.touchedAt = 0;
    // Not only at the start: a browser may pass a node over while its thread is busy.
    this.player.transport.origin = currentFrame - this.player.core.frame;
    const left = output[0];
    this.player.render(left, output[1] ?? left, left.length);
    const after = Date.now();
    // Gaps in silence are heard by nobody.
    if (this.rehearsal?.running) this.lastClock = 0;
    else this.measure(before, after);
    this.tell(currentFrame >= this.loadAt ? this.takeLoad() : null);
    return true;
  }

  /** The clock only counts whole milliseconds: sums of its steps are right on average. */
  private measure(before: number, after: number): void {
    this.busy += after - before;
    this.worst = Math.max(this.worst, after - before);
    const rendered = ((currentFrame - this.lastFrame) / sampleRate) * 1000;
    if (this.lastClock && before - this.lastClock - rendered > GAP) this.breaks++;
    this.lastClock = before;
    this.lastFrame = currentFrame;
  }

  private takeLoad(): Load {
    this.loadAt = currentFrame + sampleRate;
    const load = { percent: this.busy / 10, worst: this.worst, breaks: this.breaks };
    this.busy = 0;
    this.worst = 0;
    return load;
  }

  private tell(load: Load | null): void {
    const report = this.player.report();
    if (report || load) this.road?.postMessage({ report, load } satisfies FromAudio);
  }
}

registerProcessor('pelmatra', PelmatraProcessor);
