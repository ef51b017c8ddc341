/** Another machine that leads: its clock, its start and stop, and the patterns it picks. */
import { boundMidiDevice, type PatternId } from '../../../vocabulary';
import type { Road } from '../../sound/transport/road';
import { ClockIn } from './clock_in';
import type { Outcomes } from './outcomes';
import type { Desk } from './wiring';

interface Moment extends Desk {
  readonly playing: PatternId | null;
  /** The newest command that this knows of. */
  readonly fence: number;
  /** A song runs, which takes no cue. */
  readonly inSong: boolean;
}

const REPORT_EVERY = 1000;
/** What can be told only while a stream runs. */
const known = (heard: number | undefined): [] | [number] => (heard === undefined ? [] : [heard]);
const now = (): number => performance.timeOrigin + performance.now();

export class Master {
  private readonly clock = new ClockIn();
  /** What the next pulse sets going. */
  private waiting: 'masterStart' | 'masterContinue' | null = null;
  /** Number of the last start or stop, and what it leads to: others may follow before any frame tells. */
  private edge = 0;
  private willPlay = false;
  private watch: ReturnType<typeof setInterval> | undefined;
  private bank = [0, 0];

  constructor(
    private readonly road: Road,
    private readonly outcomes: Outcomes,
    private readonly moment: () => Moment,
  ) {}

  /** A message without a channel, from the device that leads. `heard`: the frame of our own music at that moment. */
  hear(status: number, first: number, second: number, at: number, heard?: number): void {
    const { midiReceiveClock, midiReceiveStartStop } = this.moment().rig;
    if (status === 0xf8 && midiReceiveClock) this.pulse(at, heard);
    if (!midiReceiveStartStop) return;
    if (status === 0xfa || status === 0xfb) this.start(status === 0xfa ? 'masterStart' : 'masterContinue', heard);
    else if (status === 0xfc) this.stop(heard);
    // Counted in sixteenths.
    else if (status === 0xf2) this.road.send('masterPosition', ((second << 7) | first) / 4, this.next, ...known(heard));
  }

  private get playing(): boolean {
    const { playing, fence } = this.moment();
    return fence < this.edge ? this.willPlay : playing !== null;
  }

  /** Where its next pulse will find it, in sixteenths since its start; null while its clock is not followed. */
  private get next(): number | null {
    return this.moment().rig.midiReceiveClock ? this.clock.next : null;
  }

  private lead(how: 'masterStart' | 'masterContinue' | 'masterStop', heard?: number): void {
    const { road } = this;
    this.willPlay = how !== 'masterStop';
    this.edge =
      how === 'masterStop'
        ? road.send(how, this.next, ...known(heard))
        : road.send(how, road.playedSong, ...known(heard));
    // The first pulse may have been long in coming: by then the view has given the start up.
    if (this.willPlay) this.outcomes.add('transportState', { playing: 1 });
  }

  private pulse(at: number, heard?: number): void {
    const { clock, road, outcomes, waiting } = this;
    const { locked } = clock;
    clock.pulse(at);
    this.waiting = null;
    if (waiting) {
      if (clock.bpm) road.send('masterClock', clock.bpm, 0, 0);
      this.lead(waiting, heard);
    } else if ((clock.onSixteenth || clock.turned) && clock.locked)
      road.send('masterClock', clock.bpm, now() - at, clock.sixteenths, ...known(heard));
    if (clock.onBeat) outcomes.add('extBeat', {});
    if (clock.locked !== locked) this.report();
    this.watch ??= setInterval(() => this.look(), REPORT_EVERY);
  }

  private look(): void {
    if (this.clock.expire(now())) {
      clearInterval(this.watch);
      this.watch = undefined;
    }
    this.report();
  }

  private report(): void {
    this.outcomes.add('extClock', { bpm: this.clock.bpm, locked: this.clock.locked ? 1 : 0 });
  }

  private start(how: 'masterStart' | 'masterContinue', heard?: number): void {
    const { road } = this;
    // Some instruments answer our own start with theirs.
    if (this.playing) return;
    this.clock.begin();
    this.outcomes.add('transportState', { playing: 1 });
    road.startPending = true;
    if (this.moment().rig.midiReceiveClock) this.waiting = how;
    else this.lead(how, heard);
  }

  private stop(heard?: number): void {
    const { playing, waiting, road } = this;
    this.waiting = null;
    if (playing) this.lead('masterStop', heard);
    // The view was told of a start that no pulse has followed.
    else if (!waiting) return;
    road.startPending = false;
    road.stopUnseen = true;
    this.outcomes.add('transportState', { playing: 0 });
  }

  /** The rig is another one: a clock that is followed no more lets the project's tempi return. */
  settle(): void {
    const { rig, devices } = this.moment();
    if (rig.midiClockInId && rig.midiReceiveClock) {
      if (!boundMidiDevice(devices, rig.midiClockInId, false)) this.clock.lose();
      return;
    }
    // Its first pulse will never be heard.
    this.waiting = null;
    if (this.clock.bpm === 0) return;
    this.clock.bpm = 0;
    this.road.send('masterClock', 0, 0, 0);
    this.report();
  }

  /** From the device that picks patterns, on whichever channel. Answers whether it is bank or program, and no track's. */
  pick(status: number, first: number, second: number): boolean {
    const kind = status & 0xf0;
    const isBank = kind === 0xb0 && (first === 0 || first === 32);
    if (isBank) this.bank[first === 0 ? 0 : 1] = second;
    if (kind === 0xc0) this.pickProgram(first);
    return isBank || kind === 0xc0;
  }

  private pickProgram(program: number): void {
    const { project, playing, inSong } = this.moment();
    const pattern = project.patterns[(this.bank[0] * 128 + this.bank[1]) * 128 + program]?.id;
    if (!pattern || inSong) return;
    if (playing) this.road.send('transportQueuePattern', pattern);
    else this.road.send('masterPattern', pattern);
    this.outcomes.add('patternSelect', { pattern, queued: playing ? 1 : 0 });
  }
}
