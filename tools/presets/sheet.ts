/** What each packaged sound is like, in numbers that stand beside each other: nothing is judged alone. */
import { cpuUsage } from 'node:process';
import { LOUDNESS_RATE as RATE } from '../../host/sound/loudness';
import { Player, RENDER_SEED } from '../../host/sound/player';
import { SoundBank } from '../../host/sound/samples';
import { renderSolo, soloProgram } from '../../host/sound/solo';
import { SoundLibrary } from '../../host/sound/sound_library';
import { loudness } from '../demo/loudness';
import { centreOf, spectrum } from '../ears';
import { type Voice, type VoiceStore, voiceStore } from './voice';
import { VOICES } from './voices';

/** Headroom while the phrase is rendered, so that nothing bends on its way to the meter. */
const HEADROOM = 0.1;
const PHRASE = 2.5 * RATE;
const GATE = 0.5 * RATE;
const LONGEST = 6 * RATE;
const LISTENED = 5 * RATE;

interface Sides {
  readonly left: Float32Array;
  readonly right: Float32Array;
}

interface Row extends Sides {
  readonly name: string;
  readonly lufs: number;
  readonly peakDb: number;
  readonly seconds: number;
  readonly hertz: number;
  readonly width: number;
  readonly cost: number;
}

async function readySounds({ store, sounds }: VoiceStore, bank: SoundBank): Promise<SoundBank> {
  const library = new SoundLibrary(async () => {});
  for (const { hash } of store.project.samples) {
    const shape = await sounds.entry(hash);
    const audio = await sounds.audio(hash);
    if (shape && audio) library.offer(hash, { shape, audio });
  }
  await library.fill(bank, store.project);
  return bank;
}

const peakOf = ({ left, right }: Sides) =>
  left.reduce((most, x, at) => Math.max(most, Math.abs(x), Math.abs(right[at])), 1e-9);

/** The phrase that the app plays to let a voice be heard, without a kit's effects. */
async function phrase(made: VoiceStore): Promise<Sides> {
  const { store, track } = made;
  const [{ id: kitId }] = store.project.kitIndex;
  for (const [name, value] of Object.entries({ limiterOn: 0, masterGain: HEADROOM })) {
    store.applyEdit(JSON.stringify({ op: 'setKitFxParam', kitId, name, value }));
  }
  const player = new Player(RATE, RENDER_SEED, 1);
  await readySounds(made, player.core.sounds);
  player.stage(store.project, 1);
  player.command(1, ['auditionVoice', track, -1]);
  const left = new Float32Array(PHRASE);
  const right = new Float32Array(PHRASE);
  player.render(left, right, PHRASE);
  return { left: left.map((x) => x / HEADROOM), right: right.map((x) => x / HEADROOM) };
}

/** One note, as loud as it can be played. */
export async function noteOf(made: VoiceStore, note: number, velocity = 1): Promise<Sides & { readonly cost: number }> {
  const { store, track } = made;
  const program = soloProgram(store.project, track, {});
  if (!program) throw new Error('The voice has no track');
  const sounds = await readySounds(made, new SoundBank());
  const asked = { project: store.project, track, rate: RATE, note, velocity, tempo: 120, sounds };
  // Other work on the machine only ever adds to the time.
  let cost = Number.POSITIVE_INFINITY;
  let heard = renderSolo(program, asked, GATE, LONGEST, null);
  for (let left = LISTENED; left > 0; left -= heard.frames) {
    const began = cpuUsage();
    heard = renderSolo(program, asked, GATE, LONGEST, null);
    const { user, system } = cpuUsage(began);
    cost = Math.min(cost, ((user + system) * RATE) / 1e6 / heard.frames);
  }
  const { left, right, frames } = heard;
  return { left: left.subarray(0, frames), right: right.subarray(0, frames), cost };
}

async function rowOf(name: string, voice: Voice): Promise<Row> {
  const made = await voiceStore(voice);
  const { left, right } = await phrase(made);
  const note = await noteOf(made, voice.machine === 'mono' ? 48 : 60);
  const peak = peakOf(note);
  const last = note.left.findLastIndex((x, at) => Math.max(Math.abs(x), Math.abs(note.right[at])) > peak / 1000);
  let middle = 1e-12;
  let side = 0;
  left.forEach((x, at) => {
    middle += (x + right[at]) ** 2;
    side += (x - right[at]) ** 2;
  });
  return {
    name,
    left,
    right,
    lufs: loudness(left, right),
    peakDb: 20 * Math.log10(Math.max(peak, peakOf({ left, right }))),
    seconds: last / RATE,
    hertz: centreOf(spectrum(left), RATE),
    width: Math.sqrt(side / (side + middle)),
    cost: note.cost,
  };
}

const line = ({ name, lufs, peakDb, seconds, hertz, width, cost }: Row) =>
  [
    name.padEnd(34),
    `${lufs.toFixed(1).padStart(6)} LUFS`,
    `${peakDb.toFixed(1).padStart(6)} dB`,
    `${seconds.toFixed(2).padStart(5)} s`,
    `${hertz.toFixed(0).padStart(6)} Hz`,
    `${(100 * width).toFixed(0).padStart(3)} % wide`,
    `${(100 * cost).toFixed(1).padStart(5)} % of a core`,
  ].join('  ');

export async function printSheet(wanted = ''): Promise<Row[]> {
  const rows = [];
  for (const [folder, list] of Object.entries(VOICES)) {
    for (const voice of list) {
      const name = `${folder}/${voice.voice}`;
      if (!name.toLowerCase().includes(wanted.toLowerCase())) continue;
      const row = await rowOf(name, voice);
      rows.push(row);
      console.log(line(row));
    }
  }
  return rows;
}
