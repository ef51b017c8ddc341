/**
 * Keeps in memory what the project's oscillators read, and nothing else. Sounds are built in the render worker, the one
 * asked for last first, and move on to the audio thread; here stays only what the view asks about.
 */
import type { Project, SampleStatus } from '../../../vocabulary';
import { askedSounds } from '../../sound/asked_sounds';
import type { Onset } from '../../sound/onsets';
import { isTableLong } from '../../sound/samples';
import type { Source } from '../../sound/sound_library';
import type { Road } from '../../sound/transport/road';
import { MonoFrames, type Waveform } from '../../sound/waveform';
import type { RenderLink } from '../render_link';
import { type SoundEntry, type SoundStore, soundBytes } from './sound_store';

/** A sound as the view looks at it. */
export interface SeenSound {
  readonly waveform: Waveform;
  readonly onsets: readonly Onset[];
  readonly mono: MonoFrames;
}

/** One that is played. Another request for the same sound is another object. */
interface Held {
  /** As in `askedSounds`. */
  readonly cycles: readonly number[];
  /** Answers whether the device has it, once the render worker knows where. */
  readonly found: Promise<boolean>;
  state: 'loading' | 'resident' | 'missing';
  seen: SeenSound | null;
}

type Renders = Pick<RenderLink, 'ask' | 'onStart' | 'soundsKnown'>;

export class Residency {
  private readonly held = new Map<string, Held>();
  /** What is known of the sounds that the project lists. */
  private readonly entries = new Map<string, SoundEntry>();
  private readonly sources = new Map<string, Source>();
  /** What came last is mostly played at once: it need not be read back. */
  private latest: { readonly hash: string; readonly source: Source } | null = null;
  private project: Project | null = null;
  private work: Promise<void> | null = null;

  constructor(
    private readonly sounds: SoundStore,
    private readonly renders: Renders,
    private readonly road: Road,
  ) {
    this.supply(renders);
    sounds.onKept = (entry, audio) => {
      this.entries.set(entry.hash, entry);
      this.latest = { hash: entry.hash, source: { shape: entry, audio } };
      this.retry(entry.hash);
    };
  }

  /** Another go at a sound that would not load. */
  retry(hash: string): void {
    this.again((held, other) => held.state === 'missing' && other === hash);
  }

  /** A new audio thread has nothing in its memory. */
  resend(): void {
    this.again(({ state }) => state === 'resident');
  }

  /** A render worker plays the project's sounds as they are when it starts; the first one hears of all that come later. */
  supply(renders: Renders): void {
    renders.onStart = () => {
      for (const [hash, source] of this.sources) renders.ask('offerSound', hash, source).catch(() => {});
    };
    renders.soundsKnown = () => Promise.all([...this.held.values()].map(({ found }) => found));
  }

  /** To be called after every change; what has not moved is not looked at. */
  follow(project: Project): void {
    const before = this.project;
    this.project = project;
    const { samples, kits, cells, patterns } = project;
    if (before?.samples !== samples) for (const { hash } of samples) void this.learn(hash);
    else if (before.kits === kits && before.cells === cells && before.patterns === patterns) return;
    const asked = askedSounds(project);
    for (const hash of this.held.keys()) {
      if (asked.has(hash)) continue;
      this.held.delete(hash);
      this.sources.delete(hash);
      this.road.setSound(hash, null);
      this.offer(hash, null);
    }
    for (const [hash, cycles] of asked) {
      const held = this.held.get(hash);
      if (held?.cycles.length === cycles.size && held.cycles.every((cycle) => cycles.has(cycle))) continue;
      this.held.delete(hash);
      this.held.set(hash, {
        cycles: [...cycles],
        found: held?.found ?? this.find(hash),
        state: 'loading',
        seen: held?.seen ?? null,
      });
    }
    this.goOn();
  }

  /** Answers when everything that is asked for is in memory, or cannot be. */
  async settled(): Promise<void> {
    await this.work;
  }

  /** Null while a sound is not in memory. */
  seen(hash: string): SeenSound | null {
    return this.held.get(hash)?.seen ?? null;
  }

  status(): SampleStatus[] {
    return (this.project?.samples ?? []).map(({ hash }) => {
      const entry = this.entries.get(hash);
      const held = this.held.get(hash);
      const asTable = held?.cycles.some((cycle) => cycle > 0) ?? false;
      return {
        hash,
        state: held?.state ?? 'unused',
        rate: entry?.rate ?? null,
        channels: entry?.channels ?? null,
        frames: entry?.frames ?? null,
        bytes: entry ? soundBytes(entry) : null,
        tooLong: asTable && !!entry && isTableLong(entry.channels, entry.frames),
      };
    });
  }

  private async learn(hash: string): Promise<void> {
    const entry = this.entries.get(hash) ?? (await this.sounds.entry(hash).catch(() => undefined));
    if (entry) this.entries.set(hash, entry);
  }

  private async find(hash: string): Promise<boolean> {
    const { latest } = this;
    const source = await (latest?.hash === hash ? latest.source : this.kept(hash).catch(() => null));
    if (!source) return false;
    if (this.held.has(hash)) {
      this.sources.set(hash, source);
      this.offer(hash, source);
    }
    return true;
  }

  private async kept(hash: string): Promise<Source | null> {
    const source = await this.sounds.whole(hash);
    if (source) this.entries.set(hash, source.shape);
    return source;
  }

  private offer(hash: string, source: Source | null): void {
    // A worker that breaks off is told again when it starts anew.
    this.renders.ask('offerSound', hash, source).catch(() => {});
  }

  private again(concerns: (held: Held, hash: string) => boolean): void {
    for (const [hash, held] of this.held) {
      if (!concerns(held, hash)) continue;
      const found = held.state === 'missing' ? this.find(hash) : held.found;
      this.held.set(hash, { ...held, found, state: 'loading' });
    }
    this.goOn();
  }

  private goOn(): void {
    if (!this.work && this.next()) this.work = this.load();
  }

  private next() {
    return [...this.held].findLast(([, { state }]) => state === 'loading');
  }

  private async load(): Promise<void> {
    for (let next = this.next(); next; next = this.next()) {
      const [hash, held] = next;
      try {
        held.state = (await this.build(hash, held)) ? 'resident' : 'missing';
      } catch (error) {
        console.warn('[sounds]', hash, error);
        held.state = 'missing';
      }
    }
    this.work = null;
  }

  /** Answers false when the device lacks it. */
  private async build(hash: string, held: Held): Promise<boolean> {
    const source = (await held.found) && this.sources.get(hash);
    if (!source) return false;
    const { sound, tables, waveform, onsets } = await this.renders.ask('buildSound', source, held.cycles);
    // Asked for in another way meanwhile, or no more.
    if (this.held.get(hash) !== held) return true;
    this.road.setSound(hash, sound, tables);
    held.seen = { waveform, onsets, mono: new MonoFrames(source.shape, source.audio) };
    return true;
  }
}
