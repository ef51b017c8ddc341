/** An engine that is busy answers nobody. While it owns the live project, its page tells the other tabs that it lives. */
import { FILE_LINE, type FileTalk } from '../../vocabulary/bridge';
import type { Port } from './bridge';

export function fileOrders(): Port {
  const line = new BroadcastChannel(FILE_LINE);
  let owner = 0;
  line.onmessage = ({ data: { word, name } }: MessageEvent<FileTalk>) => {
    if (!owner || word !== 'whose' || name === owner) return;
    line.postMessage({ word: 'mine', name: owner, starting: false } satisfies FileTalk);
  };
  return {
    /** 0 when the file is another tab's. */
    speakFor: (name: number) => {
      owner = name;
    },
  };
}
