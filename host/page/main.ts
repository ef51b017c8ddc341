/** The host's page part. Loaded before every script of the view, which refuses to start without `pelmatraHost`. */
import engineUrl from '../engine/worker.ts?worker&url';
import { Bridge } from './bridge';
import { endWhenLeft, followBack, followPage, keepHolds, Start, takeOpenedFiles } from './life';
import { mediaOrders } from './media_port';
import { MidiPort } from './midi_port';
import { showOtherTab } from './other_tab';
import { Platform } from './platform';
import { reportOrders } from './report_port';
import { StreamPort } from './stream_port';

const engine = new Worker(engineUrl, { type: 'module', name: 'engine' });
endWhenLeft(engine);
const bridge = new Bridge(engine);
const start = new Start();
const stream = new StreamPort(bridge);
const midi = new MidiPort(bridge, stream);
const media = mediaOrders(bridge);
bridge.ports = {
  ...stream.orders,
  ...midi.orders,
  ...media,
  // Asked for a second time, a browser answers as before.
  keepStorage: () => navigator.storage?.persist?.(),
  ...reportOrders,
  passedOn: () => {
    engine.terminate();
    stream.orders.closeStream();
    midi.letGo();
    media.showMedia('', 'none', new Blob());
    start.passesOn();
    platform.fire('passedOn');
    showOtherTab();
  },
  ...start.orders,
};

const platform = new Platform(bridge);
Object.defineProperty(globalThis, 'pelmatraHost', { value: platform });
followPage(bridge, platform, start);
followBack(platform);
takeOpenedFiles(bridge, platform);
keepHolds();

// Ready comes in a task after the document has loaded: by then the view object stands, and every start is alike.
if (document.readyState === 'complete') setTimeout(() => platform.becomeReady());
else addEventListener('load', () => setTimeout(() => platform.becomeReady()));
