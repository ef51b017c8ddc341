/**
 * A file that is heard before it is picked: outside the project, and nowhere kept. Whatever comes later, another start or
 * a Stop, takes the place of one that is still being read.
 */
import type { SamplePreviewState } from '../../../vocabulary';
import type { Bytes, SoundTrouble } from '../../sound/sound_file';
import type { Road } from '../../sound/transport/road';
import type { RenderLink } from '../render_link';

const IDLE: SamplePreviewState = { phase: 'idle', token: 0 };

export class FilePreview {
  state = IDLE;
  private last = 0;

  constructor(
    private readonly renders: Pick<RenderLink, 'ask'>,
    private readonly road: Road,
    private readonly tell: (state: SamplePreviewState) => void,
  ) {
    road.onFileEnd = (token) => {
      if (token === this.state.token) this.move(IDLE);
    };
  }

  /**
   * Answers the start's token, or what is wrong with the file; null when something else has come first. `cycle` is that
   * of the wavetable to hear it as, where the file states none, 0 for the file as it is.
   */
  async start(open: () => Promise<Bytes>, cycle: number): Promise<number | SoundTrouble | 'tooLong' | null> {
    const token = ++this.last;
    this.road.hush(true);
    this.move({ phase: 'loading', token });
    // A Stop right behind this start comes before a byte is read.
    await null;
    if (this.state.token !== token) return null;
    try {
      const file = await open();
      if (this.state.token !== token) return null;
      const heard = await this.renders.ask('hearFile', file, cycle);
      if (this.state.token !== token) return null;
      if (typeof heard === 'string') {
        this.move(IDLE);
        return heard;
      }
      this.move(this.road.playFile({ ...heard, token }) ? { phase: 'playing', token } : IDLE);
      return token;
    } catch (error) {
      if (this.state.token !== token) return null;
      this.move(IDLE);
      throw error;
    }
  }

  /** A new listener hears how things stand. */
  greet(): void {
    this.tell(this.state);
  }

  /** A new audio thread knows nothing of what sounded in the one before. */
  silenced(): void {
    if (this.state.phase === 'playing') this.move(IDLE);
  }

  stop(): void {
    this.road.hush(true);
    if (this.state.phase === 'loading') void this.renders.ask('endHearing');
    this.move(IDLE);
  }

  private move(state: SamplePreviewState): void {
    if (state.phase === this.state.phase && state.token === this.state.token) return;
    this.state = state;
    this.tell(state);
  }
}
