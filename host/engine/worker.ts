/** The engine worker's entry: joins the store, the road to the audio thread and the stream, and opens the door. */

import type { CallName, EventName } from '../../vocabulary';
import { Road } from '../sound/transport/road';
import { Takes } from '../sound/transport/take';
import { absentActions } from './calls/absent';
import { documentActions } from './calls/documents';
import { exportActions } from './calls/exports';
import { fileStoreActions, type Surroundings } from './calls/files';
import { liveActions } from './calls/live';
import { midiActions } from './calls/midi';
import { pictureActions } from './calls/pictures';
import { playActions } from './calls/play';
import { previewActions } from './calls/previews';
import { randomizeActions } from './calls/randomize';
import { reportActions } from './calls/reports';
import { sampleActions } from './calls/samples';
import { Sources } from './calls/sources';
import { storeActions } from './calls/store';
import { streamActions } from './calls/stream';
import { type Answering, asJson, Door } from './door';
import { Crew } from './exports/crew';
import { Offline } from './exports/offline';
import { Descriptors } from './files/descriptors';
import { Documents } from './files/documents';
import { FileStore } from './files/file_store';
import { tidy } from './live/housekeeping';
import { LiveFile } from './live/live_file';
import { Media } from './media';
import { Midi } from './midi/midi';
import { MidiRig } from './midi_rig';
import { fetchAhead, RenderLink } from './render_link';
import { FilePreview } from './sounds/file_preview';
import { Residency } from './sounds/residency';
import { SoundStore } from './sounds/sound_store';
import { ProjectStore } from './store/store';
import { Stream } from './stream';

/** In ms: nobody waits for these, and a start has enough to do. */
const FETCH_AFTER = 2000;
const TIDY_AFTER = 30_000;

const store = new ProjectStore();
const door = new Door(
  (message) => postMessage(message),
  () => store.note(),
);
const road = new Road();
const takes = new Takes();
const midi = new Midi(door, store, road, new MidiRig(store, door));
/**
 * Passed as an object, not as numbers, because the stream reads it anew for every stats frame.
 */
const stream = new Stream(door, road, midi.received);
new Media(door, store, road, stream);
let begin = () => {};
/**
 * The promise hands out its resolver at once, so from here on `begin` is the real one; the `start`
 * notice calls it.
 */
const live = new LiveFile(store, new Promise((begun) => (begin = begun)));
live.onStarts = (broken) => door.tell('countStarts', broken);
live.onLost = () => door.tell('passedOn');
const descriptors = new Descriptors();
const sources = new Sources(descriptors);
const sounds = new SoundStore(live.opened);
const documents = new Documents(store, sounds);
/**
 * Without a database this resolves to that empty value, not to a store, so whoever awaits it has
 * to check.
 */
const files = live.opened.then((database) => database && new FileStore(database, descriptors));
/**
 * Shared by residency, previews, pictures, samples and exports; the crew makes further links of
 * its own.
 */
const renders = new RenderLink();
const residency = new Residency(sounds, renders, road);
const preview = new FilePreview(renders, road, (state) => door.push('setSamplePreviewListener', asJson(state)));
road.onOpen = () => {
  residency.resend();
  preview.silenced();
};
/**
 * One object for the file calls and for the notices below, which fill it in later: change it in
 * place, for a new one would not reach the calls.
 */
const surroundings: Surroundings = { base: '', opened: [] };

/**
 * Moves what the road has recorded into the store. The list is swapped for an empty one before it
 * is drained, so no note is taken twice. False when there was nothing to take, otherwise what
 * `drain` answers.
 */
function takeIn(): boolean {
  if (!road.recorded.length) return false;
  const { recorded } = road;
  road.recorded = [];
  return takes.drain(recorded, store);
}

// The store, the play calls and a hidden page share this one function: whoever comes first empties
// the list, and the next finds nothing.
store.takeIn = takeIn;

/** One core is left to what plays, and one to the page. */
const crew = new Crew(() => {
  // Each link is supplied by residency before the crew gets it. With 16 cores the crew is given 8
  // - 2 = 6, with 4 it is given 2.
  const link = new RenderLink();
  residency.supply(link);
  return link;
}, Math.min(8, navigator.hardwareConcurrency) - 2);
const offline = new Offline(renders, crew, async (bytes) => (await files)?.scratch(bytes) ?? null);

// Every change goes to the road first, then to residency, and last to the page, which is told only
// the generation. A `load` sets both flags of `stage`, an `edit` neither.
store.onChange(({ gen, after, origin }) => {
  const replaced = origin.kind === 'load';
  // An edit moves what it names; everything else may have moved under any knob.
  road.stage(after, gen, replaced, origin.kind !== 'edit' && origin.kind !== 'reflect' && origin.kind !== 'record');
  residency.follow(after);
  door.push('setStoreChangeListener', gen);
});

/**
 * Later groups win over earlier ones. `absentActions` comes last, so a call that gets a working
 * answer must leave that group, or the absent one hides it.
 */
const calls: Answering<Exclude<CallName, EventName>> = {
  ...storeActions(store),
  ...liveActions(live, store, road),
  ...playActions(road, takeIn),
  ...midiActions(midi),
  ...streamActions(stream),
  ...pictureActions(store, renders),
  ...sampleActions({ store, sounds, residency, renders, sources, preview, road }),
  ...documentActions(documents, store, descriptors, sources, () => door.tell('keepStorage')),
  ...exportActions(offline, store, descriptors),
  ...previewActions(store, documents, sources),
  ...randomizeActions(store),
  ...reportActions(store, documents, door),
  ...absentActions,
};
const fileCalls = fileStoreActions(files, descriptors, surroundings);
// The outer keys are the service names that the page's `exec` sends along with the action.
door.services = {
  AudioEnginePlugin: new Map(Object.entries(calls)),
  FileStorePlugin: new Map(Object.entries(fileCalls)),
};
// Whatever waits for `begin` goes on only after this handler has returned, so it finds all three
// values set.
door.on('start', ({ cleanEnd, brokenStarts, base }) => {
  live.cleanEnd = cleanEnd;
  live.brokenStarts = brokenStarts;
  surroundings.base = base;
  begin();
});
door.on('openedWith', (file) => {
  surroundings.opened.push(file);
});

// A failed fetch is only logged, and the engine runs on.
setTimeout(() => fetchAhead().catch((error) => console.warn('[render]', error)), FETCH_AFTER);

// Ownership is asked after both waits, just before tidying, since another tab's engine may be the
// one that keeps the live file. Without a database or a file store there is nothing to tidy.
setTimeout(async () => {
  const [database, stored] = await Promise.all([live.opened, files]);
  if (!database || !stored) return;
  try {
    if (live.owns && store.installed) await tidy(database, stored, sounds);
  } catch (error) {
    console.warn('[storage]', error);
  }
}, TIDY_AFTER);

let hidden = false;
door.on('hidden', () => {
  hidden = true;
  live.pageHidden();
});
// From here on recorded notes wait on the road again until a call or the store takes them in.
door.on('shown', () => {
  hidden = false;
});
// A hidden page fetches nothing that is recorded, and may end at any time.
road.onRecorded = () => {
  if (hidden) takeIn();
};
// Comes last, when every handler and service above is in place for the first message.
addEventListener('message', (event) => door.take(event.data));
