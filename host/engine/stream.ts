/**
 * The sound stream: its settings, its output and its health. The page holds the audio context; what it shall be is
 * decided here.
 */
import { type DeviceChangeEvent, type Output, STATS_FIELDS, type StatsFrame, type StreamFacts } from '../../vocabulary';
import type { FromAudio, Load } from '../sound/transport/health';
import type { Road } from '../sound/transport/road';
import { asJson, type Door } from './door';
import { numberOf } from './fault';

/** Frames the browser renders at a time. */
const BURST = 128;
/** `none`, `lowLatency`, `powerSaving`. */
const LATENCIES = ['balanced', 'interactive', 'playback'] as const;
/** A stream that breaks off three times within this many ms is unstable. */
const RESTLESS = 30_000;
const RETRY = 500;
/** How long a hidden page's last sounds may take to fade before the stream pauses, in ms. */
const FADE = 400;

const SILENT: Load = { percent: 0, worst: 0, breaks: 0 };
const CLOSED: StreamFacts = { state: 'closed', baseLatency: 0, outputLatency: 0, channels: 2 };

export class Stream {
  private mode = 1;
  private bursts = 0;
  private wishedRate = 0;
  /** The picked output, "" for the system's default. */
  private picked = '';
  private rate = 0;
  private outputs: readonly Output[] = [];
  /** Of all outputs seen so far: a picked one is called by its name also while it is away. */
  private readonly names = new Map<string, string>();
  private held = false;
  private facts = CLOSED;
  private load = SILENT;
  private worstEver = 0;
  /** Breaks of the streams before this one. */
  private earlierBreaks = 0;
  private opens = 0;
  /** When it has broken off lately. */
  private drops: readonly number[] = [];
  private restarts = 0;
  private outputLead = 0;
  private told: readonly number[] | null = null;
  private pausing = 0;
  private port: MessagePort | null = null;
  onFacts: () => void = () => {};

  constructor(
    private readonly door: Door,
    private readonly road: Road,
    /** What outside devices have sent. */
    private readonly received: { readonly last: number; readonly device: number; readonly count: number },
  ) {
    door.on('audioThread', (port) => this.connect(port));
    door.on('streamFacts', (facts) => this.learn(facts));
    door.on('streamFault', (fault) => {
      console.warn('[stream]', fault);
      void this.repair();
    });
    door.on('outputs', (outputs) => void this.outputsMoved(outputs));
    road.onEnd = (heard) => setTimeout(heard, this.outputLead);
  }

  get runs(): boolean {
    return this.facts.state === 'running';
  }

  configure(mode: number, sharing: number, bursts: number, rate: number): boolean {
    this.mode = numberOf(mode, 0, 2);
    numberOf(sharing, 0, 1);
    this.bursts = numberOf(bursts, 0, 64);
    this.wishedRate = numberOf(rate, 0);
    return true;
  }

  pick(output: string): void {
    this.picked = output;
  }

  /** Opens the stream with what is staged and answers its rate, 0 when there is none. */
  async open(): Promise<number> {
    this.opens++;
    const latency = this.bursts
      ? (this.bursts * BURST) / (this.wishedRate || this.rate || 48000)
      : LATENCIES[this.mode];
    const listed = this.door.ask('listOutputs');
    // Browsers can take seconds to name their outputs, and only a picked one has to be found first.
    if (this.picked) this.list(await listed);
    else void listed.then((outputs) => this.outputsMoved(outputs));
    this.held = this.isAbsent();
    const output = this.held ? '' : this.picked;
    this.road.part();
    this.rate = await this.door.ask('openStream', {
      latency,
      rate: this.wishedRate,
      output,
      silent: this.held,
    });
    if (!this.rate) this.road.close();
    return this.rate;
  }

  async restart(): Promise<number> {
    this.restarts++;
    return this.open();
  }

  close(): void {
    this.door.tell('closeStream');
    this.road.close();
  }

  /** Pauses once all that was said before has been applied and has faded. */
  async pauseWhenDrained(): Promise<void> {
    const turn = ++this.pausing;
    const fence = this.road.send('transportFence');
    const until = Date.now() + FADE;
    while (Date.now() < until && turn === this.pausing) {
      await new Promise((next) => setTimeout(next, 20));
      const frame = this.road.frame();
      if (frame[frame.length - 1] >= fence && this.road.takePeak(0) < 1e-4) break;
    }
    if (turn === this.pausing) this.door.tell('pauseStream');
  }

  setPaused(paused: boolean): void {
    this.pausing++;
    this.door.tell(paused ? 'pauseStream' : 'resumeStream');
  }

  outputsAnswer(): string {
    const devices = this.outputs.map(({ key, name }, at) => ({ key, id: at + 1, type: '', name, label: null }));
    const name = this.picked && (this.names.get(this.picked) ?? 'Unknown output');
    const selected = { key: this.picked, name, type: '', label: null, connected: !this.isAbsent() };
    return JSON.stringify({ devices, selected, held: this.held });
  }

  stats(): number[] {
    const rate = this.rate || 48000;
    const size = Math.max(BURST, Math.round(this.facts.baseLatency * rate));
    const fields: Partial<Record<keyof StatsFrame, number>> = {
      framesPerBurst: BURST,
      bufferSize: size,
      actualPerf: this.mode,
      actualSharing: 0,
      actualChannels: this.facts.channels,
      xrunCount: this.earlierBreaks + this.load.breaks,
      streamRestartCount: this.restarts,
      cpuPct: Math.round(this.load.percent),
      bufferCapacity: size,
      dacLeadMs: this.outputLead,
      streamUnstable: this.lateDrops().length >= 3 ? 1 : 0,
      worstBlockUs: this.load.worst * 1000,
      worstBlockEverUs: this.worstEver * 1000,
      outputHeld: this.held ? 1 : 0,
      midiInLast: this.received.last,
      midiInDevice: this.received.device,
      midiInCount: this.received.count,
    };
    return STATS_FIELDS.map((field) => fields[field] ?? 0);
  }

  /** A new listener hears how things stand. */
  greet(): void {
    this.told = null;
    this.tellStats();
  }

  private connect(port: MessagePort): void {
    this.earlierBreaks += this.load.breaks;
    this.load = SILENT;
    if (this.port) this.port.onmessage = null;
    this.port = port;
    port.onmessage = ({ data: { report, load } }: MessageEvent<FromAudio>) => {
      if (report) this.road.hear(report);
      if (!load) return;
      this.load = load;
      this.worstEver = Math.max(this.worstEver, load.worst);
      this.tellStats();
    };
    this.road.open(port);
  }

  private learn(facts: StreamFacts): void {
    this.facts = facts;
    this.onFacts();
    // What the engine closes itself the page does not report.
    if (facts.state === 'closed' && this.rate) return void this.repair();
    if (facts.state !== 'running') this.road.sleep();
    const lead = Math.round((facts.baseLatency + facts.outputLatency) * 1000);
    // Measured once, it is never unknown again.
    if (lead) this.outputLead = lead;
    this.road.send('setOutputLatency', Math.round((facts.baseLatency + facts.outputLatency) * this.rate));
    this.tellStats();
  }

  private tellStats(): void {
    const frame = this.stats();
    const loose = new Set<keyof StatsFrame>(['cpuPct', 'dacLeadMs']);
    const moved = frame.some((value, at) => {
      const before = this.told?.[at] ?? Number.NaN;
      return !(Math.abs(value - before) <= (loose.has(STATS_FIELDS[at]) ? 2 : 0));
    });
    if (!moved) return;
    this.told = frame;
    this.door.push('setStatsListener', frame);
  }

  private lateDrops(): readonly number[] {
    return this.drops.filter((at) => Date.now() - at < RESTLESS);
  }

  /** An audio thread that broke off is rebuilt, not at once for ever. */
  private async repair(): Promise<void> {
    const { opens } = this;
    this.restarts++;
    this.drops = [...this.lateDrops(), Date.now()];
    await new Promise((next) => setTimeout(next, RETRY * this.drops.length));
    // The user, or another fault of the same stream, was quicker.
    if (opens !== this.opens) return;
    const rate = await this.open();
    this.event('restart', rate);
  }

  private list(outputs: readonly Output[]): void {
    this.outputs = outputs;
    for (const { key, name } of outputs) this.names.set(key, name);
  }

  private isAbsent(): boolean {
    return this.picked !== '' && !this.outputs.some(({ key }) => key === this.picked);
  }

  /** A picked output that leaves means silence, never another output. */
  private async outputsMoved(outputs: readonly Output[]): Promise<void> {
    const before = this.outputs;
    this.list(outputs);
    for (const { key, name } of outputs) if (!before.some((old) => old.key === key)) this.event('added', 0, name);
    for (const { key, name } of before) if (!outputs.some((now) => now.key === key)) this.event('removed', 0, name);
    const absent = this.isAbsent();
    if (!this.rate) return;
    // Picked just now, or away for a moment that no list has shown: the browser may have the stream elsewhere.
    if (!absent) {
      const routed = this.door.ask('routeStream', this.picked);
      const fits = await routed.then(
        () => true,
        () => false,
      );
      // It may have left again meanwhile.
      if (!fits || this.isAbsent()) return;
    }
    if (absent === this.held) return;
    this.held = absent;
    this.door.tell('muteStream', absent);
    this.event(absent ? 'held' : 'reacquired', 0);
    this.tellStats();
  }

  private event(type: DeviceChangeEvent['type'], sampleRate: number, name = ''): void {
    this.door.push('setDeviceChangeListener', asJson([{ type, deviceId: 0, name, sampleRate }]));
  }
}
