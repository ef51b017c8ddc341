// What the view pays for a large pattern: a preview laid over its cells, and its rows made dense for the grid.

import { composeSlot } from '../../app/store/compose';
import { overlayApply, overlayItem } from '../../app/store/overlay';
import { stepSignature } from '../../app/store/signature';
import type { ShownKit, StepsView } from '../../app/store/views';
import type { PatternHead, Step, TrackId } from '../../vocabulary';

const TRACKS = 64;
const CELLS = 128;
const RUNS = 200;

/**
 * The ids count from 1 while the array counts from 0, so index 40 is `pad41`.
 */
const tracks = Array.from({ length: TRACKS }, (_, i): TrackId => `pad${i + 1}`);

/** Every second cell holds a note, as a pull would have parsed it. */
function pulledSteps(): StepsView {
  const step = (cell: number): Step | null =>
    cell % 2
      ? null
      : { active: true, notes: [{ id: `note${cell + 1}`, velocity: 0.8, position: 0, length: 1, noteNum: 60 }] };
  const row = { pattern: { steps: Array.from({ length: CELLS }, (_, cell) => step(cell)) }, steps: CELLS };
  const whole = { ...row, beats: 32, swing: 0, shade: '1020'.repeat(CELLS / 4) };
  // All tracks share one `whole` object up to here. The round trip through JSON gives each its own
  // objects, as parsed data has.
  return JSON.parse(JSON.stringify({ patternBeats: 32, tracks: Object.fromEntries(tracks.map((id) => [id, whole])) }));
}

/** The middle one of many runs, in milliseconds. */
function median(run: () => unknown): string {
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return `${times.sort((a, b) => a - b)[RUNS >> 1].toFixed(3)} ms`;
}

export async function benchOverlay(): Promise<{ name: string; value: string; aim: string }[]> {
  const steps = pulledSteps();
  // The head has to agree with the steps above in its track ids, cell count and beats, and its
  // `kitId` with the kit below, since all three are composed together.
  const head: PatternHead = {
    id: 'pat1',
    tracks: Object.fromEntries(tracks.map((id) => [id, { steps: CELLS, beats: 32, swing: 0 }])),
    patternBeats: 32,
    bpm: 120,
    kitId: 'kit1',
    chainMode: 'repeat',
    chainRepeat: 1,
    chainNext: null,
    name: '',
    transpose: 0,
    scale: 'chromatic',
    root: 0,
  };
  const kit: ShownKit = { id: 'kit1', name: 'Kit', pads: tracks.map((id) => ({ id, params: {} })) };
  // The path down to one note's pitch, in the 41st track. Cell 64 is even and so does hold a note,
  // and its id has to match the one given when the steps were made.
  const note = ['tracks', tracks[40], 'pattern', 'steps', 64, 'notes', overlayItem('note65'), 'noteNum'];
  // Lays a pitch of 72 over the 60 that is there. It is timed alone for the first row and again
  // inside the second, whose figure therefore includes the overlay itself.
  const preview = () => overlayApply(steps, [{ view: 'steps:pat1', sets: [[note, 72]] }]);
  // Called once on the plain view with its result dropped, so the first pass over it lies outside
  // the timed runs.
  stepSignature(steps);

  const size = `${TRACKS} tracks, ${CELLS} cells`;
  return [
    { name: `A note's preview laid over (${size})`, value: median(preview), aim: 'below 0.1 ms' },
    { name: 'and what it made stale found', value: median(() => stepSignature(preview())), aim: 'below 0.2 ms' },
    { name: `Pattern composed (${size})`, value: median(() => composeSlot(head, kit, steps, null)), aim: 'below 2 ms' },
  ];
}
