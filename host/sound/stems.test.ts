/*
 * Checks, on songs drawn at random from a seed, that the stems rendered one at a time add up to
 * the mix, sample by sample on the left side. `anySong` draws kits, patterns and an arrangement
 * from one stream of numbers, so a draw that is added or moved changes what is drawn after it. Mix
 * and stems each come from a fresh player with the same render seed, so no state passes from one
 * render to the next.
 */
import { expect, test } from 'vitest';
import { chance } from '../../tests/fixtures/random_edits';
import type { CurvePoint, LfoDef, ParamMap, Project, TrackId } from '../../vocabulary/index';
import { lane, lfo, loudest } from './fixture';
import { Player, RENDER_QUALITY, RENDER_SEED } from './player';
import { cells, note, type PatternSpec, type ProjectSpec, project, step, type TrackSpec } from './transport/fixture';

const SONGS = Number(process.env.SONGS ?? 6);
const SEED = Number(process.env.SEED ?? 1);
const RATE = 16000;

const LANED = ['gain', 'pan', 'filterFreq', 'osc1Gain', 'osc1Freq', 'voiceDecay', 'reverbSend', 'arpRate', 'arpGate'];

/** Two kits and three patterns at tempi of their own, with everything in them that moves by itself. */
function anySong(random: () => number): Project {
  // A whole number from 0 to `most - 1`, so `pick(3) ? 0 : x` gives x about once in three.
  const pick = (most: number) => Math.floor(random() * most);
  const one = <T>(list: readonly T[]) => list[pick(list.length)];
  const points = () => {
    const places = Array.from({ length: 1 + pick(6) }, () => pick(16) / 16).sort((a, b) => a - b);
    // Every other one is a jump.
    return places.flatMap((t): CurvePoint[] =>
      Array.from({ length: 1 + pick(2) }, () => ({ t, v: pick(11) / 10, b: pick(3) ? 0 : random() * 1.8 - 0.9 })),
    );
  };
  const sound = (): ParamMap => ({
    padType: one(['drum', 'mono', 'poly']),
    osc1Type: one(['saw', 'square', 'sine', 'noise']),
    osc1FixedPitch: pick(2) === 0,
    osc1Gain: 0.1,
    voiceDecay: 0.05 + random() / 4,
    voiceSustain: pick(2) / 4,
    effect2Type: one(['none', 'none', 'delay', 'chorus']),
    reverbSend: pick(3) ? 0 : 0.3,
    arpEnabled: pick(4) === 0,
    arpHold: pick(3) === 0,
  });
  const kits: NonNullable<ProjectSpec['kits']> = {
    kit1: { pad1: sound(), pad2: sound(), pad3: sound() },
    kit2: { pad4: sound(), pad5: sound() },
  };
  const track = (): TrackSpec => {
    const hit = () =>
      step([note(36 + pick(36), { length: 0.5 + pick(8), position: pick(3) ? 0 : random() / 2 - 0.2 })], {
        chance: one([100, 100, 50]),
      });
    // Several of the five draws can land on one key, where the last wins, so a track gets one to
    // five steps. Keys stay below 12 to fit the shorter choice of `steps`. Lanes are numbered
    // after the filter, so their ids run from `lane1` without gaps.
    return {
      swing: pick(3) ? 0 : 0.3,
      beats: one([4, 4, 3]),
      steps: one([16, 12]),
      cells: cells(16, Object.fromEntries(Array.from({ length: 5 }, () => [pick(12), hit()]))),
      lanes: LANED.filter(() => pick(3) === 0).map((target, at) => ({
        ...lane(target, points(), one([1, 2, 3, 4, 8])),
        id: `lane${at + 1}` as const,
      })),
    };
  };
  const patterns = [0, 1, 2].map((): PatternSpec => {
    const kitId = pick(3) ? 'kit1' : 'kit2';
    // Only pads of the chosen kit get a track: pad4 and pad5 for kit2.
    const tracks = Object.fromEntries(Object.keys(kits[kitId]).map((id) => [id as TrackId, track()]));
    return { kitId, bpm: 70 + random() * 150, patternBeats: 1 + pick(4), tracks };
  });
  const song = Array.from({ length: 3 }, () => ({
    pattern: `pat${1 + pick(3)}` as const,
    repeats: 1,
    beats: pick(3) ? null : 1 + pick(5),
    offset: pick(3) ? 0 : pick(4),
  }));
  const made = project({ kits, patterns, song });
  const moved = (): LfoDef[] =>
    pick(2) ? [lfo(1, one(['gain', 'filterFreq']), { type: one(['continuous', 'retrigger']) })] : [];
  const branches = Object.entries(made.kits).map(([id, kit]) => {
    const pads = Object.entries(kit.pads).map(([track, pad]) => [track, { ...pad, lfos: moved() }]);
    return [id, { ...kit, pads: Object.fromEntries(pads) }];
  });
  return { ...made, kits: Object.fromEntries(branches) };
}

test('the stems of any song add up to its mix', () => {
  for (let song = 0; song < SONGS; song++) {
    // With SEED 2, song 3 draws from 20003, so neighbouring seeds share no song up to 10000 songs.
    const document = anySong(chance(SEED * 10000 + song));
    const render = (arm: (player: Player) => number) => {
      const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
      player.stage(document, 1);
      const frames = arm(player);
      // Mastering need not treat a lone stem as it treats the full mix, so the sums are compared
      // without it.
      player.core.setBypass(true);
      const left = new Float32Array(frames);
      player.render(left, new Float32Array(frames), frames);
      return left;
    };
    const mix = render((player) => player.armSong());
    // Three places cover kit1, the larger kit; a fourth pad there would need a fourth stem.
    const stems = [0, 1, 2].map((place) => render((player) => player.armStem(null, place)));
    const sum = mix.map((_, n) => stems.reduce((all, stem) => all + stem[n], 0));
    // Float32 rounding differs between one sum and three, hence a small limit instead of zero.
    expect(loudest(sum.map((x, n) => x - mix[n])), `song ${song}`).toBeLessThan(1e-5);
  }
});
