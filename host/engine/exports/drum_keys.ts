/** Where other instruments have a drum: on a key of the drum channel, or among the melodies if it plays one. */
import { type Pad, padParamValue } from '../../../vocabulary';

/** What a drum is called and its key in a drum kit, then those of a low and a high one. The first that fits counts. */
const DRUM_KEYS: readonly (readonly [called: RegExp, key: number, low?: number, high?: number])[] = [
  [/conga/, 63, 64],
  [/bongo/, 60, 61],
  [/kick|\bbass ?drum|\bbd\b|\blow lantern/, 36],
  [/\brim|\bside ?stick/, 37],
  [/snare|\bsd\b|\bbrush/, 38],
  [/clap|\bsnap/, 39],
  [/\btom|\bfloor\b|\b[lmh]t\b/, 47, 41, 50],
  [/\bride/, 51],
  [/crash|cymbal/, 49],
  [/tambourine/, 54],
  [/cow ?bell/, 56],
  [/triangle/, 81],
  [/shaker|maraca/, 70],
  [/\bclaves?\b/, 75],
  [/\bwood/, 76, 77],
  [/\bopen\b|\bwide hat|\boh+\b/, 46],
  [/\b(hi ?)?hats?\b|\b(ch|c?hh)\b|\btick/, 42],
];
/** Keys on which a drum kit has the same drum again. */
const SAME_DRUM: readonly (readonly number[])[] = [
  [35, 36],
  [38, 40],
  [41, 43, 45, 47, 48, 50],
  [42, 44, 46],
  [49, 52, 55, 57],
  [51, 53, 59],
  [62, 63, 64],
];
const LOW = /\b(low?|deep|floor|lt)\b/;
const HIGH = /\b(high?|ht)\b/;

function keyCalled(name = ''): number | undefined {
  // Numbers, dashes and capitals part words too: "Kick_2", "OpenHat".
  const words = name.replace(/([a-z])(?=[A-Z])|[^A-Za-z]+/g, '$1 ').toLowerCase();
  const [, key, low = key, high = key] = DRUM_KEYS.find(([called]) => called.test(words)) ?? [];
  return LOW.test(words) ? low : HIGH.test(words) ? high : key;
}

/**
 * The key of its kind, whatever key of the app entered it. Null where nothing tells what it is, and for one whose `notes`
 * are keys of its kind already, as when it was played in from pads.
 */
export function drumKey({ voiceName, name }: Pad, notes: readonly number[] = []): number | null {
  const key = keyCalled(voiceName) ?? keyCalled(name) ?? null;
  const same = SAME_DRUM.find((keys) => keys.includes(key ?? 0)) ?? [];
  return notes.length > 0 && notes.every((note) => same.includes(note)) ? null : key;
}

/** Whether another note is another pitch: of an oscillator, or of a filter that rings. */
export function hasPitches({ params }: Pad): boolean {
  const value = (key: string) => padParamValue(params, 0, key);
  const follows = (osc: string) =>
    value('pitchMode') !== 'fixed' &&
    !value(`${osc}FixedPitch`) &&
    !/^(noise|disabled)$/.test(`${value(`${osc}Type`)}`);
  const rings = (filter: string) => /^(comb|modal)$/.test(`${value(`${filter}Type`)}`) && value(`${filter}KeyTrack`);
  return ['osc1', 'osc2', 'osc3', 'osc4'].some(follows) || ['filter', 'filter2'].some(rings);
}
