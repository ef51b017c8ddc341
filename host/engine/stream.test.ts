/*
 * Drives a `Stream` through its `Door` against a page made of plain objects. Orders leave by the
 * door's callback, answers and notices come back through `door.take`, and the outcome is read from
 * the stream's answers, its stats and the page's fields. Where the stream is opened, `desk` plays
 * the page.
 */
import { expect, test, vi } from 'vitest';
import { STATS_FIELDS } from '../../vocabulary';
import type { ToPage } from '../../vocabulary/bridge';
import { Road } from '../sound/transport/road';
import { Door } from './door';
import { Stream } from './stream';

test('a picked output is called by its name while it is away, and none but it is selected', () => {
  const door = new Door(() => {});
  const stream = new Stream(door, new Road(), { last: 0, device: 0, count: 0 });
  // The stream is never opened here, so its rate stays 0 and a new list only updates the names.
  const plugged = (...outputs: object[]) => door.take({ notices: [['outputs', outputs]] });
  const selected = () => JSON.parse(stream.outputsAnswer()).selected;
  expect(selected()).toMatchObject({ key: '', name: '', connected: true });
  stream.pick('usb1');
  expect(selected()).toMatchObject({ name: 'Unknown output', connected: false });
  plugged({ key: 'usb1', name: 'Interface' });
  plugged();
  expect(selected()).toMatchObject({ key: 'usb1', name: 'Interface', connected: false });
});

/** A page with an output that can be plugged in and out, and where its stream plays. */
function desk() {
  const outputs = [{ key: 'usb1', name: 'Interface' }];
  const page = { outputs, playsOn: '', silent: false };
  const orders: { readonly [name: string]: (...args: never[]) => unknown } = {
    listOutputs: () => page.outputs,
    openStream: ({ output, silent }: { output: string; silent: boolean }) => {
      Object.assign(page, { playsOn: output, silent });
      // Any rate but 0 counts as an open stream; at 0 a change of devices would route and mute
      // nothing.
      return 48000;
    },
    routeStream: (output: string) => Object.assign(page, { playsOn: output }),
    muteStream: (silent: boolean) => Object.assign(page, { silent }),
  };
  const door = new Door((message: ToPage) => {
    for (const [id, name, args] of message.orders) {
      const value = orders[name]?.(...(args as never[]));
      // Answered a microtask later, so that no answer arrives while its order is still being sent.
      if (id) queueMicrotask(() => door.take({ done: [[id, value, null]] }));
    }
  });
  const stream = new Stream(door, new Road(), { last: 0, device: 0, count: 0 });
  const plug = async (...plugged: typeof outputs) => {
    page.outputs = plugged;
    door.take({ notices: [['outputs', plugged]] });
    // The stream mutes only after the answer to `routeStream`; an immediate runs once those
    // microtasks are through.
    await new Promise((next) => setImmediate(next));
  };
  return { door, stream, page, plug, output: outputs[0] };
}

test('a stream is unstable when it keeps breaking off, not when it is restarted', async () => {
  // Microtasks and `setImmediate` stay real, or the page's answers would never come.
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const { door, stream } = desk();
  const stat = (field: (typeof STATS_FIELDS)[number]) => stream.stats()[STATS_FIELDS.indexOf(field)];
  await stream.open();
  for (let n = 0; n < 3; n++) await stream.restart();
  expect([stat('streamRestartCount'), stat('streamUnstable')]).toEqual([3, 0]);
  for (let n = 0; n < 3; n++) {
    // The waits before reopening grow to 500, 1000 and 1500 ms, so 2000 ms covers each.
    door.take({ notices: [['streamFault', 'It broke off.']] });
    await vi.advanceTimersByTimeAsync(2000);
  }
  expect([stat('streamRestartCount'), stat('streamUnstable')]).toEqual([6, 1]);
  // 36 s have passed and the last fault came at 4 s: 32 s old, it no longer counts.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(stat('streamUnstable')).toBe(0);
  vi.useRealTimers();
});

test('a picked output is taken at every change of devices, and no other ever in its place', async () => {
  const { stream, page, plug, output } = desk();
  await stream.open();
  stream.pick('usb1');
  await plug(output);
  expect(page).toMatchObject({ playsOn: 'usb1', silent: false });
  await plug();
  expect(page).toMatchObject({ playsOn: 'usb1', silent: true });
  page.playsOn = '';
  await plug(output);
  expect(page).toMatchObject({ playsOn: 'usb1', silent: false });
  // Back before anybody has looked.
  page.playsOn = '';
  // The list is the same as before and nothing is held, so only the routing done at every notice
  // brings the stream back.
  await plug(output);
  expect(page.playsOn).toBe('usb1');
});
