/*
 * Checks when Lanes starts each job, read from a log that the jobs write to themselves. Two tests
 * share a helper that makes a job last if its name has a second word, and the test then ends it by
 * that full name. The third puts a real ProjectStore behind the lanes and compares what a delayed
 * job finds with an edit that overtook it.
 */
import { expect, test } from 'vitest';
import { Lanes } from './lanes';
import { ProjectStore } from './store/store';

/** Takes calls in one turn; those that last end at their name in `ends`. */
function taken(...actions: string[]) {
  const lanes = new Lanes();
  const log: string[] = [];
  const ends: Record<string, () => void> = {};
  for (const name of actions) {
    const [action, lasts] = name.split(' ');
    lanes.take('AudioEnginePlugin', action, () => {
      log.push(name);
      return lasts ? new Promise<void>((done) => Object.assign(ends, { [name]: done })) : undefined;
    });
  }
  const end = async (name: string) => {
    ends[name]();
    // A lane goes on in a `then` of the ended promise; a timer fires only after such callbacks
    // have run.
    await new Promise((next) => setTimeout(next));
  };
  return { log, end };
}

test('a long call of the main road holds back all behind it, also those with a lane of their own', async () => {
  const { log, end } = taken('persistLoad lasts', 'generation', 'persistSave');
  expect(log).toEqual(['persistLoad lasts']);
  await end('persistLoad lasts');
  expect(log).toEqual(['persistLoad lasts', 'generation', 'persistSave']);
});

test('a lane goes on in order and holds up nobody else', async () => {
  const { log, end } = taken('persistSave first', 'persistSave second', 'applyEdit', 'previewRender last', 'undo');
  // The second save waits in its lane behind the first, while `applyEdit` and `undo`, which have
  // no lane, run on the road at once.
  expect(log).toEqual(['persistSave first', 'applyEdit', 'previewRender last', 'undo']);
  await end('persistSave first');
  expect(log.at(-1)).toBe('persistSave second');
});

test('a call that had to wait sees the project as it stood when it was taken, and lands on the present one', async () => {
  const store = new ProjectStore();
  store.loadProject('null');
  const lanes = new Lanes(() => store.note());
  const rename = (name: string) => store.applyEdit(JSON.stringify({ op: 'setProjectName', name }));
  const seen: string[] = [];
  let end = () => {};
  const take = (action: string, job: () => unknown) => lanes.take('AudioEnginePlugin', action, job);
  rename('Then');
  take(
    'fileSave',
    () =>
      new Promise<void>((done) => {
        end = done;
      }),
  );
  // Waits behind the first save, so the rename to "Now" runs before it: `asked` still gives
  // "Then", `project` already "Now".
  take('fileSave', () => seen.push(store.asked.settled.info.name, store.project.info.name));
  take('applyEdit', () => rename('Now'));
  end();
  await new Promise((next) => setTimeout(next));
  expect(seen).toEqual(['Then', 'Now']);
  expect(store.asked.settled.info.name).toBe('Now');
});
