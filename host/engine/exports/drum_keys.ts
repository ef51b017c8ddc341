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
const LOW = /\b(low?|deep|floor|lt)\b/;
const HIGH = /\b(high?|ht)\b/;

function keyCalled(name = ''): number | undefined {
  // Numbers, dashes and capitals part words too: "Kick_2", "OpenHat".
  const words = name.replace(/([a-z])(?=[A-Z])|[^A-Za-z]+/g, '$1 ').toLowerCase();
  const [, key, low = key, high = key] = DRUM_KEYS.find(([called]) => called.test(words)) ?? [];
  return LOW.test(words) ? low : HIGH.test(words) ? high : key;
}

/** The key of its kind; null where nothing tells what it is. */
export function drumKey({ voiceName, name }: Pad): number | null {
  return keyCalled(voiceName) ?? keyCalled(name) ?? null;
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
