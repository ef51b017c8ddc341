/**
 * The first second of music in a new thread stumbles, because all the code that makes it is new to the thread too. So
 * before the first touch, while there is nothing to hear, the project plays once to nobody.
 */
import { Player } from '../sound/player';
import type { CommandName } from '../sound/transport/commands';
import type { Order } from '../sound/transport/road';

/** Music enough for every busy loop to have been compiled for good. */
const SECONDS = 2;
/** Work in one go, in ms: orders that arrive meanwhile are taken in between. */
const STRETCH = 10;
const BLOCK = 128;
/** What is heard without the transport. */
const TOUCHES: ReadonlySet<string> = new Set<CommandName>(['trigger', 'auditionVoice']);

export class Rehearsal {
  private player: Player | null = null;
  private over = false;
  private left = SECONDS;
  private readonly scratch = new Float32Array(BLOCK);

  /** `bell` is a channel from the thread to itself: what is sent there comes behind all that has arrived by now. */
  constructor(
    private readonly rate: number,
    private readonly bell: readonly [MessagePort, MessagePort],
  ) {
    bell[1].onmessage = () => this.play();
  }

  get running(): boolean {
    return this.player !== null;
  }

  /** The first order that brings a whole project begins it, the first thing that is to be heard ends it. */
  see(order: Order, playing: boolean): void {
    if (playing || (order.kind === 'command' && TOUCHES.has(order.command[0]))) this.end();
    if (this.over || this.player || order.kind !== 'stage' || !order.change || !('whole' in order.change)) return;
    this.player = new Player(this.rate, 0, 2);
    this.player.take(order);
    this.player.command(1, ['transportPlay', 0, false]);
    this.bell[0].postMessage(null);
  }

  private end(): void {
    this.over = true;
    this.player = null;
  }

  private play(): void {
    const { player, scratch } = this;
    if (!player) return;
    for (const start = Date.now(); this.left > 0 && Date.now() - start < STRETCH; this.left -= BLOCK / this.rate) {
      player.render(scratch, scratch, BLOCK);
    }
    if (this.left > 0) this.bell[0].postMessage(null);
    else this.end();
  }
}
