/**
 * How much a document asks of the app, told before anything is made of it: a file of a few kilobytes can ask for more
 * than any device holds.
 */
import { isRecord, type Raw } from './reader';

/** What each takes to open, in ms on a fast machine. A row is a track of the largest kit, for which the grid has one. */
const COST = { row: 1.1, track: 0.01, pattern: 0.08, part: 0.005 };
/** No music comes near it: a hundred tracks in a thousand patterns take a seventh. */
const MOST = 5000;

const records = (list: unknown): Raw[] => (Array.isArray(list) ? list.filter(isRecord) : []);

export function isVast(document: string): boolean {
  let raw: unknown;
  try {
    raw = JSON.parse(document);
  } catch {
    return false;
  }
  if (!isRecord(raw)) return false;
  const tracksOf = new Map<unknown, number>();
  let rows = 0;
  let tracks = 0;
  for (const { id, pads } of records(raw.kits)) {
    const { length } = records(pads);
    if (!tracksOf.has(id)) tracksOf.set(id, length);
    rows = Math.max(rows, length);
    tracks += length;
  }
  const [first = 0] = tracksOf.values();
  const patterns = records(raw.songPatterns);
  // A pattern has a part for every track of its kit.
  const parts = patterns.reduce((sum, { kitId }) => sum + (tracksOf.get(kitId) ?? first), 0);
  const cost = rows * COST.row + tracks * COST.track + patterns.length * COST.pattern + parts * COST.part;
  return cost > MOST;
}
