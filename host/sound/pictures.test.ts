/*
 * Checks when the windows of an oscillator picture coincide and when they spread. Each case
 * renders a short note through `previewOscs`, and `spread` reads oscillator 1's windows back out
 * of the flat frame to measure their widest gap.
 */
import { expect, test } from 'vitest';
import type { ParamMap } from '../../vocabulary/index';
import { type LoosePad, lfo, projectOf } from './fixture';
import { previewOscs } from './pictures';
import { SoundBank } from './samples';

/** How far the windows of oscillator 1 lie apart where they do most, as the page lays them over one another. */
function spread(pad: LoosePad, key = 57): number {
  const note = { rate: 48000, note: key, velocity: 0.8, tempo: 120, sounds: new SoundBank() };
  const frame = previewOscs({ ...note, project: projectOf([pad]), track: 'pad1' });
  const [windows, points, , , , oscillators] = frame;
  // Six head numbers come first, then peak, length and frequency per oscillator; with 3
  // oscillators the norms would start at 15.
  const norms = 6 + 3 * oscillators;
  const data = norms + oscillators * windows;
  let widest = 0;
  for (let p = 0; p < points; p++) {
    // Dividing by each window's own norm takes out Level and envelope, so only shape counts. Norms
    // are never 0.
    const values = Array.from({ length: windows }, (_, w) => frame[data + w * points + p] / frame[norms + w]);
    widest = Math.max(widest, Math.max(...values) - Math.min(...values));
  }
  return widest;
}

/**
 * With no sustain the voice soon falls silent, so windows must be cut early. A row's own params
 * override these.
 */
const SHORT: ParamMap = { padType: 'poly', osc1FixedPitch: false, voiceDecay: 0.15, voiceSustain: 0 };

test.each<[string, ParamMap, LoosePad?]>([
  ['a saw', { osc1Type: 'saw' }],
  ['a saw whose Level moves', { osc1Type: 'saw' }, { lfos: [lfo(1, 'osc1Gain')] }],
  ['a square at 3 kHz', { osc1Type: 'square', osc1FixedPitch: true, osc1Freq: 3000 }],
  ['a bass that rings on in an echo', { osc1Octave: -2, effect2Type: 'delay' }],
  ['a bent sine', { osc1Pd: 0.5 }],
  ['a drum without a fall', { padType: 'drum', osc1FreqEnv: 0 }],
])('%s draws one clean trace, however short its envelope', (_, params, more = {}) => {
  for (const key of [28, 48, 57]) {
    // From here on the page draws a band.
    expect(spread({ ...more, params: { ...SHORT, ...params } }, key)).toBeLessThan(0.004 / 0.42);
  }
});

// Each row changes the cycle itself during the note, so windows are cut separately across it.
test.each<[string, LoosePad]>([
  ['an LFO on the pulse width', { params: { osc1Type: 'square' }, lfos: [lfo(1, 'osc1PulseWidth')] }],
  ['the fall of a drum', { params: { padType: 'drum' } }],
  ['a phase moved by another oscillator', { params: { osc2Type: 'sine', osc2Freq: 200, osc2Mod: 'pm1' } }],
])('%s shows as a band', (_, { params, ...more }) => {
  // About ten times the limit for a single trace.
  expect(spread({ ...more, params: { ...SHORT, ...params } })).toBeGreaterThan(0.1);
});
