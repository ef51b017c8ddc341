/** Music as its instruments would be told it: the notes of every track, whatever they sound like here. */
import { Controllers } from './controllers';
import type { Player } from './player';
import type { MidiOut } from './transport/notes';
import type { Pass } from './transport/transport';
import { BLOCK } from './voice/buffers';

export interface Played {
  readonly rate: number;
  readonly passes: readonly Pass[];
  readonly events: readonly MidiOut[];
}

/** Blocks between two looks at what else is asked. */
const BREAK = 1024;

/** Plays what the player is armed with. No track has a voice, but all that moves a note moves on. */
export async function playedBy(player: Player, listen: () => Promise<void>): Promise<Played> {
  const { core, transport, rate, passes } = player;
  const { outlet } = transport;
  core.solo([], []);
  outlet.all = true;
  const controllers = new Controllers(core, transport);
  const events: MidiOut[] = [];
  const unheard = new Float32Array(BLOCK);
  for (let block = 1; transport.playing; block++) {
    player.render(unheard, unheard, BLOCK);
    if (transport.playing) controllers.run(outlet.midi);
    else controllers.letGo(outlet.midi);
    for (const event of outlet.midi) if ('track' in event) events.push(event);
    outlet.midi = [];
    if (block % BREAK === 0) await listen();
  }
  return { rate, passes, events };
}
