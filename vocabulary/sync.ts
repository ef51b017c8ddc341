// Lengths that follow the tempo: the clock divisions, and what the arpeggiator and the track's delay take from them.

/**
 * Every clock division, fastest first; `beats` is a cycle's length in quarter notes. "T" is a triplet, "D" dotted.
 * The master delay takes the first 29 and is sent a label's place here, so the order is a wire order too.
 */
export const SYNC_DIVISIONS = [
  { label: '1/128', beats: 1 / 32 },
  { label: '1/64T', beats: 1 / 24 },
  { label: '1/64', beats: 1 / 16 },
  { label: '1/32T', beats: 1 / 12 },
  { label: '1/64D', beats: 3 / 32 },
  { label: '1/32', beats: 1 / 8 },
  { label: '1/16T', beats: 1 / 6 },
  { label: '1/32D', beats: 3 / 16 },
  { label: '1/16', beats: 1 / 4 },
  { label: '1/8T', beats: 1 / 3 },
  { label: '1/16D', beats: 3 / 8 },
  { label: '1/8', beats: 1 / 2 },
  { label: '1/4T', beats: 2 / 3 },
  { label: '1/8D', beats: 3 / 4 },
  { label: '1/4', beats: 1 },
  { label: '1/2T', beats: 4 / 3 },
  { label: '1/4D', beats: 3 / 2 },
  { label: '1/2', beats: 2 },
  { label: '1T', beats: 8 / 3 },
  { label: '1/2D', beats: 3 },
  { label: '1', beats: 4 },
  { label: '1D', beats: 6 },
  { label: '2', beats: 8 },
  { label: '3', beats: 12 },
  { label: '4', beats: 16 },
  { label: '6', beats: 24 },
  { label: '8', beats: 32 },
  { label: '12', beats: 48 },
  { label: '16', beats: 64 },
  { label: '24', beats: 96 },
  { label: '32', beats: 128 },
  { label: '48', beats: 192 },
  { label: '64', beats: 256 },
] as const;
export type SyncDivision = (typeof SYNC_DIVISIONS)[number]['label'];

/** A division's length in sixteenths, in which a synced LFO keeps its speed. A label that is none counts as a quarter. */
export function divisionSteps(label: string): number {
  return 4 * (SYNC_DIVISIONS.find((division) => division.label === label)?.beats ?? 1);
}

/** The arpeggiator's synced rates by the value of `arpRate`: the period of its notes in steps, slowest first. */
export const ARP_RATE_RATIOS: readonly number[] = [
  4, 3, 2, 1.5, 1.3333333333, 1, 0.75, 0.6666666667, 0.5, 0.3333333333, 0.25, 0.1666666667, 0.125, 0.0833333333, 0.0625,
];

/** Divisions of a track's synced delay, longest first, and the knob position under which each is stored. */
export const PAD_DELAY_DIVISIONS = [
  '1/4',
  '1/8D',
  '1/4T',
  '1/8',
  '1/16D',
  '1/8T',
  '1/16',
  '1/32D',
  '1/16T',
  '1/32',
  '1/64D',
  '1/32T',
  '1/64',
] as const;
export const PAD_DELAY_DIV_V01: readonly number[] = [
  0, 0.0833333333, 0.1666666667, 0.25, 0.3333333333, 0.4166666667, 0.5, 0.5833333333, 0.6666666667, 0.75, 0.8333333333,
  0.9166666667, 1,
];
