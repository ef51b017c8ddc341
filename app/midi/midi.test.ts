import { expect, test } from 'vitest';
import { savedDeviceName } from './device_names';

test.each([
  ['usb:Maker|Product|0042', 'Maker Product'],
  ['usb:Maker|Product|Mk|0042', 'Maker Product Mk'],
  ['usb:Maker|Product', 'Maker Product'],
  ['usb:Product', 'Product'],
  ['midi:Keys|2', 'Keys|2'],
  ['something else', 'something else'],
])('a device that was never seen is called by its id %s', (saved, name) => {
  expect(savedDeviceName(saved)).toBe(name);
});
