/**
 * Draws `assets/fonts/signs.ttf`: the arrows, ticks and crosses of the interface, which the typeface lacks and devices
 * would each show in their own way, some as coloured pictures. `node tools/signs.mjs` after a change of the table.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root } from './setup.mjs';

export const SIGNS_FILE = join(root, 'assets/fonts/signs.ttf');

/** As in the typeface that the signs stand beside, in units of which 1000 are its size. */
const ASCENT = 1069;
/**
 * Counted downwards as a positive number: fields that want a signed height take `-DESCENT`.
 */
const DESCENT = 293;
/** Half the height of a capital: signs are centred on it. */
const MID = 357;
const THICK = 80;

/**
 * Glyph coordinates are whole units, and `packed` would throw on a fraction, because BigInt takes
 * none.
 */
const round = (points) => points.map(([x, y]) => [Math.round(x), Math.round(y)]);

/** A line through points, as one rectangle for each stretch. Overlaps are filled, since all turn the same way. */
function line(points, thick = THICK) {
  // The first point is cut off, so `i` counts from the point before: `points[i]` begins the
  // stretch that ends at x2, y2. Two equal neighbours would have length 0 and give NaN.
  return points.slice(1).map(([x2, y2], i) => {
    const [x1, y1] = points[i];
    const length = Math.hypot(x2 - x1, y2 - y1);
    // Half the thickness along the stretch; (-uy, ux) is the same turned a quarter to the left.
    // From (100, 357) to (670, 357) with thickness 80 this is (40, 0), and the corners become (60,
    // 397), (710, 397), (710, 317) and (60, 317), clockwise.
    const [ux, uy] = [((x2 - x1) / length) * (thick / 2), ((y2 - y1) / length) * (thick / 2)];
    // Half a thickness longer at both ends closes the corners.
    return round([
      [x1 - ux - uy, y1 - uy + ux],
      [x2 + ux - uy, y2 + uy + ux],
      [x2 + ux + uy, y2 + uy - ux],
      [x1 - ux + uy, y1 - uy - ux],
    ]);
  });
}

const bars = (left, right, gap) => [1, 0, -1].flatMap((row) => line([left, right].map((x) => [x, MID + row * gap])));
/**
 * Turns shapes about (400, MID), the middle of a sign 800 wide: `turn` gets the distance from
 * there and `placed` adds the middle again. Only rotations fit here, since a mirror image would
 * run the other way round and break the filling of overlaps.
 */
const turned = (shapes, turn) => shapes.map((shape) => round(shape.map(([x, y]) => turn(x - 400, y - MID))));
const placed = (x, y) => [x + 400, y + MID];

const RIGHT = [
  ...line([
    [100, MID],
    [670, MID],
  ]),
  ...line([
    [470, MID + 220],
    [690, MID],
    [470, MID - 220],
  ]),
];
const WEDGE = [
  [
    [120, MID + 350],
    [730, MID],
    [120, MID - 350],
  ],
];
/**
 * A lemniscate, stretched by 1.25 in height. The 33 points make 32 stretches, and the last point
 * falls on the first, (830, 357), which closes the loop.
 */
const loop = Array.from({ length: 33 }, (_, i) => {
  const angle = (i / 32) * 2 * Math.PI;
  const width = 380 / (1 + Math.sin(angle) ** 2);
  return [450 + width * Math.cos(angle), MID + 1.25 * width * Math.sin(angle) * Math.cos(angle)];
});

/** Of a note. */
const head = (x, y) =>
  round(
    Array.from({ length: 12 }, (_, i) => -(i / 6) * Math.PI).map((at) => [
      x + 120 * Math.cos(at),
      y + 90 * Math.sin(at),
    ]),
  );

/**
 * One full period over nine points: from x = 60 up to the crest at 180, down to the trough at 420
 * and back to `mid` at 540.
 */
const wave = (mid) =>
  line(
    Array.from({ length: 9 }, (_, i) => [60 + i * 60, mid + 55 * Math.sin((i / 4) * Math.PI)]),
    70,
  );

const left = (x, y) => placed(-x, -y);
/**
 * The point (670, 357) lies 270 to the right of the middle and lands 270 above it, at (400, 627).
 */
const up = (x, y) => placed(-y, x);
const down = (x, y) => placed(y, -x);

/** Each sign with its width and its shapes. */
export const SIGNS = {
  '←': [800, turned(RIGHT, left)],
  '↑': [800, turned(RIGHT, up)],
  '→': [800, RIGHT],
  '↓': [800, turned(RIGHT, down)],
  '≈': [600, [...wave(MID + 100), ...wave(MID - 100)]],
  '↩': [
    800,
    [
      ...line([
        [140, 260],
        [560, 260],
        [670, 370],
        [670, 470],
        [560, 580],
        [360, 580],
      ]),
      ...line([
        [310, 430],
        [130, 260],
        [310, 90],
      ]),
    ],
  ],
  '↰': [
    800,
    [
      ...line([
        [160, 500],
        [620, 500],
        [620, 60],
      ]),
      ...line([
        [330, 670],
        [150, 500],
        [330, 330],
      ]),
    ],
  ],
  '∞': [900, line(loop, 70)],
  '≡': [800, bars(140, 660, 180)],
  '⋮': [
    400,
    [-230, 0, 230].flatMap((dy) =>
      line(
        [
          [180, MID + dy],
          [220, MID + dy],
        ],
        110,
      ),
    ),
  ],
  '▲': [800, turned(WEDGE, up)],
  '▶': [800, WEDGE],
  '▼': [800, turned(WEDGE, down)],
  '▾': [
    700,
    [
      [
        [90, MID + 160],
        [610, MID + 160],
        [350, MID - 230],
      ],
    ],
  ],
  '◀': [800, turned(WEDGE, left)],
  '☰': [1000, bars(130, 870, 270)],
  '♫': [
    900,
    [
      ...line([
        [310, 90],
        [310, 620],
        [710, 700],
        [710, 170],
      ]),
      ...line(
        [
          [310, 590],
          [710, 670],
        ],
        130,
      ),
      head(230, 80),
      head(630, 160),
    ],
  ],
  '✓': [
    800,
    line(
      [
        [130, 350],
        [330, 130],
        [680, 620],
      ],
      100,
    ),
  ],
  '✕': [
    800,
    [
      ...line([
        [170, MID - 230],
        [630, MID + 230],
      ]),
      ...line([
        [170, MID + 230],
        [630, MID - 230],
      ]),
    ],
  ],
};

/** Big-endian numbers, each as [bytes, value]. */
function packed(...fields) {
  const bytes = Buffer.alloc(fields.reduce((sum, [size]) => sum + size, 0));
  let at = 0;
  for (const [size, value] of fields) {
    // Negative values become two's complement: -293 in two bytes is 65243. A value too large for
    // its size loses its upper bits without an error.
    const held = BigInt.asUintN(8 * size, BigInt(value));
    for (let i = size - 1, rest = held; i >= 0; i--, rest >>= 8n) bytes[at + i] = Number(rest & 255n);
    at += size;
  }
  return bytes;
}
const u16 = (...values) => packed(...values.map((value) => [2, value]));
const u32 = (...values) => packed(...values.map((value) => [4, value]));

/**
 * Outlines have corners and no curves, so the outermost points are the exact bounds.
 */
function boxOf(shapes) {
  const xs = shapes.flat().map(([x]) => x);
  const ys = shapes.flat().map(([, y]) => y);
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

/**
 * One simple glyph: the number of contours, the box, the last point of each contour, no
 * instructions, the flags, then all steps in x and all steps in y.
 */
function outline(shapes) {
  const points = shapes.flat();
  // Index of the last point of each shape, counted through all shapes: two rectangles give 3 and
  // 7.
  const ends = shapes.map((_, i) => shapes.slice(0, i + 1).flat().length - 1);
  // Coordinates are stored as the distance from the point before, also across shapes; the first
  // counts from 0. The flags announce no short form, so each step takes two bytes.
  const steps = (axis) => points.map((point, i) => point[axis] - (points[i - 1]?.[axis] ?? 0));
  // Every point is a corner; the first one also tells that shapes overlap.
  const flags = Buffer.from(points.map((_, i) => (i === 0 ? 0x41 : 1)));
  const glyph = Buffer.concat([u16(shapes.length, ...boxOf(shapes), ...ends, 0), flags, u16(...steps(0), ...steps(1))]);
  // Fills up to a multiple of four: a glyph of 10 bytes gets 2 more, since -10 & 3 is 2.
  return Buffer.concat([glyph, Buffer.alloc(-glyph.length & 3)]);
}

/**
 * Adds up big-endian words of 32 bits and drops the overflow at each step. The length must be a
 * multiple of four, or the last read throws.
 */
function checksum(bytes) {
  let sum = 0;
  for (let at = 0; at < bytes.length; at += 4) sum = (sum + bytes.readUInt32BE(at)) >>> 0;
  return sum;
}

/** The whole file. */
export function drawSigns() {
  // The character map needs ascending codes. This order also numbers the glyphs, so widths,
  // outlines and boxes must all follow it: the sign at `i` is glyph `i + 1`.
  const signs = Object.entries(SIGNS).sort(([a], [b]) => a.codePointAt(0) - b.codePointAt(0));
  const codes = signs.map(([sign]) => sign.codePointAt(0));
  const count = signs.length + 1;
  // The first glyph stands for what is missing, and is empty.
  const outlines = [Buffer.alloc(0), ...signs.map(([, [, shapes]]) => outline(shapes))];
  // The first two offsets are both 0, which is how a glyph without an outline is told. `loca` adds
  // the total length as the end of the last one.
  const offsets = outlines.map((_, i) => Buffer.concat(outlines.slice(0, i)).length);
  const glyf = Buffer.concat(outlines);
  const boxes = signs.map(([, [, shapes]]) => boxOf(shapes));
  const box = [0, 1, 2, 3].map((side) => (side < 2 ? Math.min : Math.max)(...boxes.map((each) => each[side])));
  const widest = Math.max(...signs.map(([, [width]]) => width));
  const most = (of) => Math.max(...signs.map(([, [, shapes]]) => of(shapes)));

  // One segment a sign, and the closing one.
  const segments = [...codes, 0xffff];
  // The largest power of two that fits, for the header's binary search fields: 20 segments give
  // 16, and the header reads 40, 32, 4, 8.
  const search = 2 ** Math.floor(Math.log2(segments.length));
  // Ends, a filler, starts, deltas and range offsets. Each segment holds a single code, so ends
  // and starts are equal. The delta is added modulo 65536: for '←', 8592 plus -8591 is glyph 1.
  // The closing 0xffff plus 1 wraps to 0, the empty glyph.
  const map = u16(
    ...[2 * segments.length, 2 * search, Math.log2(search), 2 * (segments.length - search)],
    ...segments,
    0,
    ...segments,
    ...segments.map((code, i) => (code === 0xffff ? 1 : i + 1 - code)),
    ...segments.map(() => 0),
  );
  // The position decides the meaning, as `i + 1` becomes the name's ID: family, style, unique
  // name, full name, version and PostScript name, which may hold no space.
  const names = ['Pelmatra Signs', 'Regular', 'Pelmatra Signs 1', 'Pelmatra Signs', 'Version 1', 'PelmatraSigns'];
  // The name table wants UTF-16 with the high byte first, and Node writes the low one first.
  const texts = names.map((name) => Buffer.from(name, 'utf16le').swap16());
  // The directory is written in the order of these keys, and the format wants the tags ascending,
  // capitals before small letters. A new table has to go in at its place.
  const tables = {
    'OS/2': Buffer.concat([
      u16(4, 600, 400, 5, 0, 650, 600, 0, 75, 650, 600, 0, 350, 50, 300, 0),
      Buffer.alloc(10),
      u32(0, 0, 0, 0),
      Buffer.from('PELM'),
      u16(0x40, codes[0], codes.at(-1), ASCENT, -DESCENT, 0, ASCENT, DESCENT),
      u32(1, 0),
      u16(536, 714, 0, 32, 0),
    ]),
    cmap: Buffer.concat([u16(0, 1, 3, 1), u32(12), u16(4, map.length + 6, 0), map]),
    glyf,
    head: Buffer.concat([
      u32(0x10000, 0x10000, 0, 0x5f0f3cf5),
      u16(3, 1000),
      u32(0, 0, 0, 0),
      u16(...box, 0, 8, 2, 1, 0),
    ]),
    hhea: Buffer.concat([u32(0x10000), u16(ASCENT, -DESCENT, 0, widest, 0, 0, box[2], 1, 0, 0, 0, 0, 0, 0, 0, count)]),
    hmtx: u16(500, 0, ...signs.flatMap(([, [width]], i) => [width, boxes[i][0]])),
    loca: u32(...offsets, glyf.length),
    maxp: Buffer.concat([
      u32(0x10000),
      u16(
        count,
        most((shapes) => shapes.flat().length),
        most((shapes) => shapes.length),
        0,
        0,
        1,
        0,
        0,
        0,
        0,
        0,
        0,
        0,
        0,
      ),
    ]),
    name: Buffer.concat([
      u16(0, names.length, 6 + 12 * names.length),
      ...texts.map((text, i) => u16(3, 1, 0x409, i + 1, text.length, Buffer.concat(texts.slice(0, i)).length)),
      ...texts,
    ]),
    post: u32(0x30000, 0, 0, 0, 0, 0, 0, 0),
  };

  const list = Object.entries(tables);
  const power = 2 ** Math.floor(Math.log2(list.length));
  // Tables begin after the header of 12 bytes and 16 bytes for each entry: ten tables put the
  // first at 172.
  let at = 12 + 16 * list.length;
  const directory = [u32(0x10000), u16(list.length, 16 * power, Math.log2(power), 16 * (list.length - power))];
  const body = [];
  for (const [tag, table] of list) {
    // The checksum and the next offset count the filling, while the entry's length leaves it out.
    const full = Buffer.concat([table, Buffer.alloc(-table.length & 3)]);
    directory.push(Buffer.from(tag), u32(checksum(full), at, table.length));
    body.push(full);
    at += full.length;
  }
  const file = Buffer.concat([...directory, ...body]);
  const head = 12 + 16 * list.length + Buffer.concat(body.slice(0, Object.keys(tables).indexOf('head'))).length;
  // The field eight bytes into `head` must still be 0 while the file is summed, so this comes
  // last. With the difference written in, the whole file adds up to 0xb1b0afba; the entry for
  // `head` keeps the sum taken with 0.
  file.writeUInt32BE((0xb1b0afba - checksum(file)) >>> 0, head + 8);
  return file;
}

// Writes only when run as a command, so that an import leaves the font file as it is.
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) writeFileSync(SIGNS_FILE, drawSigns());
