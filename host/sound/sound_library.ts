/**
 * The device's sounds made ready to be played, in steps that let shorter work through: for the audio thread, and for all
 * that is rendered away from it. Nothing is built before something asks for it.
 */
import type { Project } from '../../vocabulary/index';
import { askedSounds } from './asked_sounds';
import { log2 } from './maths';
import { listening, type Onset } from './onsets';
import { BYTES_PER_SAMPLE, decodedPcm, orSilence } from './pcm';
import {
  isTableLong,
  makingSound,
  makingWavetable,
  paddedChannel,
  SOUND_PAD,
  type Sound,
  type SoundBank,
  type Wavetable,
} from './samples';
import type { Bytes } from './sound_file';
import { type AudioShape, piecesOf } from './taken_sound';
import { drawing, type Waveform } from './waveform';

export interface BuiltSound {
  /** Null where only tables are asked for. */
  readonly sound: Sound | null;
  readonly tables: readonly { readonly frame: number; readonly table: Wavetable | null }[];
  readonly waveform: Waveform;
  readonly onsets: readonly Onset[];
}

/** Where a sound is kept. */
export interface Source {
  readonly shape: AudioShape;
  readonly audio: Bytes;
}

const PIECE_FRAMES = 2 ** 17;
/** Bytes of ready sounds that stay for the next render. */
const ROOM = 2 ** 26;

/** Lets what was asked meanwhile have its turn. What it throws ends the work. */
export type Rest = () => Promise<void>;

export class SoundLibrary {
  private readonly sources = new Map<string, Source>();
  /** Ready, or about to be; what was used last stands last. */
  private readonly ready = new Map<
    string,
    { readonly bytes: number; readonly made: Promise<Sound | Wavetable | null> }
  >();

  constructor(private readonly rest: Rest) {}

  /** Tells where a sound is kept, or with null that nobody will ask for it. */
  offer(hash: string, source: Source | null): void {
    if (source) this.sources.set(hash, source);
    else this.sources.delete(hash);
  }

  /** A build of its own for the audio thread, to which it moves. `cycles` are as in `askedSounds`. */
  async build({ shape, audio }: Source, cycles: readonly number[]): Promise<BuiltSound> {
    const sound = await this.load({ shape, audio });
    const waveform = await this.run(drawing(sound));
    const onsets = await this.run(listening(sound));
    const tables = [];
    for (const frame of cycles) {
      if (frame > 0) tables.push({ frame, table: await this.run(makingWavetable(sound, frame)) });
    }
    return { sound: cycles.includes(0) ? sound : null, tables, waveform, onsets };
  }

  /** A sound that is played at its own speed: at most a high rate has to come down. */
  hear(source: Source, rest: Rest): Promise<Sound> {
    return this.load(source, 1 + Math.max(0, Math.ceil(log2(source.shape.rate / 48000))), rest);
  }

  /** Null when it is too long for a table. */
  async hearTable(source: Source, cycle: number, rest: Rest): Promise<Wavetable | null> {
    const { channels, frames } = source.shape;
    if (isTableLong(channels, frames)) return null;
    return this.run(makingWavetable(await this.load(source, 1, rest), cycle), rest);
  }

  /** Puts everything that a project plays into its bank. */
  async fill(bank: SoundBank, project: Project): Promise<void> {
    for (const [hash, cycles] of askedSounds(project)) {
      const source = this.sources.get(hash);
      if (!source) continue;
      for (const cycle of cycles) {
        if (cycle === 0) bank.put(hash, await this.sound(hash, source));
        else bank.putTable(hash, cycle, await this.table(hash, source, cycle));
      }
    }
  }

  private sound(hash: string, source: Source): Promise<Sound> {
    return this.kept(hash, bytesOf(source), () => this.load(source)) as Promise<Sound>;
  }

  private table(hash: string, source: Source, cycle: number): Promise<Wavetable | null> {
    const make = async () => this.run(makingWavetable(await this.sound(hash, source), cycle));
    return this.kept(`${hash}:${cycle}`, 4 * bytesOf(source), make) as Promise<Wavetable | null>;
  }

  private kept(key: string, bytes: number, make: () => Promise<Sound | Wavetable | null>) {
    const { ready } = this;
    const known = ready.get(key) ?? { bytes, made: make() };
    ready.delete(key);
    ready.set(key, known);
    known.made.catch(() => ready.delete(key));
    let room = ROOM;
    for (const [old, { bytes }] of [...ready].reverse()) {
      room -= bytes;
      if (room < 0) ready.delete(old);
    }
    return known.made;
  }

  private async load({ shape, audio }: Source, copies?: number, rest = this.rest): Promise<Sound> {
    const { rate, channels, frames, format } = shape;
    const sides = Array.from({ length: Math.min(2, channels) }, () => paddedChannel(frames));
    let at = SOUND_PAD;
    for await (const piece of piecesOf(audio, PIECE_FRAMES * channels * BYTES_PER_SAMPLE[format])) {
      const samples = decodedPcm(piece, format);
      const count = samples.length / channels;
      sides.forEach((side, channel) => {
        for (let i = 0, k = channel; i < count; i++, k += channels) {
          side[at + i] = orSilence(samples[k]);
        }
      });
      at += count;
      await rest();
    }
    return this.run(makingSound(sides, rate, copies), rest);
  }

  private async run<T>(work: Generator<void, T>, rest = this.rest): Promise<T> {
    for (;;) {
      const { done, value } = work.next();
      if (done) return value;
      await rest();
    }
  }
}

/** Of a sound with its copies at lower rates. */
const bytesOf = ({ shape: { frames, channels } }: Source): number => 8 * frames * channels;
