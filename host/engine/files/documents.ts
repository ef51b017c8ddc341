/**
 * Projects, kits, patterns and voices as files, with the sounds that they play. What does not read changes nothing and
 * gets one sentence; a sound that cannot come along is named, and the rest comes without it.
 */
import { type FileKind, INSECURE, type Project, type SoundRef } from '../../../vocabulary';
import { askedSounds } from '../../sound/asked_sounds';
import { tableBytes } from '../../sound/samples';
import { soundHash } from '../../sound/taken_sound';
import { type SoundStore, sha256 } from '../sounds/sound_store';
import type { Loaded } from '../store/load';
import { kitPart, patternPart, voiceIn, voicePart } from '../store/parts';
import { soundsIn, withoutUnplayedSounds } from '../store/sounds';
import type { ProjectStore } from '../store/store';
import { documentText } from '../store/texts';
import { Refusal } from '../store/tree';
import { isVast } from '../store/weight';
import {
  isFileKind,
  kindOf,
  readFile,
  type SoundInFile,
  soundBlockBytes,
  writeDocument,
  writeSound,
} from './container';
import type { Piece, Reader, Writer } from './descriptors';
import { storageTrouble } from './file_store';

/** What a file is of: an id of the kind's own, none for a project. */
export type Target =
  | { readonly kind: 'project' }
  | { readonly kind: 'kit'; readonly id: Parameters<typeof kitPart>[1] }
  | { readonly kind: 'pattern'; readonly id: Parameters<typeof patternPart>[1] }
  | { readonly kind: 'voice'; readonly id: Parameters<typeof voicePart>[1] };

export interface LostSound extends SoundRef {
  readonly error: keyof typeof LOST;
  readonly message: string;
}

export interface NotDone<E extends string> {
  readonly ok: false;
  readonly error: E;
  readonly message: string;
}

export type Saved =
  { readonly ok: true; readonly bytes: number; readonly lost: readonly LostSound[] } | NotDone<'nothing' | 'failed'>;

export type Read =
  | { readonly ok: true; readonly kind: FileKind; readonly document: Loaded; readonly lost: readonly LostSound[] }
  | NotDone<'tooNew' | 'corrupt'>;

const LOST = {
  missing: 'Its audio is not on this device.',
  damaged: 'Its audio is damaged.',
  full: 'There is no room left for its audio.',
  insecure: INSECURE,
} as const;

const lostSound = ({ hash, name }: SoundRef, error: LostSound['error']): LostSound => {
  return { hash, name, error, message: LOST[error] };
};

const UNREAD = {
  nothing: { ok: false, error: 'corrupt', message: 'This file is empty.' },
  foreign: { ok: false, error: 'corrupt', message: 'This is not a Pelmatra file.' },
  damaged: { ok: false, error: 'corrupt', message: 'This file is damaged and cannot be opened.' },
  vast: { ok: false, error: 'corrupt', message: 'This file asks for more than the app can carry.' },
  newer: {
    ok: false,
    error: 'tooNew',
    message: 'This file was made by a newer version of the app. Update the app to open it.',
  },
} as const;

const GONE = { ok: false, error: 'nothing', message: 'There is nothing left to save.' } as const;

/** Bytes of wavetables: twice what sixty-four tracks take with two long ones each. */
const TABLES_MOST = 2 ** 33;

/** Counts what is written, also where nothing is. */
class Tally {
  bytes = 0;

  constructor(private readonly out: Writer | null) {}

  async write(piece: Piece): Promise<void> {
    this.bytes += piece instanceof Uint8Array ? piece.length : piece.size;
    await this.out?.write(piece);
  }
}

export class Documents {
  constructor(
    private readonly store: ProjectStore,
    private readonly sounds: SoundStore,
  ) {}

  /** Writes the whole file and closes it. A project becomes the saved mark once the file is where the user wanted it. */
  async save(target: Target, out: Writer): Promise<Saved> {
    const { settled: tree, mark } = this.store.asked;
    const saved = await this.write(tree, target, out);
    if (saved.ok && target.kind === 'project') mark.stage(tree);
    return saved;
  }

  /** The project as it stands, for somebody else: the user's own file stays the saved mark. */
  copy(out: Writer): Promise<Saved> {
    this.store.takeIn();
    return this.write(this.store.settled, { kind: 'project' }, out);
  }

  /** The answer that `save` would give now. */
  size(target: Target): Promise<Saved> {
    return this.write(this.store.asked.settled, target, null);
  }

  private async write(tree: Project, target: Target, out: Writer | null): Promise<Saved> {
    const part = partOf(tree, target);
    if (!part) return GONE;
    const file = new Tally(out);
    const lost: LostSound[] = [];
    try {
      // What is written can be read.
      if ((await this.tablesOf(part)) > TABLES_MOST) throw new Error('its wavetables are more than the app can carry.');
      await writeDocument(file, target.kind, documentText(part, this.store.counters));
      for (const ref of soundsIn(part)) {
        const sound = await this.sounds.whole(ref.hash);
        if (!sound) lost.push(lostSound(ref, (await this.sounds.entry(ref.hash)) ? 'damaged' : 'missing'));
        else if (out) await writeSound(file, { ...sound.shape, ...ref }, sound.audio);
        else file.bytes += soundBlockBytes({ ...sound.shape, ...ref });
      }
      await out?.close();
    } catch (error) {
      const reason = storageTrouble(error);
      const message = `The file could not be written: ${reason[0].toLowerCase()}${reason.slice(1)}`;
      return { ok: false, error: 'failed', message };
    }
    return { ok: true, bytes: file.bytes, lost };
  }

  /** Reads a file, of this kind where one is asked for, and takes in the sounds that the device lacks. */
  async read(reader: Reader, wanted?: FileKind): Promise<Read> {
    if (reader.size === 0) return UNREAD.nothing;
    const kind = await kindOf(reader).catch(() => 'damaged' as const);
    if (!isFileKind(kind)) return UNREAD[kind];
    if (wanted && kind !== wanted) {
      return { ok: false, error: 'corrupt', message: `This file holds a ${kind}, not a ${wanted}.` };
    }
    const file = await readFile(reader).catch(() => 'damaged' as const);
    if (typeof file === 'string') return UNREAD[file];
    if (isVast(file.document)) return UNREAD.vast;
    const document = this.store.readDocument(file.document);
    if (!document.ok) return UNREAD[document.error === 'tooNew' ? 'newer' : 'damaged'];
    if (document.bare || (kind === 'voice' && !voiceIn(document.project))) return UNREAD.damaged;
    const inFile = new Map(file.sounds.map((sound) => [sound.hash, sound]));
    if ((await this.tablesOf(document.project, inFile)) > TABLES_MOST) return UNREAD.vast;
    const lost: LostSound[] = [];
    for (const ref of soundsIn(document.project)) {
      const error = await this.takeIn(ref.hash, inFile.get(ref.hash));
      if (error) lost.push(lostSound(ref, error));
    }
    return { ok: true, kind, document, lost };
  }

  /** Bytes that all wavetables would take. One recording is another table at every length of its cycle. */
  private async tablesOf(project: Project, inFile?: ReadonlyMap<string, SoundInFile>): Promise<number> {
    let bytes = 0;
    for (const [hash, cycles] of askedSounds(project)) {
      const sound = inFile?.get(hash) ?? (await this.sounds.entry(hash));
      for (const cycle of cycles) if (sound && cycle) bytes += tableBytes(sound.channels, sound.frames, cycle);
    }
    return bytes;
  }

  /** A sound goes by what it plays: one that claims another's hash must not be heard in its place. */
  private async takeIn(hash: string, sound: SoundInFile | undefined): Promise<LostSound['error'] | null> {
    if (await this.sounds.whole(hash)) return null;
    if (!sound) return 'missing';
    if (!crypto.subtle) return 'insecure';
    const audio = await sound.audio().catch(() => null);
    if (!audio || (await soundHash(sound, audio, sha256)) !== hash) return 'damaged';
    const { rate, channels, frames, format } = sound;
    try {
      await this.sounds.keep({ hash, rate, channels, frames, format, at: Date.now() }, audio);
      return null;
    } catch {
      return 'full';
    }
  }
}

/** As much of the project as the file holds; null when what it is of has gone. */
function partOf(project: Project, target: Target): Project | null {
  try {
    if (target.kind === 'kit') return kitPart(project, target.id);
    if (target.kind === 'pattern') return patternPart(project, target.id);
    if (target.kind === 'voice') return voicePart(project, target.id);
    return project.kitIndex.length ? withoutUnplayedSounds(project) : null;
  } catch (error) {
    if (error instanceof Refusal) return null;
    throw error;
  }
}
