import { expect, test } from 'vitest';
import { Road } from '../sound/transport/road';
import { Door } from './door';
import { Stream } from './stream';

test('a picked output is called by its name while it is away, and none but it is selected', () => {
  const door = new Door(() => {});
  const stream = new Stream(door, new Road(), { last: 0, device: 0, count: 0 });
  const plugged = (...outputs: object[]) => door.take({ notices: [['outputs', outputs]] });
  const selected = () => JSON.parse(stream.outputsAnswer()).selected;
  expect(selected()).toMatchObject({ key: '', name: '', connected: true });
  stream.pick('usb1');
  expect(selected()).toMatchObject({ name: 'Unknown output', connected: false });
  plugged({ key: 'usb1', name: 'Interface' });
  plugged();
  expect(selected()).toMatchObject({ key: 'usb1', name: 'Interface', connected: false });
});
