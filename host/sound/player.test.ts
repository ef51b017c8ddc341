/*
 * Plays small made-up projects through a real `Player`, in plain memory and without a stream, and
 * judges the samples that come out. Renders go one way: a player is staged, armed with a song,
 * stem or pattern, and then drained in chunks. Live cases stage a player, send it numbered
 * commands or orders, and render between them, so the order of those calls is the timing under
 * test. Many cases run the same material twice with one thing changed and compare the two sample
 * by sample. That works only because equal seeds draw equal chances.
 */
import { describe, expect, test } from 'vitest';
import { CTRL_PARAM_BASES, type Project, SYNC_DIVISIONS } from '../../vocabulary/index';
import { env, lfo } from './fixture';
import { Player, RENDER_QUALITY, RENDER_SEED } from './player';
import { makeSound } from './samples';
import type { Command } from './transport/commands';
import { cells, note, project, step } from './transport/fixture';
import { trailOf } from './transport/playhead';

/**
 * Frames a second, so `RATE / 10` frames last a tenth of a second. At the 120 bpm of patterns that
 * name no tempo, a beat is 24000 frames and a bar of four beats is 96000.
 */
const RATE = 48000;

/** Two kits, two tempi, an arpeggiator, chance, a glide and notes that ring over their ends. */
const song = project({
  kits: {
    kit1: {
      pad1: {},
      pad2: { padType: 'poly', voiceSustain: 0.5, osc1Type: 'saw', osc1FixedPitch: false, arpEnabled: 1, arpType: 4 },
    },
    kit2: { pad3: { padType: 'mono', voiceSustain: 1, osc1Type: 'square', osc1FixedPitch: false, voiceRelease: 0.4 } },
  },
  patterns: [
    {
      bpm: 173,
      tracks: {
        pad1: { swing: 0.3, cells: cells(16, { 0: step([60]), 3: step([60], { chance: 50 }), 10: step([60]) }) },
        pad2: { steps: 12, beats: 3, cells: cells(12, { 0: step([48, 55, 60].map((n) => note(n, { length: 7.5 }))) }) },
      },
    },
    {
      kitId: 'kit2',
      bpm: 97,
      tracks: { pad3: { cells: cells(16, { 0: step([40]), 2: step([43], { legato: true }), 9: step([36]) }) } },
    },
  ],
  song: [{ repeats: 2 }, { pattern: 'pat2', beats: 3 }, { pattern: 'pat1', beats: 1.5, offset: 2.5 }],
});

/**
 * Both channels come back in one array, the left in the first `frames` samples and the right after
 * it. A search from the start therefore meets the left channel first, and `subarray(0, n)` with n
 * up to `frames` is left only.
 */
function rendered(player: Player, frames: number, chunk: number): Float32Array {
  const out = new Float32Array(frames * 2);
  for (let at = 0; at < frames; at += chunk) {
    // The last chunk may be shorter: 1000 frames in chunks of 128 end with one of 104.
    const count = Math.min(chunk, frames - at);
    player.render(out.subarray(at, at + count), out.subarray(frames + at, frames + at + count), count);
  }
  return out;
}

/**
 * A new player for each call, so nothing rings over from an earlier render and the chances start
 * from the same seed. Staging has to come first, since arming reads the staged document and
 * answers 0 frames without one. The extra second catches what rings on after the end.
 */
function render(document: Project, chunk: number): Float32Array {
  const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
  player.stage(document, 1);
  return rendered(player, player.armSong() + RATE, chunk);
}

const loudest = (samples: Float32Array) => samples.reduce((peak, x) => Math.max(peak, Math.abs(x)), 0);

describe('renders', () => {
  // The two renders differ only in the limiter's switch. A limiter that looks ahead puts out its
  // sound late, and the player skips that latency before the first frame. Without the skip, the
  // first audible sample would come later with the limiter on than with it off.
  test('begin with the music, whatever the limiter looks ahead', () => {
    const first = (limiterOn: number) => {
      const { kit1 } = song.kits;
      const kits = {
        ...song.kits,
        kit1: { ...kit1, fxParams: { limiterOn, limiterLookahead: 0.01, insertType: 'none' } },
      };
      const samples = render({ ...song, kits }, 4096);
      return samples.findIndex((x) => Math.abs(x) > 1e-3);
    };
    expect(Math.abs(first(1) - first(0))).toBeLessThan(4);
  });

  // The player computes in blocks of a fixed size, and the cutter hands them out in whatever
  // pieces are asked for. Anything that depended on the size of the request, such as a command or
  // a chance looked at once per call, would show here as unequal bytes.
  test('the same song in other block sizes gives equal bytes, and sound', () => {
    const whole = render(song, 4096);
    // Silence would be equal in all chunk sizes too, so the song has to be heard first.
    expect(loudest(whole)).toBeGreaterThan(0.05);
    for (const chunk of [1, 128, 500])
      expect(Buffer.from(render(song, chunk).buffer).equals(Buffer.from(whole.buffer))).toBe(true);
  });

  // One player is armed again and again. Arming works on the project it is given and leaves the
  // staged document as it was, so the song armed first does not hide the patterns asked for later.
  test('lengths are those of the music, to the frame', () => {
    const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
    player.stage(song, 1);
    // Two repeats of four beats and a row of 1.5 beats at 173 bpm, with three beats at 97 between
    // them, come to 247222.45 frames, so 247222. The sum is rounded once; rounding each row by
    // itself could end a frame off.
    expect(player.armSong()).toBe(Math.round(RATE * 60 * (8 / 173 + 3 / 97 + 1.5 / 173)));
    expect(player.armPattern('pat2', null)).toBe(Math.round((RATE * 60 * 4) / 97));
    // One track lasts its own beats, not those of the pattern: `pad2` has 3, which gives 49942
    // frames.
    expect(player.armPattern('pat1', 'pad2')).toBe(Math.round((RATE * 60 * 3) / 173));
    // A pattern that does not exist, or a track the pattern has no entry for, arms nothing and
    // lasts 0 frames instead of throwing.
    expect(player.armPattern('pat9', null)).toBe(0);
    expect(player.armPattern('pat1', 'pad3')).toBe(0);
  });
});

// Both songs last four bars and play the same notes, once as one row repeated and once as three
// rows over two patterns with equal contents. An LFO that began anew at a row or a pattern would
// sweep the filter differently and break the equality.
test('a slow LFO in step with the music runs on through rows and patterns', () => {
  const kits = { kit1: { pad1: { padType: 'poly', osc1Type: 'saw', voiceSustain: 1, voiceRelease: 0.01 } } };
  const bar = { tracks: { pad1: { cells: cells(16, { 0: step([note(45, { length: 15 })]) }) } } };
  const swept = (rows: NonNullable<Parameters<typeof project>[0]>['song']) => {
    const document = project({ kits, patterns: [bar, bar], song: rows });
    const lfos = [lfo(1, 'filterFreq', { type: 'continuous', syncToClock: true, syncDiv: '4', depth: 0.5 })];
    const { kit1 } = document.kits;
    return render({ ...document, kits: { kit1: { ...kit1, pads: { pad1: { ...kit1.pads.pad1, lfos } } } } }, 4096);
  };
  const whole = Buffer.from(swept([{ repeats: 4 }]).buffer);
  expect(whole.equals(Buffer.from(swept([{}, { pattern: 'pat2' }, { repeats: 2 }]).buffer))).toBe(true);
});

const hot = { padType: 'poly', osc1Type: 'square', osc1FixedPitch: false, voiceSustain: 1, gain: 1 };

/** All kits driven into their limiters. */
function limited(document: Project): Project {
  // The input gain of 4 pushes the already loud square far into the limiter, so each kit alone
  // comes close to full scale and two of them together would exceed it.
  const fxParams = { insertType: 'none', limiterOn: 1, limiterInGain: 4, limiterCeiling: 0 };
  // The effects of each kit are replaced, not merged, so whatever a caller had set there is lost.
  return {
    ...document,
    kits: Object.fromEntries(Object.entries(document.kits).map(([id, kit]) => [id, { ...kit, fxParams }])),
  };
}

test('two kits that ring into each other stay below full scale, and the second is soon as it is alone', () => {
  // Each pattern is a bar of two seconds, and the note fills it. The release of 0.3 seconds
  // carries the first kit into the second bar. The result is cut to four seconds, which leaves
  // only the left channel.
  const sung = (first: number) => {
    const held = { cells: cells(16, { 0: step([note(45, { length: 16 })]) }) };
    const kits = { kit1: { pad1: { ...hot, gain: first, voiceRelease: 0.3 } }, kit2: { pad2: hot } };
    const patterns = [{ tracks: { pad1: held } }, { kitId: 'kit2', tracks: { pad2: held } }] as const;
    return render(limited(project({ kits, patterns, song: [{}, { pattern: 'pat2' }] })), 4096).subarray(0, 4 * RATE);
  };
  const both = sung(1);
  // Shows that the first bar really is near the limit; otherwise staying below 1 would prove
  // nothing.
  expect(loudest(both.subarray(0, 2 * RATE))).toBeGreaterThan(0.9);
  expect(loudest(both)).toBeLessThanOrEqual(1);
  // With a gain of 0 the first kit keeps its timing but adds no sound, so this is the second kit
  // by itself.
  const alone = sung(0);
  // From 3.5 seconds on, which is 1.5 seconds into the second bar, the difference is exactly 0:
  // the first kit has rung out, and whatever held the two down together has let go completely.
  expect(loudest(both.map((x, n) => x - alone[n]).subarray(3.5 * RATE))).toBe(0);
});

test('what the readout says of a song is when it sounds, to the sample', () => {
  const hit = { padType: 'drum', osc1Type: 'square', osc1FreqEnv: 0, voiceDecay: 0.02, osc1FixedPitch: false };
  const first = { cells: cells(16, { 0: step([60]) }) };
  const document = project({
    kits: { kit1: { pad1: { ...hit, pitchMode: 'noteTranspose' }, pad2: {} } },
    patterns: [{ tracks: { pad1: first } }, { bpm: 97.3, tracks: { pad1: first } }],
    song: [
      { repeats: 2, beats: 3 },
      { pattern: 'pat2', transpose: 12 },
      { disabled: ['pad1'], beats: 1 },
      { pattern: 'pat2', beats: 1.5, bpm: 211, repeats: 3 },
    ],
  });
  const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
  player.stage(document, 1);
  const frames = player.armSong();
  const left = new Float32Array(frames);
  const told: (number | string | null)[][] = [];
  // Position and sound are read from the same player after the same 64 frames, so the readout is
  // compared with the music at many points and not just at the starts of rows.
  for (let at = 0; at < frames; at += 64) {
    player.render(left.subarray(at, at + 64), new Float32Array(64), Math.min(64, frames - at));
    const { songRow, repeat, posMs } = trailOf(player.transport);
    // The readout rounds down; it may not be a frame off the music either way.
    if (songRow) expect(posMs).toBe(Math.floor((player.transport.now * 1000) / RATE + 1e-6));
    // Only changes are kept. Arrays compare by identity, so both sides are turned into text first;
    // on the first round the left side is `undefined` and the pair goes in.
    if (songRow && `${told.at(-1)}` !== `${[songRow, repeat]}`) told.push([songRow, repeat]);
  }
  // Lengths of the seven passes in half seconds, which are beats at 120 bpm. Four beats at 97.3
  // bpm make 4.933 of them.
  const passes = [3, 3, (4 * 120) / 97.3, 1, ...[1.5, 1.5, 1.5].map((beats) => (beats * 120) / 211)];
  // Each start is the sum of the passes before it, rounded only at the end: 0, 72000, 144000, then
  // 144000 + 118396.7, which is 262397. Adding up rounded lengths would let the error grow.
  const starts = passes.map((_, pass) =>
    Math.round(passes.slice(0, pass).reduce((sum, half) => sum + half, 0) * 24000),
  );
  // Frames from the start of the first pass to its first sample that is not 0. Every later hit is
  // expected the same distance after its own start.
  const onset = left.findIndex((x) => x !== 0);
  const sounding = (at: number) => left.subarray(at + onset, at + onset + 1200);
  for (const [pass, at] of starts.entries()) {
    // The 10 milliseconds before a hit, up to its onset, have to be quiet, so a hit that came
    // early fails here. The short decay makes sure that the hit before has died away by then.
    if (pass > 0) expect(loudest(left.subarray(at - 480, at + onset))).toBeLessThan(1e-4);
    // The fourth pass is the row that disables `pad1`. In all others the hit has to be there
    // within three frames.
    const muted = pass === 3;
    if (muted) expect(loudest(sounding(at))).toBeLessThan(1e-4);
    else expect(loudest(sounding(at).subarray(0, 3))).toBeGreaterThan(1e-3);
  }
  // Counts changes of sign in 25 milliseconds. The row transposed by 12 semitones sounds an octave
  // higher, so it should cross zero about twice as often; the tolerance is half a unit, as so
  // short a stretch holds few crossings.
  const crossings = (at: number) => sounding(at).filter((x, n, all) => n > 0 && x * all[n - 1] < 0).length;
  expect(crossings(starts[2]) / crossings(starts[0])).toBeCloseTo(2, 0);
  expect(told.map((one) => one.join(' '))).toEqual([
    'row1 0',
    'row1 1',
    'row2 0',
    'row3 0',
    'row4 0',
    'row4 1',
    'row4 2',
  ]);
});

test('a tape in step repeats the very first note in time', () => {
  const pads = { pad1: { padType: 'drum', osc1Type: 'noise', voiceDecay: 0.01, delaySend: 1 } };
  const plain = project({
    kits: { kit1: pads },
    patterns: [{ bpm: 180, tracks: { pad1: { cells: cells(16, { 0: step([60]) }) } } }],
    song: [{}],
  });
  // Looked up by its length of one beat, so the test does not depend on the order of the table.
  const quarter = SYNC_DIVISIONS.findIndex(({ beats }) => beats === 1);
  const fxParams = { delayType: 'tape', delayWow: 0, delayTimeSync: 1, delayTimeSyncDiv: quarter, insertType: 'none' };
  const heard = render({ ...plain, kits: { kit1: { ...plain.kits.kit1, fxParams } } }, 512);
  // The search begins at 0.2 seconds, when the hit itself, with its decay of 0.01, is over. What
  // it finds first is the repeat.
  const after = heard.subarray(RATE / 5, RATE / 2).findIndex((x) => Math.abs(x) > 0.005) + RATE / 5;
  // A beat at 180 bpm is a third of a second, 16000 frames, and 96 frames either way are allowed.
  // A delay time still gliding towards the tempo when the first note arrives would miss this.
  expect(Math.abs(after - RATE / 3)).toBeLessThan(0.002 * RATE);
});

test('the stems of a song add up to its mix, whatever its tracks do to each other', () => {
  // Pads with the same group above 0 are meant to choke each other, here `pad2` and `pad3`.
  // Together with the ducking of `pad4` and `pad5`, this makes the sound of a track depend on
  // tracks that its stem leaves unheard.
  const drums = (choke: number) => ({ padType: 'drum', osc1FreqEnv: 0, chokeGroup: choke, voiceDecay: 0.8 });
  const ducked = { padCompEnable: 1, padCompSidechain: 'pad1', padCompThreshold: -40, padCompRatio: 20 };
  const pads = {
    pad1: { ...drums(0), delaySend: 0.4 },
    pad2: { ...drums(1), delaySend: 0.4 },
    pad3: drums(1),
    pad4: {
      padType: 'mono',
      osc1Type: 'saw',
      osc1FixedPitch: false,
      reverbSend: 0.5,
      effect2Type: 'chorus',
      ...ducked,
    },
    pad5: { padType: 'poly', osc1Type: 'square', osc1FixedPitch: false, voiceSustain: 1 },
  };
  // One step of the last track ducks under the hits of another one, which only this step names.
  const own = { enabled: true, channelLevel: true, voice: { params: { ...ducked, padCompSidechain: 'pad2' } } };
  // Steps with a chance matter here: a hit that falls in the mix but not in a stem would change
  // both the sum and the ducking. Equal seeds make them fall alike.
  const hit = (chance?: number) => step([48], chance ? { chance } : {});
  const tracks = {
    pad1: { cells: cells(16, { 0: hit(), 6: hit(50), 8: hit() }) },
    pad2: { cells: cells(16, { 2: hit(), 7: hit(), 12: hit(50) }) },
    pad3: { cells: cells(16, { 3: hit(50), 9: hit() }) },
    pad4: { cells: cells(16, { 0: step([note(40, { length: 7 })]), 8: step([note(45, { length: 7 })]) }) },
    pad5: { cells: cells(16, { 0: step([note(52, { length: 15 })], { voiceOverride: own }) }) },
  };
  // The repeats grow longer with the slower second half.
  const patterns = [150, 70].map((bpm) => ({ bpm, tracks }));
  const plain = project({ kits: { kit1: pads }, patterns, song: [{}, { pattern: 'pat2' }] });
  const document = { ...plain, kits: { kit1: { ...plain.kits.kit1, fxParams: { delayTimeSync: 1 } } } };
  // Renders exactly the armed length, without a tail. The bypass is set for the mix and the stems
  // alike, since parts can add up to their whole only if nothing bends their sum afterwards.
  const stem = (arm: (player: Player) => number) => {
    const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
    player.stage(document, 1);
    const frames = arm(player);
    player.core.setBypass(true);
    return rendered(player, frames, 4096);
  };
  const mix = stem((player) => player.armSong());
  // With null as track, each lane names the tracks at that place in every kit; here lane 0 is
  // `pad1` and lane 4 is `pad5`.
  const stems = ([0, 1, 2, 3, 4] as const).map((lane) => stem((player) => player.armStem(null, lane)));
  const sum = mix.map((_, n) => stems.reduce((all, one) => all + one[n], 0));
  // The quietest stem has to be audible too, or a lost track might go unnoticed in the sum.
  expect(Math.min(...stems.map(loudest))).toBeGreaterThan(0.02);
  // Not exactly 0, because adding the same numbers in another order rounds differently.
  expect(loudest(mix.map((x, n) => x - sum[n]))).toBeLessThan(1e-5);
  // The two ducked tracks, each armed by itself, must equal their stems to the bit, so the tracks
  // that duck them still work unheard. The comparison stays within the first second because the
  // first pattern, at 150 bpm, lasts 1.6 seconds.
  for (const lane of [3, 4] as const) {
    const alone = stem((player) => player.armPattern('pat1', `pad${lane + 1}`));
    expect(loudest(alone.subarray(0, RATE).map((x, n) => x - stems[lane][n]))).toBe(0);
  }
});

describe('live', () => {
  test('what an LFO in step with the music holds is the same in every play', () => {
    const document = project({
      kits: { kit1: { pad1: { padType: 'poly', osc1Type: 'saw', voiceSustain: 1, voiceRelease: 0.01 } } },
      patterns: [{ tracks: { pad1: { cells: cells(16, { 0: step([45]), 4: step([45]), 8: step([45]) }) } } }],
    });
    const lfos = [lfo(1, 'gain', { type: 'hold', syncToClock: true, syncDiv: '1', depth: 0.5 })];
    const { kit1 } = document.kits;
    const player = new Player(RATE, 1, 2);
    player.stage({ ...document, kits: { kit1: { ...kit1, pads: { pad1: { ...kit1.pads.pad1, lfos } } } } }, 1);
    // One player plays twice, after idling 14400 frames before the first play and 28800 before the
    // second. An LFO that ran on through the pauses, or drew its held values anew, would give
    // other levels the second time.
    const levels = [1, 2].map((play) => {
      rendered(player, 0.3 * play * RATE, 480);
      player.command(2 * play, ['transportPlay', 0, false]);
      const beats = [0, 1, 2].map(() => loudest(rendered(player, RATE / 2, 480)));
      player.command(2 * play + 1, ['transportStop']);
      return beats.map((level) => level.toFixed(2));
    });
    expect(levels[1]).toEqual(levels[0]);
    // The beats must differ among themselves; an LFO without effect would also repeat perfectly.
    expect(new Set(levels[0]).size).toBeGreaterThan(1);
  });

  test.each<[string, string]>([
    ['hold', 'gain'],
    ['continuous', 'osc1Start'],
  ])('notes on the beat meet a %s LFO in step with them at one place', (type, target) => {
    const beats = Object.fromEntries([0, 4, 8, 12].map((cell) => [cell, step([60])]));
    const document = project({
      kits: { kit1: { pad1: { padType: 'poly', osc1Type: 'pcm', osc1Sample: 'fall', osc1Start: 0.4 } } },
      patterns: [{ bpm: 97, tracks: { pad1: { cells: cells(16, beats) } } }],
    });
    const lfos = [lfo(1, target, { type, wave: 'saw', syncToClock: true, syncDiv: '1/4' })];
    const { kit1 } = document.kits;
    const kits = { kit1: { ...kit1, pads: { pad1: { ...kit1.pads.pad1, lfos } } } };
    const player = new Player(RATE, 1, 2);
    // A tone that fades evenly over a second. Where a note starts in it decides how loud the note
    // is, so an LFO on `osc1Start` can be read from the level.
    const fall = Float32Array.from({ length: RATE }, (_, n) => Math.sin(n / 10) * (1 - n / RATE));
    player.take({ kind: 'sound', hash: 'fall', sound: makeSound([fall], RATE), tables: [] });
    player.stage({ ...document, kits, samples: [{ hash: 'fall', name: 'Fall' }] }, 1);
    player.command(1, ['transportPlay', 0, false]);
    // 29690.7 frames, no whole number, so over 24 beats the notes fall at ever different places
    // within a block. An LFO sampled only at block edges would drift against them.
    const beat = (RATE * 60) / 97;
    const sound = rendered(player, Math.ceil(24 * beat), 512);
    const levels = Array.from({ length: 24 }, (_, n) => loudest(sound.subarray(n * beat + 1500, n * beat + 4500)));
    expect(Math.min(...levels)).toBeGreaterThan(0.01);
    // Notes that meet the LFO at the same phase are equally loud, within a tenth.
    expect(Math.max(...levels)).toBeLessThan(1.1 * Math.min(...levels));
  });

  test('a suspended player answers at once, and plays from the first cell when it wakes', () => {
    const player = new Player(RATE, 1, 2);
    player.stage(song, 3);
    player.command(1, ['transportPlay', 0, false]);
    player.command(2, ['setPadParamRamp', -2, 'pad1', 30, 0.5, -1]);
    // Nothing has been rendered yet. The last two numbers of the frame are the generation of the
    // staged document, 3, and the number of the newest command, 2, so the sender learns that both
    // have arrived.
    const report = player.report();
    expect(report?.frame.slice(-2)).toEqual([3, 2]);
    // Once told, the player stays quiet until something new comes or the next report is due, 800
    // frames later. Time stands still here, so neither happens.
    expect(player.report()).toBeNull();
    expect(loudest(rendered(player, 4800, 128))).toBeGreaterThan(0.05);
    expect(player.report()?.frame.at(-10)).toBe(1);
  });

  test('a kit that is left behind rings out on its own', () => {
    const kit = { pad1: { voiceRelease: 1, voiceSustain: 1, osc1FreqEnv: 0 } };
    // At 240 bpm the bar lasts one second and its last cell falls at frame 45000, so the note has
    // hardly begun when the chain moves on to the other kit.
    const ring = { pad1: { cells: cells(16, { 15: step([60]) }) } };
    const chained = { chainMode: 'chain', chainNext: 'pat2', bpm: 240 } as const;
    const player = new Player(RATE, 1, 2);
    player.stage(
      project({ kits: { kit1: kit, kit2: { pad2: {} } }, patterns: [{ ...chained, tracks: ring }, { kitId: 'kit2' }] }),
      1,
    );
    player.command(1, ['transportPlay', 0, false]);
    // The 64 frames beyond the bar put the transport safely into the second pattern.
    rendered(player, RATE + 64, 128);
    expect(player.transport.playingPattern?.id).toBe('pat2');
    // The second pattern has no notes, so this is the release of the kit left behind. The player
    // drops an unneeded kit only once it is quiet; dropping it at the change would cut the note
    // off.
    expect(loudest(rendered(player, 4800, 128))).toBeGreaterThan(0.05);
    rendered(player, 3 * RATE, 128);
    expect(loudest(rendered(player, RATE, 128))).toBeLessThan(1e-3);
  });

  test('an envelope of a MIDI track moves its controller with each note', () => {
    const document = project({
      kits: { kit1: { pad1: { padType: 'midi' } } },
      patterns: [{ tracks: { pad1: { cells: cells(16, { 0: step([note(60, { length: 4 })]) }) } } }],
    });
    const { pad1 } = document.kits.kit1.pads;
    const envs = [env(1, 'cc:74', { depth: 1, sustain: 1, release: 0.05 })];
    const kit1 = { ...document.kits.kit1, pads: { pad1: { ...pad1, envs } } };
    const player = new Player(RATE, 1, 2);
    player.stage({ ...document, kits: { kit1 } }, 1);
    player.command(1, ['transportPlay', 0, false]);
    const controller = () => player.core.value(1, CTRL_PARAM_BASES.cc + 74);
    // After a quarter of a second the note, four steps or half a second long, is still held, and
    // the envelope at full depth has taken the controller to the top.
    rendered(player, RATE / 4, 128);
    expect(controller()).toBe(127);
    // Now at 0.75 seconds, well past the end of the note and its release of 0.05.
    rendered(player, RATE / 2, 128);
    // Without a knob it rests in the middle of its scale.
    expect(controller()).toBe(63.5);
  });

  test('of presses that waited long for the stream to wake only those still held are heard', () => {
    for (const held of [true, false]) {
      const player = new Player(RATE, 1, 2);
      player.stage(song, 1);
      player.command(1, ['trigger', -1, 'pad1', 0, -1, 1, 60, false, -1, 'pat1', -1]);
      // Press and release both arrive before a single block has run, which makes the note a tap
      // that `dropWaiting` removes. Without the release, the key counts as held and stays.
      if (!held) player.command(2, ['noteOff', -1, 'pad1', 0, 60]);
      player.dropWaiting();
      expect(loudest(rendered(player, RATE / 10, 128)) > 1e-3).toBe(held);
    }
  });

  test.each(['pad1', 'pad2'] as const)(
    'of all that is played to a sleeping stream %s plays only the last key',
    (track) => {
      // Plays `line` overlapping keys to a sleeping player, then one last tap, and only then lets
      // it render. With a line of 0 the last tap is alone, which gives the sound to compare with.
      const heard = (line: number) => {
        const player = new Player(RATE, 1, 2);
        player.stage(song, 1);
        player.take({ kind: 'sleep' });
        const say = (...command: Command) => player.take({ kind: 'command', number: 1, command });
        const press = (key: number) => say('outsideNoteOn', track, key, 1, 'pat1', -1, false);
        // Under legato, with a hand on the wheel.
        for (let n = 0; n < line; n++) {
          press(48 + (n % 12));
          say('outsideBend', track, 1);
          if (n > 0) say('outsideNoteOff', track, 48 + ((n - 1) % 12));
        }
        // Lets go of the last key of the line: after 6 keys that is 53, the one pressed at n = 5.
        // With no line it names a key that was never pressed and has to do nothing.
        say('outsideNoteOff', track, 48 + ((line + 11) % 12));
        say('outsideBend', track, 0);
        // Each press on a sleeping stream first drops the taps before it. No press follows this
        // one, so it is still waiting when the stream wakes, although its key is up as well.
        press(60);
        say('outsideNoteOff', track, 60);
        return rendered(player, RATE, 128);
      };
      const last = heard(0);
      expect(loudest(last)).toBeGreaterThan(0.05);
      // The long line would also show anything that piles up per key, such as voices, bends or
      // legato left over from dropped notes.
      for (const line of [6, 3000]) expect(loudest(heard(line).map((x, n) => x - last[n]))).toBeLessThan(1e-6);
    },
  );

  test('a key tapped while the stream sleeps leaves alone what sounds', () => {
    const heard = (tapped: boolean) => {
      const player = new Player(RATE, 1, 2);
      player.stage(song, 1);
      player.command(1, ['setKbHold', true]);
      player.command(2, ['trigger', -1, 'pad2', 0, -1, 1, 60, false, -1, 'pat1', -1]);
      rendered(player, RATE / 10, 128);
      // The key is up, but keyboard hold keeps the note sounding. It has begun before the sleep,
      // so it must not be taken for a tap.
      player.command(3, ['noteOff', -1, 'pad2', 0, 60]);
      player.take({ kind: 'sleep' });
      if (tapped) {
        player.take({ kind: 'command', number: 4, command: ['outsideNoteOn', 'pad1', 48, 1, 'pat1', -1, false] });
        player.take({ kind: 'command', number: 5, command: ['outsideNoteOff', 'pad1', 48] });
        player.dropWaiting();
      }
      return rendered(player, RATE, 128);
    };
    const alone = heard(false);
    expect(loudest(alone.subarray(RATE / 2))).toBeGreaterThan(0.05);
    // Exactly 0: the dropped tap may not steal a voice, end the held note or leave a trace of its
    // own.
    expect(loudest(heard(true).map((x, n) => x - alone[n]))).toBe(0);
  });

  test('what is tried out passes as it is, and over loud music stays below full scale with it', () => {
    const tone = Float32Array.from({ length: RATE / 2 }, (_, n) => Math.sin(n / 100));
    const heard = (music: boolean) => {
      const player = new Player(RATE, 1, 2);
      player.stage(limited(project({ kits: { kit1: { pad1: hot } } })), 1);
      if (music) player.command(1, ['trigger', -1, 'pad1', 0, -1, 1, 45, false, -1, '', -1]);
      rendered(player, 4800, 128);
      // The tone starts after 4800 frames, so in the loud case the music is already up when it
      // comes in.
      player.take({ kind: 'playFile', file: { token: 1, sound: makeSound([tone], RATE), table: null } });
      return rendered(player, RATE / 4, 128);
    };
    // Auditions are added after the kits, so a limiter there neither delays nor shapes them. With
    // no music, the output has to be the file itself, to the bit.
    expect(
      loudest(
        heard(false)
          .subarray(0, RATE / 4)
          .map((x, n) => x - tone[n]),
      ),
    ).toBe(0);
    // Music and tone together could pass full scale although each alone does not. The level must
    // stay high, so turning everything far down would not do either.
    expect(loudest(heard(true))).toBeGreaterThan(0.9);
    expect(loudest(heard(true))).toBeLessThanOrEqual(1);
  });

  test("the output's meter hears the metronome", () => {
    const player = new Player(RATE, 1, 2);
    player.stage(project(), 1);
    // Track 0 is the output. A meter stays armed for half a second, 24000 frames, so it is still
    // awake after the 4800 rendered here. The clicks are mixed in before the peak is taken; a peak
    // of the kits alone would be 0 in this empty project.
    player.take({ kind: 'meter', track: 0 });
    player.command(1, ['setMetronomeConfig', true, false, 0.5, true]);
    player.command(2, ['setUiSelection', '', -1, true]);
    player.command(3, ['transportPlay', 0, false]);
    rendered(player, 4800, 128);
    const [[track, peak]] = player.report()?.peaks ?? [];
    expect([track, peak > 0.3]).toEqual([0, true]);
  });

  test('Stop silences what the sequencer plays, and a second one everything', () => {
    const player = new Player(RATE, 1, 2);
    player.stage(song, 1);
    player.command(1, ['transportPlay', 0, false]);
    rendered(player, RATE, 128);
    player.command(2, ['transportStop']);
    player.command(3, ['transportStopToTop']);
    // A tenth of a second for voices and effects to fade out, as a hard cut would click; only what
    // comes after it has to be silent.
    rendered(player, RATE / 10, 128);
    expect(loudest(rendered(player, RATE, 128))).toBeLessThan(1e-4);
  });
});
