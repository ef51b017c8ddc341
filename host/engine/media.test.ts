/*
 * Drives the media keys through a real door, road and stream, with plain callbacks in place of the
 * page and the sound engine. Stream facts and key presses go in as notices; transport commands are
 * caught at the road's port, and what the page is told is gathered for the last check.
 */
import { expect, test } from 'vitest';
import type { ToPage } from '../../vocabulary/bridge';
import { type Order, Road } from '../sound/transport/road';
import { Door } from './door';
import { Media } from './media';
import { ProjectStore } from './store/store';
import { Stream } from './stream';

test('a key plays what was played last, and does nothing while the stream sleeps', async () => {
  const pages: ToPage[] = [];
  const door = new Door((page) => pages.push(page));
  const road = new Road();
  const commands: string[] = [];
  road.open({
    postMessage: (order: Order) => {
      if (order.kind === 'command' && order.command[0].startsWith('transport')) commands.push(order.command.join(' '));
    },
  });
  new Media(door, new ProjectStore(), road, new Stream(door, road, { last: 0, device: 0, count: 0 }));
  const streamIs = (state: string) => {
    const facts = { state, baseLatency: 0, outputLatency: 0, channels: 2 };
    door.take({ notices: [['streamFacts', facts]] });
  };
  const press = (...keys: string[]) => {
    for (const key of keys) door.take({ notices: [['mediaKey', key]] });
    // Empties the list, so an answer also holds what the road was sent since the press before: the
    // first play expected below is the test's own.
    return commands.splice(0);
  };
  streamIs('running');
  road.send('transportPlay', 0, true);
  expect(press('pause', 'play')).toEqual(['transportPlay 0 true', 'transportStop', 'transportPlay 0 true']);
  road.send('transportLeaveSongMode');
  // The slice drops the command that left song mode.
  expect(press('stop', 'play').slice(1)).toEqual(['transportStopToTop', 'transportPlay 0 false']);
  streamIs('suspended');
  expect(press('play', 'stop')).toEqual([]);
  await null;
  const shown = pages
    .flatMap(({ orders }) => orders)
    .flatMap(([, name, [, state]]) => (name === 'showMedia' ? state : []));
  expect(shown.at(-1)).toBe('none');
});
