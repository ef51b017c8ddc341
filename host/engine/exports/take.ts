/**
 * A piece of music rendered once to hear how long it rings. What was heard is put aside as far as there is room, so that
 * the file is written from it instead of being rendered anew.
 */
import type { PatternId, Project, TrackId } from '../../../vocabulary';
import type { Stretch } from '../../sound/studio';
import type { Reader } from '../files/descriptors';
import type { Scratch } from '../files/file_store';
import type { RenderLink } from '../render_link';

/** Frames asked of a render worker at a time: little enough to stand in memory, and for a readout that moves. */
const STRETCH = 2 ** 15;
const FRAME_BYTES = 8;

export type Arming =
  | readonly ['armSong']
  | readonly ['armStem', track: TrackId | null, lane: number]
  | readonly ['armPattern', pattern: PatternId, track: TrackId | null];

/** All that decides how it sounds: two renders of one piece are the same to the bit. */
export interface Piece {
  readonly rate: number;
  readonly project: Project;
  readonly arming: Arming;
  /** Without the mastering stages. */
  readonly bypass: boolean;
}

export function isSame(a: Piece, b: Piece): boolean {
  return a.rate === b.rate && a.project === b.project && a.bypass === b.bypass && `${a.arming}` === `${b.arming}`;
}

/** Arms a render worker with it, and answers its length without what rings on. */
export async function begin(link: RenderLink, { rate, project, arming, bypass }: Piece): Promise<number> {
  await link.ask('open', rate, project);
  const [job, ...args] = arming;
  const frames = await link.ask(job, ...(args as []));
  await link.ask('setBypass', bypass);
  return frames;
}

/** The lengths in which so many frames are fetched. */
export function* stretchesOf(frames: number): Generator<number> {
  for (let at = 0; at < frames; at += STRETCH) yield Math.min(STRETCH, frames - at);
}

export type Samples = Pick<Stretch, 'left' | 'right'>;
/** Hands out the next frames; fewer than asked when the music was cut off. */
export type Source = (frames: number) => Promise<Samples>;

export class Take {
  /** Frames rendered so far. */
  frames = 0;
  /** Frames from the last beat to the last sound: the most that was asked for when it had not died out by then. */
  readonly tail: Promise<number>;
  private link: RenderLink | null = null;
  private aside: Scratch | null = null;
  private reader: Reader | null = null;
  private over = false;

  constructor(
    readonly piece: Piece,
    most: number,
    worker: Promise<RenderLink>,
    private readonly leave: (link: RenderLink) => void,
    private readonly room: (bytes: number) => Promise<Scratch | null>,
  ) {
    this.tail = worker.then((link) => {
      this.link = link;
      if (!this.over) return this.render(link, most);
      this.free();
      return 0;
    });
    // One that was made ahead may never be asked for.
    this.tail.catch(() => {});
  }

  private async render(link: RenderLink, most: number): Promise<number> {
    const body = await begin(link, this.piece);
    this.aside = await this.room(body * FRAME_BYTES);
    let end = 0;
    let quiet = false;
    let kept = Promise.resolve();
    for (const frames of stretchesOf(body + most)) {
      if (this.over || (quiet && this.frames >= body)) break;
      const stretch = await link.ask('render', frames);
      if (stretch.heard > 0) end = this.frames + stretch.heard;
      this.frames += stretch.left.length;
      quiet = stretch.quiet;
      // The next stretch is rendered meanwhile.
      await kept;
      kept = this.putAside(stretch);
    }
    await kept;
    void link.ask('close');
    await this.aside?.writer.close().catch(() => this.forget());
    // Who has put nothing aside has nothing to wait for.
    if (!this.aside) this.free();
    if (this.over) return Math.max(0, this.frames - body);
    return quiet ? Math.max(0, end - body) : most;
  }

  /** Without room it is rendered again when its turn comes. */
  private async putAside({ left, right }: Stretch): Promise<void> {
    try {
      await this.aside?.writer.write(new Uint8Array(left.buffer));
      await this.aside?.writer.write(new Uint8Array(right.buffer));
    } catch {
      this.forget();
    }
  }

  /** What was put aside, from its top; null when that is not the whole of it. */
  replay(frames: number): Source | null {
    if (!this.aside || this.over || frames > this.frames) return null;
    const reader = this.aside.reader();
    this.reader = reader;
    let at = 0;
    return async (count) => {
      const length = Math.min(STRETCH, this.frames - at);
      const { buffer } = await reader.read(at * FRAME_BYTES, length * FRAME_BYTES);
      at += length;
      return { left: new Float32Array(buffer, 0, count), right: new Float32Array(buffer, 4 * length, count) };
    };
  }

  cancel(): void {
    this.over = true;
    void this.link?.ask('cancel');
  }

  end(): void {
    this.cancel();
    this.forget();
    this.free();
  }

  /** The room is free only once nobody reads there. */
  private forget(): void {
    this.reader?.close();
    this.reader = null;
    this.aside?.drop();
    this.aside = null;
  }

  private free(): void {
    if (this.link) this.leave(this.link);
    this.link = null;
  }
}
