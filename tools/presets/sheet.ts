/** What each packaged sound is like, in numbers that stand beside each other: nothing is judged alone. */
import { cpuUsage } from 'node:process';
import type { SoundStore } from '../../host/engine/sounds/sound_store';
import { tools } from '../../host/render/tools';
import { LOUDNESS_RATE as RATE } from '../../host/sound/loudness';
import { decodedPcm } from '../../host/sound/pcm';
import { Player, RENDER_SEED } from '../../host/sound/player';
import { SoundBank } from '../../host/sound/samples';
import { renderSolo, soloProgram } from '../../host/sound/solo';
import { SoundLibrary } from '../../host/sound/sound_library';
import { takenSound } from '../../host/sound/taken_sound';
import type { Project } from '../../vocabulary';
import { demoStore } from '../demo/build';
import { KIT } from '../demo/kit';
import { listen } from '../demo/listen';
import { loudness } from '../demo/loudness';
import { centreOf, spectrum } from '../ears';
import { drumSamples } from './drum_samples';
import { FOUNDRY } from './foundry';
import { type Voice, type VoiceStore, voiceStore } from './voice';
import { VOICES } from './voices';
import { wavetables } from './wavetables';

/** Headroom while the phrase is rendered, so that nothing bends on its way to the meter. */
const HEADROOM = 0.1;
const PHRASE = 2.5 * RATE;
/** What swells for longer than this many seconds has not arrived when the phrase is over: it is heard on held keys. */
const SLOW = 0.2;
const HELD = 5 * RATE;
const GATE = 0.5 * RATE;
const LONGEST = 6 * RATE;
const PRESSES = 12;
/** Frames that are rendered to find out what one note costs. */
const TIMED = 5 * RATE;

interface Heard {
  readonly left: Float32Array;
  readonly right: Float32Array;
}

interface Row {
  readonly lufs: number;
  readonly peakDb: number;
  readonly seconds?: number;
  /** Half of the power lies above it. */
  readonly hertz?: number;
  /** Share of what differs between the sides. */
  readonly width?: number;
  /** Decibels between the softest and the loudest of several equal presses. */
  readonly apart?: number;
  /** Of a core, for each note that sounds. */
  readonly cost?: number;
}

function peakOf({ left, right }: Heard): number {
  let peak = 1e-9;
  for (let at = 0; at < left.length; at++) peak = Math.max(peak, Math.abs(left[at]), Math.abs(right[at]));
  return peak;
}

const inDb = (gain: number) => 20 * Math.log10(gain);

function secondsOf({ left, right }: Heard, rate: number): number {
  const floor = peakOf({ left, right }) / 1000;
  return left.findLastIndex((x, at) => Math.max(Math.abs(x), Math.abs(right[at])) > floor) / rate;
}

function widthOf({ left, right }: Heard): number {
  let middle = 1e-12;
  let side = 0;
  for (let at = 0; at < left.length; at++) {
    middle += (left[at] + right[at]) ** 2;
    side += (left[at] - right[at]) ** 2;
  }
  return Math.sqrt(side / (side + middle));
}

/** Makes ready what the project's oscillators play. */
async function fill(bank: SoundBank, project: Project, sounds: SoundStore): Promise<SoundBank> {
  const library = new SoundLibrary(async () => {});
  for (const { hash } of project.samples) {
    const shape = await sounds.entry(hash);
    const audio = await sounds.audio(hash);
    if (shape && audio) library.offer(hash, { shape, audio });
  }
  await library.fill(bank, project);
  return bank;
}

/** The phrase that the app plays to let a voice be heard, or a chord for one that swells, without a kit's effects. */
async function played({ machine, params }: Voice, { store, track, sounds }: VoiceStore): Promise<Heard> {
  const [{ id: kitId }] = store.project.kitIndex;
  for (const [name, value] of Object.entries({ limiterOn: 0, masterGain: HEADROOM })) {
    store.applyEdit(JSON.stringify({ op: 'setKitFxParam', kitId, name, value }));
  }
  const player = new Player(RATE, RENDER_SEED, 1);
  await fill(player.core.sounds, store.project, sounds);
  player.stage(store.project, 1);
  const holds = Number(params.voiceAttack) > SLOW;
  if (!holds) player.command(1, ['auditionVoice', track, -1]);
  else {
    for (const note of machine === 'mono' ? [48] : [57, 60, 64]) {
      player.command(1, ['trigger', -1, track, 0, -1, 0.8, note, false, -1, '', -1]);
    }
  }
  const left = new Float32Array(holds ? HELD : PHRASE);
  const right = new Float32Array(left.length);
  player.render(left, right, left.length);
  return { left: left.map((x) => x / HEADROOM), right: right.map((x) => x / HEADROOM) };
}

/** What runs free, and noise that is drawn anew, may move a voice, but not so far that a press goes missing. */
export async function pressesApart({ machine, params }: Voice, made: VoiceStore): Promise<number> {
  const { store, track, sounds } = made;
  const player = new Player(RATE, RENDER_SEED, 1);
  await fill(player.core.sounds, store.project, sounds);
  player.stage(store.project, 1);
  const note = machine === 'mono' ? 48 : 60;
  const held = new Float32Array(Number(params.voiceAttack) > SLOW ? RATE : RATE / 4);
  const levels = Array.from({ length: PRESSES }, (_, press) => {
    player.command(2 * press + 1, ['trigger', -1, track, 0, -1, 0.8, note, false, -1, '', -1]);
    const right = held.slice();
    player.render(held, right, held.length);
    player.command(2 * press + 2, ['noteOff', -1, track, 0, note]);
    const rest = new Float32Array(RATE / 2 + 997 * press);
    player.render(rest, rest.slice(), rest.length);
    return inDb(Math.hypot(...[held, right].map((side) => Math.sqrt(side.reduce((sum, x) => sum + x * x, 1e-12)))));
  });
  return Math.max(...levels) - Math.min(...levels);
}

/** One note, as loud as it can be played. */
async function loudNote({ store, track, sounds }: VoiceStore, note: number): Promise<Heard & { cost: number }> {
  const { project } = store;
  const program = soloProgram(project, track, {});
  if (!program) throw new Error('The voice has no track');
  const bank = await fill(new SoundBank(), project, sounds);
  const asked = { project, track, rate: RATE, note, velocity: 1, tempo: 120, sounds: bank };
  const render = () => renderSolo(program, asked, GATE, LONGEST, null);
  const { left, right, frames } = render();
  // Other work on the machine only ever adds to the time, so the shortest is the truest.
  let cost = Number.POSITIVE_INFINITY;
  for (let timed = 0; timed < TIMED; timed += frames) {
    const began = cpuUsage();
    render();
    const { user, system } = cpuUsage(began);
    cost = Math.min(cost, ((user + system) * RATE) / 1e6 / frames);
  }
  return { left: left.subarray(0, frames), right: right.subarray(0, frames), cost };
}

async function voiceRow(voice: Voice): Promise<Row> {
  const made = await voiceStore(voice);
  const heard = await played(voice, made);
  const note = await loudNote(made, voice.machine === 'mono' ? 48 : 60);
  return {
    lufs: loudness(heard.left, heard.right),
    peakDb: inDb(Math.max(peakOf(note), peakOf(heard))),
    seconds: secondsOf(note, RATE),
    hertz: centreOf(spectrum(heard.left), RATE),
    width: widthOf(heard),
    apart: await pressesApart(voice, await voiceStore(voice)),
    cost: note.cost,
  };
}

async function sampleRow(file: Uint8Array): Promise<Row> {
  const sound = await takenSound(new Blob([Uint8Array.from(file)]), tools);
  if (typeof sound === 'string') throw new Error(`A packaged sound is ${sound}`);
  const { rate, channels, frames, format } = sound.shape;
  const samples = decodedPcm(new Uint8Array(await sound.audio.arrayBuffer()), format);
  const side = (at: number) => Float32Array.from({ length: frames }, (_, n) => samples[n * channels + at]);
  const heard = { left: side(0), right: side(channels - 1) };
  // Short sounds are measured in a second of their own, which gives windows and meters their length.
  const padded = [heard.left, heard.right].map((one) => {
    const second = new Float32Array(Math.max(rate, frames));
    second.set(one);
    return second;
  });
  return {
    lufs: loudness(padded[0], padded[1]),
    peakDb: inDb(peakOf(heard)),
    seconds: secondsOf(heard, rate),
    hertz: centreOf(spectrum(padded[0]), rate),
    width: widthOf(heard),
  };
}

/** A bare voice that goes through a wavetable from its first cycle to its last. */
const through = (table: string): Voice => ({
  voice: table,
  machine: 'mono',
  tables: { 1: table },
  params: { osc1Type: 'wavetable', gain: 0.3 },
  envs: [{ target: 'osc1Scan', depth: 1, attack: 0.4, sustain: 1 }],
});

const figure = (value: number | undefined, digits: number, unit: string, room: number) =>
  (value === undefined ? '' : `${value.toFixed(digits)} ${unit}`).padStart(room);

const line = (name: string, { lufs, peakDb, seconds, hertz, width, apart, cost }: Row) =>
  name.padEnd(34) +
  figure(lufs, 1, 'LUFS', 11) +
  figure(peakDb, 1, 'dB', 10) +
  figure(seconds, 2, 's', 8) +
  figure(hertz, 0, 'Hz', 10) +
  figure(width && 100 * width, 0, '% wide', 11) +
  figure(apart, 1, 'dB apart', 14) +
  figure(cost && 100 * cost, 1, '% of a core', 17);

/** Of every preset whose path has the wanted word in it. */
export async function printSheet(wanted = ''): Promise<void> {
  const print = async (name: string, row: () => Row | Promise<Row>) => {
    if (name.toLowerCase().includes(wanted.toLowerCase())) console.log(line(name, await row()));
  };
  for (const kit of [KIT, FOUNDRY]) await print(`Kits/${kit.name}`, () => listen(demoStore(kit).project, 16));
  for (const [folder, list] of Object.entries(VOICES)) {
    for (const voice of list) await print(`${folder}/${voice.voice}`, () => voiceRow(voice));
  }
  for (const { name, make } of drumSamples) {
    await print(name.replace('Samples/', '').replace('.wav', ''), async () => sampleRow(await make()));
  }
  for (const { name } of wavetables) {
    const path = name.replace('.wav', '');
    await print(path, () => voiceRow(through(path.replace('Wavetables/', ''))));
  }
}
