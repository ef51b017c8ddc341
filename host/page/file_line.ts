/**
 * The page's part in who keeps the live project. An engine that is busy answers nobody: while it owns the file, its page
 * tells the other tabs that it lives. And a page that is left says so, for it may sleep with the file in its hands.
 */
import { attempt } from '../../vocabulary/attempt';
import { FILE_LINE, type FileTalk } from '../../vocabulary/bridge';

const LEFT = 'pelmatra.ownerLeft';

/** Where storage is refused nobody has left, and whoever wants the file has to ask for longer. */
export const ownerLeft = (): boolean => attempt(() => localStorage.getItem(LEFT)) !== null;

export function fileOrders() {
  // Refused where all cookies are blocked: then there is no file to speak for.
  const line = attempt(() => new BroadcastChannel(FILE_LINE));
  let owner = 0;
  const hear = ({ data: { word, name } }: MessageEvent<FileTalk>) => {
    if (!owner || word !== 'whose' || name === owner) return;
    line?.postMessage({ word: 'mine', name: owner, starting: false } satisfies FileTalk);
  };
  if (line) line.onmessage = hear;
  addEventListener('pagehide', () => {
    if (owner) attempt(() => localStorage.setItem(LEFT, '1'));
    // Its engine ends with it, also where the page is shown again.
    owner = 0;
  });
  return {
    speakFor: (name: number) => {
      owner = name;
      if (owner) attempt(() => localStorage.removeItem(LEFT));
    },
  };
}
