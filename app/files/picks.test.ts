/*
 * Drives Picks with fake files and hooks that write to one log, so a test reads the order of
 * opens, loads, refusals and the end. A load stays pending until the test lands it, oldest first,
 * which lets later picks pile up behind it.
 */
import { expect, test } from 'vitest';
import { turn } from '../../tests/scripted_bridge';
import type { Stored } from './file_store';
import { Picks } from './picks';

/** Picks whose files open and land when the test says so. */
function session(opens: (name: string) => boolean = () => true) {
  const log: string[] = [];
  const landings: (() => void)[] = [];
  const picks = new Picks(
    {
      onSelect: (name) => {
        log.push(`load ${name ?? 'nothing'}`);
        return new Promise<void>((done) => landings.push(done));
      },
      onEnd: (committed) => log.push(committed ? 'kept' : 'dropped'),
    },
    (message) => log.push(message),
  );
  const pick = (name: string) =>
    picks.pick({
      name,
      open: async (): Promise<Stored<{ source: { fd: number } }>> => {
        log.push(`open ${name}`);
        return opens(name) ? { ok: true, source: { fd: 1 } } : { ok: false, code: 'IO', message: `no ${name}` };
      },
    });
  const land = async () => {
    landings.shift()?.();
    await turn();
  };
  return { log, picks, pick, land };
}

test('of quick taps only the first and the last are opened, and the last one sounds', async () => {
  const { log, picks, pick, land } = session();
  pick('A');
  await turn();
  // B, C and D take numbers 2, 3 and 4; once A lands, B and C no longer match the newest and
  // return unopened.
  for (const name of ['B', 'C', 'D']) pick(name);
  // Awaited only later: it settles after both loads have landed.
  const ended = picks.end(true);
  await land();
  expect(log).toEqual(['open A', 'load A', 'open D', 'load D']);
  await land();
  await ended;
  expect(log.at(-1)).toBe('kept');
});

test('backing out drops the pick that waits, and ends behind the one that loads', async () => {
  const { log, picks, pick, land } = session();
  pick('A');
  await turn();
  pick('B');
  // Raises the newest number from 2 to 3, so B, holding 2, is skipped, while A is already loading.
  const ended = picks.end(false);
  await turn();
  expect(log).toEqual(['open A', 'load A']);
  await land();
  await ended;
  expect(log).toEqual(['open A', 'load A', 'dropped']);
});

test('a file that will not open says so and leaves nothing sounding', async () => {
  const { log, pick, land } = session((name) => name !== 'A');
  pick('A');
  await turn();
  expect(log).toEqual(['open A', 'no A', 'load nothing']);
  // The empty load holds the queue too, so B cannot open before it lands.
  await land();
  pick('B');
  await turn();
  expect(log.at(-1)).toBe('load B');
});
