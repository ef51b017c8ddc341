/**
 * Draws the app's icon as pictures, for the systems that take no drawing: from `img/app.svg`, which is made of rounded
 * squares alone. The build puts them beside it.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { root } from './setup.mjs';

/** `bleed`: the ground fills the square, and the rest keeps to the middle: the system cuts a shape of its own. */
export const ICONS = [
  { file: 'icon-192.png', size: 192, bleed: false },
  { file: 'icon-512.png', size: 512, bleed: false },
  { file: 'icon-cut.png', size: 512, bleed: true },
];
/** What is left of the drawing's size, so that no shape cuts into it. */
const MIDDLE = 0.8;

const attributesOf = (tag) =>
  Object.fromEntries([...tag.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, name, it]) => [name, it]));

function shapesIn(drawing) {
  const side = Number(attributesOf(drawing).viewBox.split(' ')[2]);
  let group = {};
  const shapes = [];
  for (const [tag, name] of drawing.matchAll(/<(g|\/g|rect)\b[^>]*>/g)) {
    if (name !== 'rect') group = name === 'g' ? attributesOf(tag) : {};
    else {
      const { x = 0, y = 0, width, height, rx = 0, fill } = { ...group, ...attributesOf(tag) };
      const colour = [1, 3, 5].map((at) => Number.parseInt(fill.slice(at, at + 2), 16));
      const [left, top, wide, high, round] = [x, y, width, height, rx].map((value) => Number(value) / side);
      shapes.push({ left, top, wide, high, round, colour });
    }
  }
  return shapes;
}

/** How much of a pixel lies inside, by its distance from the edge. */
function covered({ left, top, wide, high, round }, x, y, size) {
  const dx = Math.abs(x - left - wide / 2) - wide / 2 + round;
  const dy = Math.abs(y - top - high / 2) - high / 2 + round;
  const distance = Math.hypot(Math.max(dx, 0), Math.max(dy, 0)) + Math.min(Math.max(dx, dy), 0) - round;
  return Math.min(1, Math.max(0, 0.5 - distance * size));
}

function paint(shapes, size, bleed) {
  const [ground, ...rest] = shapes;
  const inner = (at) => (bleed ? (at - 0.5) / MIDDLE + 0.5 : at);
  // A row begins with the way in which it is packed: not at all.
  const rows = Buffer.alloc(size * (1 + 4 * size));
  for (let row = 0; row < size; row++) {
    for (let column = 0; column < size; column++) {
      const [x, y] = [(column + 0.5) / size, (row + 0.5) / size];
      const at = row * (1 + 4 * size) + 1 + 4 * column;
      const pixel = [...ground.colour];
      for (const shape of rest) {
        const part = covered(shape, inner(x), inner(y), bleed ? size * MIDDLE : size);
        for (let k = 0; k < 3; k++) pixel[k] += (shape.colour[k] - pixel[k]) * part;
      }
      rows.set([...pixel.map(Math.round), bleed ? 255 : Math.round(255 * covered(ground, x, y, size))], at);
    }
  }
  return rows;
}

function chunk(tag, body) {
  const content = Buffer.concat([Buffer.from(tag), body]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(body.length);
  sum.writeUInt32BE(crc32(content));
  return Buffer.concat([length, content, sum]);
}

function png(rows, size) {
  const head = Buffer.alloc(13);
  head.writeUInt32BE(size, 0);
  head.writeUInt32BE(size, 4);
  // Eight bits, in red, green, blue and how much of it covers the ground.
  head.set([8, 6], 8);
  const sign = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([sign, chunk('IHDR', head), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]);
}

export function drawIcons(folder) {
  const shapes = shapesIn(readFileSync(join(root, 'assets/public/img/app.svg'), 'utf8'));
  mkdirSync(folder, { recursive: true });
  for (const { file, size, bleed } of ICONS) writeFileSync(join(folder, file), png(paint(shapes, size, bleed), size));
}
