/**
 * What is rendered away from the ear: pictures of a sound, its level, and whole music for exports, one render at a time.
 * The render worker runs it; between two chunks of music it listens, so that a short job or a cancel gets through.
 */
import type { PatternId, Project, TrackId } from '../../vocabulary/index';
import type { FileAudition } from './auditions';
import { measureVoiceLevel } from './measure';
import { previewOscs, previewRender } from './pictures';
import { type Played, playedBy } from './played';
import { Player, RENDER_QUALITY, RENDER_SEED } from './player';
import { SoundBank } from './samples';
import type { SoloNote } from './solo';
import type { Bytes, SoundTrouble } from './sound_file';
import { type BuiltSound, SoundLibrary, type Source } from './sound_library';
import { keptSound, type TakenSound, type Tools, takenSound } from './taken_sound';

/** Frames between two looks at what else is asked. */
const CHUNK = 4096;

/** Frames, about six minutes: nobody listens to more before picking a file, and hours of music would fill the memory. */
const HEARING = 2 ** 24;

export type AskedNote = Omit<SoloNote, 'sounds'>;

export interface Stretch {
  readonly left: Float32Array<ArrayBuffer>;
  readonly right: Float32Array<ArrayBuffer>;
  /** Frames up to the last that is not silence. */
  readonly heard: number;
  /** Nothing rings on behind it. */
  readonly quiet: boolean;
}

/** Half a step of 16 bits. */
const SILENCE = 2 ** -16;

function heardOf(left: Float32Array, right: Float32Array): number {
  let at = left.length;
  while (at > 0 && Math.abs(left[at - 1]) < SILENCE && Math.abs(right[at - 1]) < SILENCE) at--;
  return at;
}

export class Studio {
  private readonly library: SoundLibrary;
  private player: Player | null = null;
  private cancelled = false;
  /** Files that were asked to be heard: only the last one is still wanted. */
  private hearings = 0;

  /** `listen` answers once everything that was asked meanwhile has been begun. */
  constructor(
    private readonly listen: () => Promise<void>,
    private readonly tools: Tools,
  ) {
    this.library = new SoundLibrary(listen);
  }

  // Sounds

  takeSound(file: Bytes): Promise<TakenSound | SoundTrouble> {
    return takenSound(file, this.tools);
  }

  /** Tells where a sound is kept, null for one that is asked for no more: renders and pictures take it from there. */
  offerSound(hash: string, source: Source | null): void {
    this.library.offer(hash, source);
  }

  buildSound(source: Source, cycles: readonly number[]): Promise<BuiltSound> {
    return this.library.build(source, cycles);
  }

  /** A file to be heard outside the project, at a cycle as the wavetable that it would be there. */
  async hearFile(file: Bytes, cycle: number): Promise<Omit<FileAudition, 'token'> | SoundTrouble | 'tooLong'> {
    const mine = ++this.hearings;
    const rest = async () => {
      await this.listen();
      if (mine !== this.hearings) throw new Error('Nobody waits for this file any more.');
    };
    const read = await keptSound(file, this.tools.joined, { rest, most: HEARING });
    if (typeof read === 'string') return read;
    if (cycle === 0) return { sound: await this.library.hear(read, rest), table: null };
    const table = await this.library.hearTable(read, read.cycle ?? cycle, rest);
    return table ? { sound: null, table } : 'tooLong';
  }

  /** Ends the work on a file that nobody wants to hear any more. */
  endHearing(): void {
    this.hearings++;
  }

  private async soundsOf(project: Project): Promise<SoundBank> {
    const bank = new SoundBank();
    await this.library.fill(bank, project);
    return bank;
  }

  // Pictures and levels

  async previewRender(note: AskedNote): Promise<Float32Array> {
    return previewRender({ ...note, sounds: await this.soundsOf(note.project) });
  }

  async previewOscs(note: AskedNote): Promise<Float32Array> {
    return previewOscs({ ...note, sounds: await this.soundsOf(note.project) });
  }

  async measureVoiceLevel(voice: Omit<AskedNote, 'note' | 'velocity'>) {
    return measureVoiceLevel({ ...voice, sounds: await this.soundsOf(voice.project) });
  }

  // Music

  /** A fresh render of this document, answered once its sounds are there; an earlier one is let go. */
  async open(rate: number, project: Project): Promise<void> {
    this.player = null;
    this.cancelled = false;
    const player = new Player(rate, RENDER_SEED, RENDER_QUALITY);
    await this.library.fill(player.core.sounds, project);
    player.stage(project, 0);
    this.player = player;
  }

  close(): void {
    this.cancelled = true;
    this.player = null;
  }

  /** Arms the whole arrangement from its top and answers its length in frames. */
  armSong(): number {
    return this.opened.armSong();
  }

  /** The same with one stem to be heard: a track, or the tracks at one place of their kits. */
  armStem(track: TrackId | null, lane: number): number {
    return this.opened.armStem(track, lane);
  }

  /** Arms one pattern, or one track of it alone, and answers its length. */
  armPattern(pattern: PatternId, track: TrackId | null): number {
    return this.opened.armPattern(pattern, track);
  }

  /** Leaves the mastering stages out. */
  setBypass(on: boolean): void {
    this.opened.core.setBypass(on);
  }

  /** The next stretch of what is armed, past the music's end too; a shorter one when it was cancelled. */
  async render(frames: number): Promise<Stretch> {
    const player = this.opened;
    const left = new Float32Array(frames);
    const right = new Float32Array(frames);
    let at = 0;
    while (at < frames && !this.cancelled) {
      const count = Math.min(CHUNK, frames - at);
      player.render(left.subarray(at, at + count), right.subarray(at, at + count), count);
      at += count;
      await this.listen();
    }
    const whole = at === frames;
    return {
      left: whole ? left : left.slice(0, at),
      right: whole ? right : right.slice(0, at),
      heard: heardOf(left, right),
      quiet: player.core.isQuiet(),
    };
  }

  /** The notes of what is armed, in place of its sound. */
  played(): Promise<Played> {
    return playedBy(this.opened, this.listen);
  }

  /** Ends a render under way; nothing more comes until another is opened. */
  cancel(): void {
    this.cancelled = true;
  }

  private get opened(): Player {
    if (!this.player) throw new Error('No render is open.');
    return this.player;
  }
}

/** The jobs by name. */
export type Jobs = Pick<Studio, keyof Studio>;
export type JobName = keyof Jobs;

/** One job, and what came of it: `fault` is null when it went well. */
export type Ask = readonly [id: number, name: JobName, args: readonly unknown[]];
export type Told = readonly [id: number, value: unknown, fault: string | null];
