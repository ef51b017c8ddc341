/** Intent for the engine's transport, and what the view reads of it many times a second. */
import { asSent, intAnswer } from '../answers';
import { type Arg, args, bool, intArg, kit, pad, patternOrNone, rowOrNone, sample } from '../arguments';
import { type Actions, ask, askOrZero, fire, none } from '../call';

/** -1 stays on the deck that plays. */
const deck: Arg<number | undefined, number> = (action, v = -1) => intArg(action, 'deck', v);

export const transportActions = {
  transportPlay: fire(args(sample('atSample'), bool('song'))),
  transportStop: fire(none),
  transportStopToTop: fire(none),
  transportQueuePattern: fire(args(patternOrNone, deck)),
  transportSetSongPointer: fire(args(rowOrNone)),
  transportLeaveSongMode: fire(none),
  transportPlayhead: ask(asSent<readonly number[] | null>, none),
  transportFence: askOrZero(intAnswer, none),
  padPeak: ask(asSent<number>, args(pad)),
  masterPeak: ask(asSent<number>, none),
  handoverToKit: fire(args(kit)),
} satisfies Actions;
