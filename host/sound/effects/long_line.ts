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
  /** Frames it has to reach back, and the most it has had to since it was emptied. */
  private needed = 0;
  private farthest = 0;
  /** Frames written since it was emptied, as far as they are kept: what lies further back is silence. */
  private filled = 0;
  /** Whether the oldest of them lies in the middle of a sound, which fades in over `edge` frames. */
  private torn = false;
  private readonly edge: number;

  /** Pages for `seconds` are made at once, all others when their time comes. */
  constructor(rate: number, seconds: number) {
    this.edge = Math.floor(EDGE_SECONDS * rate);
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
    if (this.filled === 0) this.farthest = frames;
    if (frames <= this.farthest) return;
    // What is coming in there already goes on as it began.
    if (this.filled > this.farthest + this.edge) {
      this.filled = this.farthest;
      this.torn = true;
    }
    this.farthest = frames;
  }

  /** Frames that may be written before `advance`. */
  get room(): number {
    return PAGE - this.place;
  }

  advance(frames: number): void {
    const size = this.lefts.length * PAGE;
    this.filled = Math.min(size, this.filled + frames);
    this.place += frames;
    if (this.place < PAGE) return;
    this.place = 0;
    this.page++;
    // One page more than it takes: the reach may grow while the last one is being written over.
    if (size < this.needed + PAGE) this.addPage(this.page);
    else if (this.filled === size) this.torn = true;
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
    const heard = this.filled - back + 1;
    const edge = this.torn ? this.edge : 1;
    for (let i = 0; i < frames && heard + i < edge; i++) out[i] *= Math.max(0, heard + i) / edge;
  }

  /** Empties it without touching the pages. */
  clear(): void {
    this.filled = 0;
    this.farthest = this.needed;
    this.torn = false;
  }
}
