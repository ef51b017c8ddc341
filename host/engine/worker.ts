/** The engine worker's entry. */
import { AUDIO_ENGINE_ANSWERS, FILE_STORE_ANSWERS } from './calls/unbuilt';
import { type Action, type Actions, Door } from './door';

/** Tables of one service, the later over the earlier. */
function service(neutral: { readonly [action: string]: unknown }, ...built: Actions[]): ReadonlyMap<string, Action> {
  const actions = new Map<string, Action>();
  for (const [name, answer] of Object.entries(neutral)) actions.set(name, () => answer);
  for (const table of built) for (const [name, run] of Object.entries(table)) actions.set(name, run);
  return actions;
}

const door = new Door((message) => postMessage(message));
door.services = {
  AudioEnginePlugin: service(AUDIO_ENGINE_ANSWERS),
  FileStorePlugin: service(FILE_STORE_ANSWERS),
};
addEventListener('message', (event) => door.take(event.data));
