/**
 * The audio context, which only a page may hold. The engine orders a stream, hears of it what a browser tells, and
 * talks to the audio thread over a message port of their own; no sound command passes through here.
 */
import { type Output, type StreamFacts, type StreamWish, UNFETCHED } from '../../vocabulary/bridge';
import workletUrl from '../worklet/worklet.ts?worker&url';
import type { Bridge } from './bridge';
import { FrameClock } from './frame_clock';

type SinkContext = AudioContext & { setSinkId?(id: string): Promise<void> };

/** What wakes a context: browsers only let it run from inside a gesture. */
const GESTURES = ['pointerdown', 'pointerup', 'touchend', 'click', 'keydown'] as const;

/**
 * Asked how late its sound is heard, Firefox on Linux may wait for its own audio thread for ever, and the page with it.
 * There the latency counts as 0; `getOutputTimestamp` asks the same.
 */
const tellsLatency = !/Linux.*Firefox/.test(navigator.userAgent);
/** No browser says that its sound is heard later now, like through headphones without a wire. So it is asked, in ms. */
const LATENCY_EVERY = 1000;

let worklet: Promise<string> | null = null;

/** The audio thread's script, fetched once: a stream is opened anew also when the network has gone. */
function workletScript(): Promise<string> {
  const fetched = async () => {
    const answer = await fetch(workletUrl);
    if (!answer.ok) throw new Error(UNFETCHED);
    return URL.createObjectURL(await answer.blob());
  };
  worklet ??= fetched().catch((error) => {
    worklet = null;
    throw error;
  });
  return worklet;
}

export class StreamPort {
  private context: SinkContext | null = null;
  private node: AudioWorkletNode | null = null;
  /** Whether sound should run: not while a hidden page has paused it. */
  private wanted = true;
  private clock = new FrameClock();
  private toldLatency = 0;

  constructor(private readonly bridge: Bridge) {
    for (const gesture of GESTURES) {
      addEventListener(gesture, () => this.wake(), { capture: true, passive: true });
    }
    navigator.mediaDevices?.addEventListener?.('devicechange', () => void this.reportOutputs());
    setInterval(() => {
      const { context } = this;
      if (context?.state === 'running' && latencyOf(context) !== this.toldLatency) this.reportFacts();
    }, LATENCY_EVERY);
  }

  readonly orders = {
    /** Opens a stream in place of the one there is. Answers its rate at once, 0 when no context can be made. */
    openStream: (wish: StreamWish): number => {
      this.close();
      if (!isSecureContext) return 0;
      const context = createContext(wish);
      if (!context) return 0;
      this.context = context;
      this.clock = new FrameClock();
      this.wanted = true;
      context.onstatechange = () => this.reportFacts();
      void this.connect(context, wish);
      return context.sampleRate;
    },
    closeStream: () => this.close(),
    pauseStream: () => {
      this.wanted = false;
      return this.context?.suspend();
    },
    resumeStream: () => {
      this.wanted = true;
      this.wake();
    },
    listOutputs: () => listOutputs(),
    routeStream: (output: string) => this.context?.setSinkId?.(output),
    muteStream: (silent: boolean) => this.mute(silent),
  };

  /** When each frame of the stream is heard, by the page's clock; null while none runs. */
  readClock(): ((frame: number) => number) | null {
    const { context, clock } = this;
    if (context?.state !== 'running') return null;
    const { contextTime, performanceTime } = tellsLatency ? context.getOutputTimestamp() : {};
    if (performanceTime && contextTime) clock.read(contextTime, performanceTime);
    else clock.read(context.currentTime - latencyOf(context), performance.now());
    return (frame) => clock.at(frame / context.sampleRate);
  }

  /** The frame that is heard at a moment of the page's clock; nothing while no stream runs. */
  frameAt(moment: number): number | undefined {
    const { context, clock } = this;
    return this.readClock() ? Math.round(clock.secondsAt(moment) * (context?.sampleRate ?? 0)) : undefined;
  }

  private async connect(context: SinkContext, { output, silent }: StreamWish): Promise<void> {
    // Both ends exist before the audio thread does: what is said meanwhile waits in the channel, in order.
    const channel = new MessageChannel();
    this.bridge.notice('audioThread', channel.port1, [channel.port1]);
    try {
      if (output) await context.setSinkId?.(output);
      await context.audioWorklet.addModule(await workletScript());
      if (context !== this.context) return;
      const node = new AudioWorkletNode(context, 'pelmatra', { numberOfInputs: 0, outputChannelCount: [2] });
      node.onprocessorerror = () => this.bridge.notice('streamFault', 'The audio thread stopped.');
      // An audio thread can make no channel of its own, and needs one to send word to itself.
      const { port1, port2 } = new MessageChannel();
      const ports = [channel.port2, port1, port2];
      node.port.postMessage(ports, ports);
      this.node = node;
      this.mute(silent);
      this.wake();
      this.reportFacts();
    } catch (error) {
      if (context === this.context) this.bridge.notice('streamFault', String(error));
    }
  }

  private wake(): void {
    const context = this.context;
    // Before the first gesture a browser only writes a warning.
    if (navigator.userActivation && !navigator.userActivation.hasBeenActive) return;
    if (context && this.wanted && context.state !== 'running' && context.state !== 'closed') {
      // Refused outside a gesture; the next one tries again.
      context.resume().catch(() => {});
    }
  }

  /** A suspended graph would stop the clock; one that leads nowhere goes on silently. */
  private mute(silent: boolean): void {
    const { node, context } = this;
    if (!node || !context) return;
    node.disconnect();
    if (!silent) return void node.connect(context.destination);
    const mute = new GainNode(context, { gain: 0 });
    node.connect(mute).connect(context.destination);
  }

  private close(): void {
    this.node?.disconnect();
    this.node = null;
    const context = this.context;
    this.context = null;
    if (!context) return;
    context.onstatechange = null;
    context.close().catch(() => {});
  }

  private facts(): StreamFacts {
    const context = this.context;
    return {
      state: context?.state ?? 'closed',
      baseLatency: context?.baseLatency || 0,
      outputLatency: context ? latencyOf(context) : 0,
      channels: context?.destination.channelCount ?? 2,
    };
  }

  private reportFacts(): void {
    const facts = this.facts();
    this.toldLatency = facts.outputLatency;
    this.bridge.notice('streamFacts', facts);
  }

  private async reportOutputs(): Promise<void> {
    this.bridge.notice('outputs', await listOutputs());
  }
}

const latencyOf = (context: AudioContext): number => (tellsLatency && context.outputLatency) || 0;

function createContext({ latency, rate }: StreamWish): SinkContext | null {
  const wishes: AudioContextOptions[] = [{ latencyHint: latency }];
  if (rate > 0) wishes.unshift({ latencyHint: latency, sampleRate: rate });
  // The silent switch of an iPad mutes a page that plays no more than sounds of its own.
  const { audioSession } = navigator as { audioSession?: { type: string } };
  if (audioSession) audioSession.type = 'playback';
  for (const wish of wishes) {
    try {
      return new AudioContext(wish);
    } catch {
      // A rate the browser refuses is dropped.
    }
  }
  return null;
}

/** The outputs a browser names without being asked for the microphone. */
async function listOutputs(): Promise<Output[]> {
  if (!('setSinkId' in AudioContext.prototype)) return [];
  try {
    const devices = await navigator.mediaDevices.enumerateDevices();
    return devices
      .filter((device) => device.kind === 'audiooutput' && device.label && device.deviceId !== 'default')
      .map((device) => ({ key: device.deviceId, name: device.label }));
  } catch {
    return [];
  }
}
