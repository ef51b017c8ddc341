import { STRETCH } from './effect';

/**
 * The memory of a delay, as long as anybody asks for: a ring of pages for each side. It grows by slipping a fresh page in
 * before the oldest one would be written over. Nothing is ever moved, and a time of minutes takes memory only once it has
 * run for minutes.
 */
const PAGE = 16384;
/** What was heard before the oldest frame is lost, so a sound that comes back begins in its middle and has to fade in. */
const EDGE_SECONDS = 0.005;

export class LongLine {
  /** The pages being written, from `place` on. */
  left: Float32Array;
  right: Float32Array;
  place = 0;
  private readonly lefts: Float32Array[] = [];
  private readonly rights: Float32Array[] = [];
  private page = 0;
  /** Frames it has to reach back, and the most it has had to since it was emptied or last forgot. */
  private needed = 0;
  private farthest = 0;
  /** Frames of each side written since it was emptied, as far as they are kept: what lies further back is silence. */
  private readonly filled = new Float64Array(2);
  /** Whether old frames have been written over. */
  private worn = false;
  /** How far back each side begins to fade in, infinitely far where nothing does, and the frames that it takes. */
  private readonly rises = new Float64Array(2).fill(Number.POSITIVE_INFINITY);
  private readonly edges = new Float64Array(2);

  /** Pages for `seconds` are made at once, all others when their time comes. */
  constructor(
    private readonly rate: number,
    seconds: number,
  ) {
    while (this.lefts.length * PAGE < seconds * rate + PAGE) this.addPage(0);
    this.left = this.lefts[0];
    this.right = this.rights[0];
  }

  private addPage(at: number): void {
    this.lefts.splice(at, 0, new Float32Array(PAGE));
    this.rights.splice(at, 0, new Float32Array(PAGE));
  }

  /** From now on it is read so far back. What nobody could have read before has had its time, kept or not: it is silence. */
  reach(frames: number): void {
    this.needed = frames;
    if (this.filled[0] === 0) this.farthest = frames;
    if (frames <= this.farthest) return;
    this.forget(this.farthest, this.farthest);
    this.farthest = frames;
  }

  /** What lies further back on either side is silence from now on. */
  forget(left: number, right: number): void {
    this.farthest = Math.max(left, right);
    this.forgetSide(0, left);
    this.forgetSide(1, right);
  }

  private forgetSide(side: number, frames: number): void {
    // What is coming in there already goes on as it began.
    if (this.filled[side] <= frames || this.rises[side] - frames < this.edges[side]) return;
    this.filled[side] = frames;
    this.fadeIn(side, frames);
  }

  /** What a reader so far `back` has yet to come to begins up to `frames` back, and takes `edge` frames to come in. */
  bringIn(side: number, frames: number, edge: number, back: number): void {
    const filled = this.filled[side];
    // Closer than a stretch it hears the sound already.
    if (filled < back - STRETCH) this.fadeIn(side, Math.min(filled, frames), edge);
  }

  /** One side is silent up to so far back, and comes in over `edge` frames. */
  private fadeIn(side: number, frames: number, edge = Math.floor(EDGE_SECONDS * this.rate)): void {
    this.rises[side] = frames;
    this.edges[side] = edge;
  }

  /** Frames that may be written before `advance`. */
  get room(): number {
    return PAGE - this.place;
  }

  advance(frames: number): void {
    const { filled, rises } = this;
    const size = this.lefts.length * PAGE;
    for (let side = 0; side < 2; side++) {
      filled[side] = Math.min(size, filled[side] + frames);
      if (rises[side] < Number.POSITIVE_INFINITY) rises[side] = Math.min(size, rises[side] + frames);
    }
    this.place += frames;
    if (this.place < PAGE) return;
    this.place = 0;
    this.page++;
    // One page more than it takes: the reach may grow while the last one is being written over.
    if (size < this.needed + PAGE) {
      for (let side = 0; side < 2; side++) {
        if (this.worn && rises[side] === Number.POSITIVE_INFINITY) this.fadeIn(side, size);
      }
      this.worn = false;
      this.addPage(this.page);
    } else {
      for (let side = 0; side < 2; side++) {
        if (filled[side] < size) continue;
        this.worn = true;
        rises[side] = Number.POSITIVE_INFINITY;
      }
    }
    if (this.page === this.lefts.length) this.page = 0;
    this.left = this.lefts[this.page];
    this.right = this.rights[this.page];
  }

  /** Copies frames of one side, the first of them written `back` frames ago. None may be newer than the last one. */
  read(out: Float64Array, side: number, back: number, frames: number): void {
    const pages = side === 0 ? this.lefts : this.rights;
    let place = this.place - back;
    let page = this.page;
    while (place < 0) {
      place += PAGE;
      page = page === 0 ? pages.length - 1 : page - 1;
    }
    let line = pages[page];
    for (let i = 0; i < frames; i++) {
      out[i] = line[place];
      if (++place < PAGE) continue;
      place = 0;
      page = page + 1 === pages.length ? 0 : page + 1;
      line = pages[page];
    }
    const oldest = this.filled[side] - back;
    const rise = this.rises[side] - back;
    const edge = this.edges[side];
    for (let i = 0; i < frames && (oldest + i < 0 || rise + i < edge); i++) {
      out[i] = oldest + i < 0 ? 0 : (out[i] * Math.max(0, rise + i)) / edge;
    }
  }

  /** Empties it without touching the pages. */
  clear(): void {
    this.filled.fill(0);
    this.farthest = this.needed;
    this.worn = false;
    this.rises.fill(Number.POSITIVE_INFINITY);
  }
}
