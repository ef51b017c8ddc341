/**
 * Media keys, and the card that a system shows of what plays, as on a locked screen: the browser's media session. Where
 * there is none, nothing else is missing.
 */
import type { MediaKey } from '../../vocabulary/bridge';
import type { Bridge } from './bridge';

const KEYS: readonly MediaKey[] = ['play', 'pause', 'stop'];

export function mediaOrders(bridge: Bridge) {
  const session: MediaSession | undefined = navigator.mediaSession;
  for (const key of KEYS) {
    try {
      session?.setActionHandler(key, () => bridge.notice('mediaKey', key));
    } catch {
      // One that this browser does not know.
    }
  }
  const audio = new Audio();
  audio.loop = true;
  return {
    /**
     * Once an audio context has been silent for some seconds, a browser ends the session, and with it the key that would
     * start the music again. A recording keeps it while it rests, so one of `silence` plays and rests along.
     */
    showMedia: (title: string, state: MediaSessionPlaybackState, silence: Blob) => {
      if (!session) return;
      session.metadata = new MediaMetadata({ title });
      session.playbackState = state;
      if (state === 'playing') {
        audio.src ||= URL.createObjectURL(silence);
        // Refused outside a gesture, or overtaken by a pause.
        audio.play().catch(() => {});
        return;
      }
      audio.pause();
      if (state === 'paused' || !audio.src) return;
      URL.revokeObjectURL(audio.src);
      audio.removeAttribute('src');
      audio.load();
    },
  };
}
