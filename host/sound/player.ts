/**
 * The whole audio thread without its thread: transport, sequencer and sound core in one plain object. It renders live in
 * the worklet, offline in a worker, and under Node.
 */
import {
  idToWire,
  type KitBranch,
  type KitId,
  type PatternId,
  type Project,
  playheadTrail,
  type SongRow,
  type TrackId,
  type VoiceOverride,
} from '../../vocabulary/index';
import { Auditions } from './auditions';
import { Controllers } from './controllers';
import { SoundCore } from './core';
import { Cutter } from './cutter';
import { Hold } from './hold';
import { compileKit, stepKeys } from './program';
import { Ahead } from './transport/ahead';
import { changed } from './transport/changes';
import { apply, type Command } from './transport/commands';
import { type MidiOut, SILENCE } from './transport/notes';
import { playheadOf } from './transport/playhead';
import type { Order, Report } from './transport/road';
import { type Pass, Transport } from './transport/transport';
import { BLOCK } from './voice/buffers';

/** Renders always draw the same chances. */
export const RENDER_SEED = 0x5eed;
export const RENDER_QUALITY = 3;
/** Frames a second that go out while the music runs, and how long a meter stays armed after a question. */
const REPORTS = 60;
const METER_SECONDS = 0.5;

const NOTHING_LEAVES: MidiOut[] = [];

const otherLeft = new Float32Array(BLOCK);
const otherRight = new Float32Array(BLOCK);

interface Staged {
  readonly branch: KitBranch;
  readonly tuning: number;
  readonly samples: Project['samples'];
}

export class Player {
  readonly core: SoundCore;
  readonly transport: Transport;
  private readonly auditions: Auditions;
  private readonly hold: Hold;
  /** Of what is armed for a render. */
  passes: readonly Pass[] = [];
  private document: Project | null = null;
  private readonly cutter = new Cutter(() => this.renderBlock());
  /** Armed for a render that has not begun. */
  private ahead = false;
  /** What goes to outside instruments, while there may be any. */
  private outside: Ahead | null = null;
  private controllers: Controllers | null = null;
  private readonly staged = new Map<KitId, Staged>();
  /** Steps of the playing pattern with a sound of their own, made ready one in a block. */
  private readonly steps: [track: number, override: VoiceOverride][] = [];
  private moves = -1;
  /** Frame at which to look whether a kit has rung out. */
  private tidyAt = 0;
  private reportAt = 0;
  /** Whether the newest order, and the newest Play or Stop, are out. */
  private told = false;
  private toldPlaying = false;
  /** Armed meters, 0 for the output, and the frame at which each falls asleep. */
  private readonly meters = new Map<number, number>();
  /** Largest sample of the output since its meter was read. */
  private peak = 0;
  /** The stream sleeps: until its next block no frame comes due. */
  private asleep = false;

  constructor(
    readonly rate: number,
    seed: number,
    quality: number,
  ) {
    this.core = new SoundCore(rate, seed, quality);
    this.transport = new Transport(rate, this.core, seed);
    this.auditions = new Auditions(rate, this.core.sounds);
    this.hold = new Hold(rate);
  }

  /** Speaks to outside instruments from now on. */
  goOutside(): void {
    this.outside = new Ahead(this.transport, (...asked) => this.core.value(...asked));
    this.controllers = new Controllers(this.core, this.transport, this.outside);
  }

  // Staging

  /**
   * Takes the newest document. What is the same object as before is not looked at again. `whole` ends the previews of
   * knobs: after an undo, a paste or a load.
   */
  stage(project: Project, gen: number, replaced = false, whole = replaced): void {
    this.document = project;
    this.adopt(project, gen, replaced, whole);
  }

  private adopt(project: Project, gen: number, replaced: boolean, whole: boolean): void {
    this.transport.stage(project, gen, replaced);
    this.stageKits(whole);
    this.told = false;
  }

  /** Keeps every kit ready that plays, is on screen or comes next. */
  private stageKits(whole: boolean): void {
    const { project } = this.transport;
    if (!project) return;
    this.moves = this.transport.moves;
    const { baseTuning: tuning } = project.info;
    const { samples } = project;
    for (const kit of this.transport.kits()) {
      const branch = project.kits[kit];
      const before = this.staged.get(kit);
      if (!branch) continue;
      if (!whole && before?.branch === branch && before.tuning === tuning && before.samples === samples) continue;
      const program = compileKit(project, kit);
      if (program) this.core.stageKit(program, whole);
      this.staged.set(kit, { branch, tuning, samples });
    }
    this.steps.length = 0;
    for (const { track, score } of this.transport.sequencer.lines) {
      for (const { override } of score.hits) if (override) this.steps.push([track.number, override]);
    }
  }

  /** Lets go of kits that nobody needs and that have rung out. */
  private tidy(): void {
    this.tidyAt = this.transport.now + this.rate;
    const needed = this.transport.kits();
    if (this.staged.size <= needed.length) return;
    for (const kit of this.staged.keys()) {
      if (needed.includes(kit) || !this.core.isKitQuiet(idToWire(kit))) continue;
      this.core.dropKit(idToWire(kit));
      this.staged.delete(kit);
    }
  }

  command(number: number, command: Command): void {
    apply(this.transport, number, command);
    if (this.transport.moves !== this.moves) this.stageKits(false);
    this.told = false;
  }

  // Sound

  /** The next frames, any number. */
  render(left: Float32Array, right: Float32Array, frames: number): void {
    this.asleep = false;
    if (this.ahead) this.renderAhead();
    this.cutter.render(left, right, frames);
  }

  /** The first frame of a render is the first of the music, not the limiter's look at it. */
  private renderAhead(): void {
    this.ahead = false;
    const kit = this.transport.playingPattern?.kitId;
    if (kit) this.cutter.skip(this.core.latencyOf(idToWire(kit)));
  }

  private renderBlock(): void {
    const { transport, core } = this;
    const { left, right } = this.cutter;
    const at = transport.now;
    const step = this.steps[this.steps.length - 1];
    if (step && core.prepareStep(step[0], step[1])) this.steps.pop();
    (this.outside ?? transport).advance(BLOCK);
    core.render(left, right, BLOCK);
    if (this.outside) this.controllers?.run(this.outside.leaving);
    this.addOthers(at);
    if (this.meters.size > 0) this.watch();
    if (transport.moves !== this.moves) this.stageKits(false);
    if (transport.now >= this.tidyAt) this.tidy();
  }

  /** Clicks and auditions sound beside the kits, which may be as loud as they can be already. */
  private addOthers(at: number): void {
    const { auditions, hold, cutter } = this;
    const { metronome } = this.transport;
    if (auditions.silent && metronome.isSilent(at + BLOCK) && hold.open) return;
    hold.begin();
    hold.add(cutter.left, cutter.right);
    otherLeft.fill(0);
    otherRight.fill(0);
    metronome.render(otherLeft, otherRight, at, BLOCK);
    hold.add(otherLeft, otherRight);
    otherLeft.fill(0);
    otherRight.fill(0);
    auditions.render(otherLeft, otherRight, metronome.tuning);
    hold.add(otherLeft, otherRight);
    hold.end(cutter.left, cutter.right, true);
  }

  private watch(): void {
    const { left, right } = this.cutter;
    let { peak } = this;
    for (let n = 0; n < BLOCK; n++) peak = Math.max(peak, Math.abs(left[n]), Math.abs(right[n]));
    this.peak = peak;
  }

  // The road from and to the engine worker

  /** Works while no audio runs too: a suspended stream still hears its messages. */
  take(order: Order): void {
    switch (order.kind) {
      case 'stage': {
        const project = order.change ? changed(this.document, order.change) : this.document;
        if (project) this.stage(project as Project, order.gen, order.replaced, order.whole);
        return;
      }
      case 'command':
        // A key of another instrument wakes no stream: somebody may play for long before it runs.
        if (this.asleep && order.command[0] === 'outsideNoteOn') this.dropWaiting();
        this.command(order.number, order.command);
        if (this.asleep) this.core.catchUp();
        return;
      case 'resume':
        this.transport.resume(playheadTrail(order.frame));
        this.stageKits(false);
        this.told = false;
        return;
      case 'sound':
        this.core.sounds.drop(order.hash);
        if (order.sound) this.core.sounds.put(order.hash, order.sound);
        for (const { frame, table } of order.tables) this.core.sounds.putTable(order.hash, frame, table);
        this.core.resolveSounds();
        return;
      case 'playSample':
        this.auditions.playSample(order.sample);
        return;
      case 'playFile':
        this.auditions.playFile(order.file);
        return;
      case 'hush':
        this.auditions.stop(order.files);
        return;
      case 'quality':
        this.core.setQuality(order.quality);
        return;
      case 'sleep':
        this.asleep = true;
        return;
      case 'meter':
        this.arm(order.track);
    }
  }

  /** Keys that were pressed and let go while the stream slept: nobody expects them any more. */
  dropWaiting(): void {
    this.transport.sequencer.dropTaps(this.transport.now);
    this.core.dropTaps();
  }

  private arm(track: number): void {
    // What it has heard while nobody looked is no news.
    if (!this.meters.has(track)) this.takePeak(track);
    this.meters.set(track, this.transport.now + METER_SECONDS * this.rate);
  }

  private takePeak(track: number): number {
    if (track !== 0) return this.core.takeTrackPeak(track);
    const { peak } = this;
    this.peak = 0;
    return peak;
  }

  frame(): number[] {
    return playheadOf(this.transport);
  }

  /** What the engine worker has to hear now, or null. Ask after every order, and after every call of `render`. */
  report(): Report | null {
    const { transport } = this;
    const due = transport.now >= this.reportAt && (transport.playing || this.meters.size > 0);
    // A transport that has stopped by itself says so.
    if (transport.playing !== this.toldPlaying) this.told = false;
    const { placed } = transport.recorder;
    const midi = this.departures();
    const { ended } = this.auditions;
    if (this.told && !due && placed.length === 0 && midi.length === 0 && ended === 0) return null;
    this.told = true;
    this.toldPlaying = transport.playing;
    this.reportAt = transport.now + this.rate / REPORTS;
    transport.recorder.placed = [];
    this.auditions.ended = 0;
    const peaks: [number, number][] = [];
    for (const [track, until] of this.meters) {
      peaks.push([track, this.takePeak(track)]);
      if (transport.now > until) this.meters.delete(track);
    }
    return { frame: this.frame(), recorded: placed, midi, peaks, ended };
  }

  /**
   * On frames of the stream; what a hand has played goes at once, on none, and its end not before it is due, unless the
   * stream sleeps.
   */
  private departures(): MidiOut[] {
    const { outside } = this;
    const { outlet, origin } = this.transport;
    const now = this.asleep ? Number.POSITIVE_INFINITY : this.transport.now;
    if (!outside || outlet.atOnce.length + outside.leaving.length === 0) return NOTHING_LEAVES;
    const played = outlet.atOnce.filter(({ frame }) => frame <= now).map((event) => ({ ...event, frame: -1 }));
    const early = outside.leaving.map((event) => ({ ...event, frame: event.frame + origin }));
    outlet.atOnce = outlet.atOnce.filter(({ frame }) => frame > now);
    outside.leaving = [];
    return [...played, ...early];
  }

  // Renders

  // What is gone arms nothing, and lasts 0 frames.

  /** Arms the whole arrangement from its top and answers its length in frames. */
  armSong(): number {
    return this.arrange(this.document, null, null);
  }

  /**
   * The same with one stem to be heard: a track, or with null the tracks that stand at that place of their kits. All others
   * do to it what they do in the mix.
   */
  armStem(track: TrackId | null, lane: number): number {
    const kits = Object.values(this.document?.kits ?? {});
    const heard = track ? [track] : kits.flatMap(({ order }) => order.slice(lane, lane + 1));
    return this.arrange(this.document, null, heard);
  }

  /** Arms one pattern at its own tempo and length, or one track of it to be heard for that track's own beats. */
  armPattern(pattern: PatternId, track: TrackId | null): number {
    const project = this.document;
    const head = project?.patterns.find(({ id }) => id === pattern);
    if (!project || !head || (track && !head.tracks[track])) return this.arrange(null, null, null);
    const song: readonly SongRow[] = [
      { id: 'row1', pattern, repeats: 1, beats: track ? head.tracks[track].beats : null, bpm: null },
    ];
    return this.arrange({ ...project, song }, track, track && [track]);
  }

  /** `alone` sounds whatever its mute says, `heard` names the only tracks to be heard. */
  private arrange(project: Project | null, alone: TrackId | null, heard: readonly TrackId[] | null): number {
    this.transport.stop();
    this.core.solo(heard?.map(idToWire) ?? null, heard && project ? stepKeys(project) : []);
    this.passes = [];
    if (!project || project.song.length === 0) return 0;
    this.adopt(project, this.transport.gen, true, true);
    const ahead = new Transport(this.rate, SILENCE, 0);
    ahead.stage(project, 0);
    ahead.arm(alone !== null, alone);
    this.transport.arm(alone !== null, alone);
    this.ahead = true;
    this.stageKits(false);
    this.passes = ahead.passesLeft();
    return this.passes.at(-1)?.end ?? 0;
  }
}
