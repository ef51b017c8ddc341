/**
 * Media keys, and the card that the system shows of what plays. What a key asks for is done first, and then told to the
 * view.
 */
import type { MediaKey } from '../../vocabulary';
import type { Road } from '../sound/transport/road';
import { wavHead } from '../sound/wav';
import { asJson, type Door } from './door';
import type { ProjectStore } from './store/store';
import type { Stream } from './stream';

/** Browsers take what is shorter than some seconds for a signal, which has no card. */
const SECONDS = 6;
const RATE = 8000;
const FRAME_BYTES = 4;

export class Media {
  private shown = '';
  private playing = false;
  private readonly silence = new Blob([
    wavHead(SECONDS * RATE, RATE, 'int16') as Uint8Array<ArrayBuffer>,
    new Uint8Array(SECONDS * RATE * FRAME_BYTES),
  ]);

  constructor(
    private readonly door: Door,
    private readonly store: ProjectStore,
    private readonly road: Road,
    private readonly stream: Stream,
  ) {
    door.on('mediaKey', (key) => this.press(key));
    store.onChange(() => this.show());
    stream.onFacts = () => this.show();
    road.onPlaying = (playing) => {
      this.playing = playing;
      this.show();
    };
  }

  /** While the stream of a hidden page sleeps, the keys do nothing. */
  private press(key: MediaKey): void {
    const { road, stream } = this;
    if (!stream.runs) return;
    if (key === 'play') road.send('transportPlay', 0, road.playedSong);
    else road.send(key === 'pause' ? 'transportStop' : 'transportStopToTop');
    this.door.push('setRemoteTransportListener', asJson({ play: key === 'play', top: key === 'stop' }));
  }

  private show(): void {
    const title = this.store.project.info.name || 'Pelmatra';
    const state = !this.stream.runs ? 'none' : this.playing ? 'playing' : 'paused';
    const shown = `${state} ${title}`;
    if (shown === this.shown) return;
    this.shown = shown;
    this.door.tell('showMedia', title, state, this.silence);
  }
}
