/**
 * The second engine: it holds a copy of the project, is armed with a song, a pattern, a track or a stem, and renders that
 * into a file beside whatever plays.
 */
import { OFFLINE_STATUS, type OfflineStatus, type Project, type Stem } from '../../../vocabulary';
import type { SoundFormat } from '../../sound/pcm';
import { cutSamples, WAV_FORMATS, wavHead, wavSamples } from '../../sound/wav';
import { Fault } from '../fault';
import type { Writer } from '../files/descriptors';
import type { Scratch } from '../files/file_store';
import type { RenderLink } from '../render_link';
import type { Crew } from './crew';
import { midiScore } from './midi_score';
import { stemsOf } from './stems';
import { type Arming, begin, isSame, type Piece, type Samples, type Source, stretchesOf, Take } from './take';

const { ok, io, noEngine, cancelled } = OFFLINE_STATUS;

interface Engine {
  readonly rate: number;
  project: Project | null;
  arming: Arming | null;
  bypass: boolean;
  /** The frame at which the music has faded away, and for how long it does. */
  fade: readonly [end: number, frames: number];
  /** It has been listened to, and is used up. */
  heard: boolean;
  out: { readonly writer: Writer; readonly format: SoundFormat } | null;
}

const armingOf = ({ pad, lane }: Stem): Arming => ['armStem', pad ?? null, lane ?? -1];

export class Offline {
  /** Frames in the file so far. */
  written = 0;
  /** Samples of it that were too loud for its format. */
  clipped = 0;
  private engine: Engine | null = null;
  private stems: { readonly project: Project; readonly plan: readonly Stem[] } | null = null;
  private takes: Take[] = [];
  /** What has been listened to, until it is armed again to be written: the project may have changed meanwhile. */
  private heard: Project | null = null;
  private cancelled = false;

  constructor(
    private readonly renders: RenderLink,
    private readonly crew: Crew,
    private readonly room: (bytes: number) => Promise<Scratch | null>,
  ) {}

  init(rate: number): void {
    this.engine = { rate, project: null, arming: null, bypass: false, fade: [0, 0], heard: false, out: null };
    this.cancelled = false;
    this.written = 0;
    this.clipped = 0;
  }

  load(project: Project): void {
    if (this.engine) this.engine.project = this.heard ?? project;
  }

  arm(arming: Arming): void {
    if (!this.engine) return;
    this.engine.arming = arming;
    if (arming[0] === 'armStem') this.engine.project = this.stems?.project ?? null;
  }

  setBypass(on: boolean): void {
    if (this.engine) this.engine.bypass = on;
  }

  setFade(end: number, frames: number): void {
    if (this.engine) this.engine.fade = [end, frames];
  }

  private get piece(): Piece | null {
    const { rate, project, arming, bypass } = this.engine ?? {};
    return rate && project && arming ? { rate, project, arming, bypass: bypass === true } : null;
  }

  private takeOf(piece: Piece | null): Take | undefined {
    return this.takes.find((take) => piece && isSame(take.piece, piece));
  }

  async length(): Promise<number> {
    const { piece } = this;
    return piece ? begin(this.renders, piece) : 0;
  }

  // How long it rings

  async tail(most: number): Promise<number> {
    const { piece, engine } = this;
    if (!piece || !engine) return 0;
    engine.heard = true;
    let take = this.takeOf(piece);
    if (!take) {
      this.endTakes();
      take = this.take(piece, most, Promise.resolve(this.renders));
    }
    this.hearAhead(piece, most);
    const frames = await take.tail;
    this.heard = piece.project;
    return frames;
  }

  /** Frames of the armed music that have been heard. */
  get measured(): number {
    return this.takeOf(this.piece)?.frames ?? 0;
  }

  private take(piece: Piece, most: number, worker: Promise<RenderLink>): Take {
    const leave = (link: RenderLink) => {
      if (link !== this.renders) this.crew.leave(link);
    };
    const take = new Take(piece, most, worker, leave, this.room);
    this.takes.push(take);
    return take;
  }

  /** The stems that follow are heard at the same time, each by a worker of its own. */
  private hearAhead(piece: Piece, most: number): void {
    if (this.crew.size <= 0) return;
    const pieces = (this.stems?.plan ?? []).map((stem): Piece => ({ ...piece, arming: armingOf(stem) }));
    const place = pieces.findIndex((one) => isSame(one, piece));
    if (place < 0) return;
    for (const later of pieces.slice(place + 1)) {
      if (!this.takeOf(later)) this.take(later, most, this.crew.join());
    }
  }

  private endTakes(): void {
    for (const take of this.takes) take.end();
    this.takes = [];
  }

  // Into the file

  /** Closes a file that it cannot write to. */
  async open(writer: Writer, total: number, rate: number, bits: number): Promise<OfflineStatus> {
    const format = WAV_FORMATS.get(bits);
    const head = format && wavHead(total, rate, format);
    if (this.engine && head) {
      this.engine.out = { writer, format };
      return written(writer.write(head));
    }
    await written(writer.close());
    if (!format) throw new Fault(`There are no files of ${bits} bits`);
    return this.engine ? io : noEngine;
  }

  /** The notes of what is armed. */
  async writeMidi(writer: Writer): Promise<OfflineStatus> {
    const { piece } = this;
    let status: OfflineStatus = noEngine;
    try {
      if (piece) {
        await begin(this.renders, piece);
        status = await written(writer.write(midiScore(piece, await this.renders.ask('played'))));
      }
    } finally {
      const closed = await written(writer.close());
      if (status === ok) status = closed;
    }
    return status;
  }

  async render(frames: number): Promise<OfflineStatus> {
    const { piece, engine } = this;
    if (!piece || !engine?.out) return noEngine;
    const { writer, format } = engine.out;
    const next = await this.source(piece, frames);
    let writing: Promise<OfflineStatus> = Promise.resolve(ok);
    for (const count of stretchesOf(frames)) {
      // The next stretch is rendered while the last one is written.
      const samples = await next(count);
      const status = await writing;
      if (this.cancelled || status !== ok) return this.cancelled ? cancelled : status;
      fadeOut(samples, this.written, engine.fade);
      this.clipped += cutSamples(samples.left, samples.right, format);
      writing = written(writer.write(wavSamples(samples.left, samples.right, format)));
      this.written += count;
    }
    return writing;
  }

  private async source(piece: Piece, frames: number): Promise<Source> {
    const kept = this.takeOf(piece)?.replay(frames);
    if (kept) return kept;
    await begin(this.renders, piece);
    return (count) => this.renders.ask('render', count);
  }

  async close(): Promise<OfflineStatus> {
    const { engine } = this;
    const writer = engine?.out?.writer;
    if (!engine || !writer) return noEngine;
    engine.out = null;
    return written(writer.close());
  }

  /** Stops whatever renders, within the stretch at hand. */
  cancel(): void {
    if (!this.engine) return;
    this.cancelled = true;
    void this.renders.ask('cancel');
    for (const take of this.takes) take.cancel();
  }

  /** What was listened to will be armed again, to be written. */
  destroy(): void {
    const { engine } = this;
    if (!engine?.heard) this.heard = null;
    if (!engine) return;
    const take = this.takeOf(this.piece);
    if (take && (!engine.heard || this.cancelled)) {
      take.end();
      this.takes = this.takes.filter((one) => one !== take);
    }
    this.engine = null;
    void this.renders.ask('close');
  }

  // Stems

  /** Whatever is edited from now on, all stems are of this project. */
  planStems(project: Project, byPlace: boolean): readonly Stem[] {
    this.releaseStems();
    const plan = stemsOf(project, byPlace);
    this.stems = { project, plan };
    return plan;
  }

  releaseStems(): void {
    this.stems = null;
    this.endTakes();
    this.crew.dismiss();
  }
}

/** A storage that refuses is an answer. */
const written = (work: Promise<void>): Promise<OfflineStatus> =>
  work.then(
    () => ok,
    (error) => {
      console.warn('[export]', error);
      return io;
    },
  );

function fadeOut({ left, right }: Samples, from: number, [end, frames]: readonly [number, number]): void {
  if (frames === 0) return;
  for (let i = Math.max(0, end - frames - from); i < left.length; i++) {
    const way = Math.min(1, (from + i + 1 - (end - frames)) / frames);
    const gain = 1 - way * way * (3 - 2 * way);
    left[i] *= gain;
    right[i] *= gain;
  }
}
