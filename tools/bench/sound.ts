// What the sound costs: voices, effects and the whole demo on the core alone, beside the browser's own audio nodes, and
// live on the audio thread. A share of real time is that of one core; the slowest block is what clicks.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { SoundCore } from '../../host/sound/core';
import { EVENT } from '../../host/sound/events';
import { env, type LoosePad, lfo, projectOf, spectrum, Table } from '../../host/sound/fixture';
import { adsrShape, previewRender } from '../../host/sound/pictures';
import { Player, RENDER_QUALITY, RENDER_SEED } from '../../host/sound/player';
import { compileKit } from '../../host/sound/program';
import { SoundBank } from '../../host/sound/samples';
import type { ParamMap, Project } from '../../vocabulary';
import { demoStore } from '../demo/build';

declare const app: PelmatraApp;

interface Row {
  readonly name: string;
  readonly value: string;
  readonly aim: string;
}

const RATE = 48000;
/** What a browser asks of its audio thread at a time. */
const QUANTUM = 128;
const QUANTUM_MS = (QUANTUM / RATE) * 1000;

type Render = (left: Float32Array, right: Float32Array, frames: number) => void;

/** Shares of real time: on the average, and that of the slowest block in a thousand. */
interface Share {
  readonly mean: number;
  readonly slow: number;
}

/**
 * Milliseconds of work so far. Under Node they are the processor's own, so that other programs count less; a page has the
 * clock alone.
 */
function worked(): number {
  const used = globalThis.process?.cpuUsage();
  return used ? (used.user + used.system) / 1000 : performance.now();
}

function shareOf(render: Render, seconds: number): Share {
  const left = new Float32Array(QUANTUM);
  const right = new Float32Array(QUANTUM);
  const times = new Float64Array(Math.floor((seconds * RATE) / QUANTUM));
  const before = worked();
  for (let at = 0; at < times.length; at++) {
    const start = performance.now();
    render(left, right, QUANTUM);
    times[at] = performance.now() - start;
  }
  const mean = (worked() - before) / times.length / QUANTUM_MS;
  times.sort();
  return { mean, slow: times[Math.floor(times.length * 0.999)] / QUANTUM_MS };
}

/** The calmest of several runs: other programs only ever add. */
function calmest(render: Render, seconds = 1, runs = 6): Share {
  shareOf(render, 1);
  const shares = Array.from({ length: runs }, () => shareOf(render, seconds));
  return shares.reduce((best, one) => (one.mean < best.mean ? one : best));
}

const percent = (share: number): string => `${(100 * share).toFixed(1)} %`;

const POLY: ParamMap = {
  padType: 'poly',
  voiceMode: 64,
  voiceSustain: 1,
  osc1Type: 'saw',
  osc1FixedPitch: false,
  filterFreq: 3000,
};
const TWO: ParamMap = { ...POLY, osc2Type: 'square', osc2FixedPitch: false, osc2Fine: 7, osc2Gain: 0.5 };
const STEEP: ParamMap = { ...TWO, filterType: 'lowpass24' };
const MODULATED: LoosePad = { params: STEEP, envs: [env(1, 'filterFreq')], lfos: [lfo(2, 'osc1Fine')] };

/** Held notes on one track. */
function held(pad: LoosePad, voices: number): Render {
  const table = new Table([pad]);
  for (let voice = 0; voice < voices; voice++) table.note(1, 0, 36 + voice * 0.7);
  return (left, right, frames) => table.core.render(left, right, frames);
}

/** 64 plain voices as a share of real time, with the track, the buses and the kit they play through. */
const plainVoices = (): number => calmest(held({ params: POLY }, 64)).mean;

/**
 * The voices alone: what they cost over a single one, since the browser's own nodes play through nothing either. Runs in
 * a page, beside them.
 */
export const bareVoices = (): number => ((plainVoices() - calmest(held({ params: POLY }, 1)).mean) * 64) / 63;

/** What a kit's own effects add to one voice that reaches all of them. */
function kitChain(): number {
  const document = projectOf([{ params: { ...POLY, reverbSend: 0.5, delaySend: 0.5 } }]);
  const fx = {
    reverbType: 'hall',
    delayType: 'pingPong',
    insertType: 'compressor',
    insert2Type: 'chorus',
    limiterOn: 1,
  };
  const cost = (fxParams: ParamMap) => {
    const core = new SoundCore(RATE, 7, 2);
    const program = compileKit({ ...document, kits: { kit1: { ...document.kits.kit1, fxParams } } }, 'kit1');
    if (program) core.stageKit(program);
    core.post(0, EVENT.noteOn, 1, 1, 48, 0.8);
    return calmest((left, right, frames) => core.render(left, right, frames)).mean;
  };
  return cost(fx) - calmest(held({ params: POLY }, 1)).mean;
}

/** Levels fall below what a number can hold on the way: that must not cost time. */
function decay(): string {
  const long = { reverbDecay: 60, insertType: 'none' };
  const document = projectOf([{ params: { ...POLY, voiceRelease: 10, reverbSend: 1 } }]);
  const core = new SoundCore(RATE, 7, 2);
  const program = compileKit({ ...document, kits: { kit1: { ...document.kits.kit1, fxParams: long } } }, 'kit1');
  if (program) core.stageKit(program);
  core.post(0, EVENT.noteOn, 1, 1, 48, 0.8);
  core.post(RATE / 2, EVENT.noteOff, 1, 1);
  const render: Render = (left, right, frames) => core.render(left, right, frames);
  const tens = Array.from({ length: 6 }, () => shareOf(render, 10).mean);
  return `${(tens[5] / tens[0]).toFixed(2)} times`;
}

function playing(project: Project): Player {
  const player = new Player(RATE, 1, 2);
  player.stage(project, 1);
  player.command(1, ['transportPlay', 0, false]);
  return player;
}

/** A knob turned on one track while all play: the slowest block that takes an edit in. */
function staging(): number {
  const store = demoStore();
  const player = playing(store.project);
  const [pad] = Object.values(store.project.kits)[0].order;
  const left = new Float32Array(QUANTUM);
  let slowest = 0;
  for (let turn = 0; turn < 200; turn++) {
    store.applyEdit(JSON.stringify({ op: 'setKitParam', pad, name: 'gain', value: turn / 200 }));
    const start = performance.now();
    player.stage(store.project, turn + 2);
    player.render(left, left, QUANTUM);
    if (turn > 50) slowest = Math.max(slowest, performance.now() - start);
    for (let more = 0; more < 10; more++) player.render(left, left, QUANTUM);
  }
  return slowest / QUANTUM_MS;
}

/** Bytes for each second of playing: what was thrown away, and what stayed. */
function memory(project: Project): { readonly garbage: number; readonly kept: number } {
  const player = playing(project);
  const second = () => {
    const left = new Float32Array(QUANTUM);
    for (let at = 0; at < RATE; at += QUANTUM) player.render(left, left, QUANTUM);
  };
  const used = () => process.memoryUsage().heapUsed;
  const SECONDS = 60;
  for (let warm = 0; warm < 20; warm++) second();
  globalThis.gc?.();
  const before = used();
  let garbage = 0;
  for (let at = 0; at < SECONDS; at++) {
    const start = used();
    second();
    garbage += Math.max(0, used() - start);
  }
  globalThis.gc?.();
  return { garbage: garbage / SECONDS, kept: (used() - before) / SECONDS };
}

/** How many times faster than it plays the demo renders, at full quality. */
function offline(project: Project): number {
  const player = new Player(RATE, RENDER_SEED, RENDER_QUALITY);
  player.stage(project, 1);
  const left = new Float32Array(4096);
  const right = new Float32Array(4096);
  const speeds = [0, 1, 2].flatMap(() =>
    project.patterns.map(({ id }) => {
      const frames = player.armPattern(id, null);
      const start = worked();
      for (let at = 0; at < frames; at += left.length) player.render(left, right, left.length);
      return ((frames / RATE) * 1000) / (worked() - start);
    }),
  );
  return Math.max(...speeds);
}

/** The strongest tone of a high saw that belongs to none of its partials, in decibels below the strongest that does. */
function alias(): number {
  const size = 16384;
  const place = 1707;
  const saw: ParamMap = {
    padType: 'mono',
    pitchMode: 'fixed',
    osc1Type: 'saw',
    osc1Freq: (RATE * place) / size,
    filterType: 'disable',
    voiceSustain: 1,
  };
  const levels = spectrum(new Table([{ params: saw }]).note(1, 0, 60).render(40000), 16000);
  const isPartial = (at: number) => Math.abs(at - place * Math.round(at / place)) < 8;
  return Math.max(...levels.filter((_, at) => !isPartial(at))) - Math.max(...levels);
}

function median(run: () => unknown, runs = 15): number {
  const times = Array.from({ length: runs }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return times.sort((one, other) => one - other)[runs >> 1];
}

/** On the core alone, under Node. */
export async function benchSound(): Promise<Row[]> {
  const { project } = demoStore();
  const player = playing(project);
  const demo = calmest((left, right, frames) => player.render(left, right, frames), 8, 3);
  const { garbage, kept } = memory(project);
  const kit = Object.values(project.kits)[0];
  const picture = { project, track: kit.order[0], rate: RATE, note: 60, velocity: 0.8, tempo: 120 };
  const bytes = (count: number) => `${Math.round(count)} bytes a second`;
  const unison = { params: { ...POLY, unisonCount: 8 } };
  const core = (name: string, value: number, aim: string): Row => ({ name, value: percent(value), aim });
  return [
    core('the demo playing', demo.mean, '15 % of a core'),
    core('its slowest block in a thousand', demo.slow, 'below 70 % of its time'),
    core('64 voices: oscillator, 12 dB filter, envelope', plainVoices(), ''),
    core('24 voices: two oscillators, 24 dB filter, two modulators', calmest(held(MODULATED, 24)).mean, '10 %'),
    core('64 of them', calmest(held(MODULATED, 64)).mean, 'under 50 %'),
    core('64 voices: two oscillators, 12 dB filter', calmest(held({ params: TWO }, 64)).mean, '15 %'),
    core('8 voices of 8 unison copies', calmest(held(unison, 8)).mean, '10 %'),
    core('kit effects: both buses, two inserts, limiter', kitChain(), '4 %'),
    core('the slowest block that takes in an edit', staging(), 'below 100 %'),
    { name: 'last 10 s of a decay of 60 against the first', value: decay(), aim: 'at most 1' },
    { name: 'memory thrown away while the demo plays', value: bytes(garbage), aim: 'next to 0' },
    { name: 'memory that stays', value: bytes(kept), aim: '0' },
    {
      name: 'the demo offline, full quality',
      value: `${offline(project).toFixed(1)} times real time`,
      aim: '8, better 12',
    },
    {
      name: 'picture of a note',
      value: `${median(() => previewRender({ ...picture, sounds: new SoundBank() })).toFixed(0)} ms`,
      aim: '200 ms',
    },
    {
      name: 'picture of an envelope',
      value: `${median(() => adsrShape(0.1, 0.2, 0.5, 1, 0.5)).toFixed(2)} ms`,
      aim: '1 ms',
    },
    { name: 'strongest alias of a saw at 5 kHz', value: `${alias().toFixed(0)} dB`, aim: 'below -80 dB' },
  ];
}

/** The same plain voices of the browser's own nodes, and of ours in that browser; `code` is this module's own text. */
export async function benchBesideNodes(page: Page, code: string): Promise<Row[]> {
  const { native, ours } = await page.evaluate(async (code) => {
    const SECONDS = 4;
    const render = async () => {
      const context = new OfflineAudioContext(2, 48000 * SECONDS, 48000);
      for (let voice = 0; voice < 64; voice++) {
        const frequency = 65.4 * 2 ** ((voice * 0.7) / 12);
        const oscillator = new OscillatorNode(context, { type: 'sawtooth', frequency });
        const envelope = new GainNode(context, { gain: 0 });
        envelope.gain.linearRampToValueAtTime(0.01, 0.01);
        oscillator.connect(new BiquadFilterNode(context, { frequency: 3000 })).connect(envelope);
        envelope.connect(context.destination);
        oscillator.start();
      }
      const start = performance.now();
      await context.startRendering();
      return (performance.now() - start) / 1000 / SECONDS;
    };
    const url = URL.createObjectURL(new Blob([code], { type: 'text/javascript' }));
    const { bareVoices } = await import(url);
    let native = Number.POSITIVE_INFINITY;
    let ours = Number.POSITIVE_INFINITY;
    for (let run = 0; run < 3; run++) {
      for (let again = 0; again < 3; again++) native = Math.min(native, await render());
      ours = Math.min(ours, bareVoices());
    }
    return { native, ours };
  }, code);
  return [
    { name: "64 plain voices of the browser's own nodes", value: percent(native), aim: '' },
    { name: '64 of ours in that browser, without the kit around them', value: percent(ours), aim: '' },
    { name: 'ours against the nodes', value: `${(ours / native).toFixed(2)} times`, aim: 'at most 0.5' },
  ];
}

/** The demo live on the audio thread of an open page. */
export async function benchLive(page: Page): Promise<Row[]> {
  const { load, worst, gaps } = await page.evaluate(async () => {
    const ask = () =>
      new Promise<{ load: number; worst: number; gaps: number }>((done) =>
        app.engine.getStats(({ cpuPct, worstBlockUs, xrunCount }) =>
          done({ load: cpuPct ?? 0, worst: (worstBlockUs ?? 0) / 1000, gaps: xrunCount ?? 0 }),
        ),
      );
    const before = await ask();
    app.engine.transportPlay(0, false);
    const seconds: (typeof before)[] = [];
    for (let second = 0; second < 10; second++) {
      await new Promise((next) => setTimeout(next, 1000));
      seconds.push(await ask());
    }
    app.engine.transportStop();
    // The first seconds compile.
    const settled = seconds.slice(2);
    return {
      load: settled.reduce((sum, one) => sum + one.load, 0) / settled.length,
      worst: Math.max(...settled.map((one) => one.worst)),
      gaps: seconds[9].gaps - before.gaps,
    };
  });
  return [
    { name: 'the demo live on the audio thread', value: `${load.toFixed(0)} %`, aim: '15 % of a core' },
    { name: 'its slowest block', value: `${worst.toFixed(0)} ms`, aim: '' },
    { name: 'gaps in 10 s', value: String(gaps), aim: '0' },
  ];
}
