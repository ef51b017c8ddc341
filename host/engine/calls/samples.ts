/** Sounds: from a file onto an oscillator, and all that the view asks about them. */
import { INSECURE, type TrackId } from '../../../vocabulary';
import { askOf } from '../../sound/asked_sounds';
import { cycleOf, oscSlot, trackProgram } from '../../sound/program';
import { OSC } from '../../sound/slots';
import type { Bytes, SoundTrouble } from '../../sound/sound_file';
import type { Road } from '../../sound/transport/road';
import { columnsOf, crossingNear } from '../../sound/waveform';
import { floatsToB64 } from '../base64';
import { answering, asJson, inJson } from '../door';
import { Fault, idOf, numberOf, textOf } from '../fault';
import { FileTrouble, storageTrouble } from '../files/file_store';
import { blobOf } from '../files/memory';
import { isFull } from '../live/database';
import type { RenderLink } from '../render_link';
import type { FilePreview } from '../sounds/file_preview';
import type { Residency } from '../sounds/residency';
import { type SoundStore, soundBytes } from '../sounds/sound_store';
import { withPickedSound } from '../store/parts';
import type { ProjectStore } from '../store/store';
import { homeOf } from '../store/tree';
import type { Sources } from './sources';

/**
 * Typed over every trouble, so a new one does not compile until it has its words here.
 */
const TROUBLES: { readonly [T in SoundTrouble | 'tooLong']: string } = {
  nothing: 'This file is empty.',
  endless: 'This recording is too long to be played as a sample.',
  foreign: 'This is not a WAV or AIFF file.',
  compressed: 'This kind of compressed audio cannot be read.',
  damaged: 'This sound file is damaged.',
  empty: 'This sound file holds no audio.',
  tooLong: 'This sound is too long for a wavetable.',
  manySided: 'This sound file has more than two channels. Only mono and stereo can be played.',
};

const OSCILLATORS = [0, 1, 2, 3];
/**
 * Bounds what one request can allocate: at most 2 + 2 * 4096 numbers.
 */
const COLUMNS_MAX = 4096;
/** How long a pick may wait for its sound to be in memory, in ms. */
const PATIENCE = 500;

/**
 * `error` is a code for the program, `message` the words for the user.
 */
const refused = (error: string, message: string) => ({ ok: false, error, message });

/** Whatever else ends the reading of a file lies in the file. */
function unread(error: unknown) {
  console.warn('[samples]', error);
  // A `FileTrouble` brings its own code and words; any other error is told as damage to the file.
  return error instanceof FileTrouble ? refused(error.code, error.message) : refused('damaged', TROUBLES.damaged);
}

function fullOr(error: unknown): string {
  return isFull(error) ? 'There is no room left to store this sound.' : storageTrouble(error);
}

interface Parts {
  readonly store: ProjectStore;
  readonly sounds: SoundStore;
  readonly residency: Residency;
  readonly renders: Pick<RenderLink, 'ask'>;
  readonly sources: Sources;
  readonly preview: FilePreview;
  readonly road: Road;
}

export function sampleActions({ store, sounds, residency, renders, sources, preview, road }: Parts) {
  // Answers nothing for a track that no kit holds, so callers must reckon with a track that has
  // been removed.
  const padOf = (track: TrackId) => {
    const home = homeOf(store.project, track);
    return home && store.project.kits[home].pads[track];
  };

  /** What an oscillator of a track reads, null for nothing. */
  const reading = (id: string, osc: number) => {
    const track = idOf('pad', id);
    // A bad id or oscillator number is the caller's mistake and throws, while a missing track or
    // sound is an ordinary null.
    if (!OSCILLATORS.includes(osc)) throw new Fault(`${osc} is no oscillator`);
    const pad = padOf(track);
    const ask = pad && askOf(pad.params, osc);
    // The parameters may name a hash that the project does not list; that counts as no sound.
    return pad && ask && store.project.samples.some(({ hash }) => hash === ask.hash) ? { ...ask, pad } : null;
  };

  /** Plays an oscillator's sample alone, as its track has it at this moment; false when it has none. */
  const audition = (id: string, osc: number, from: number): boolean => {
    const ask = reading(id, osc);
    // A cycle above 0 marks a wavetable, which has no region to be played alone.
    if (!ask || ask.cycle > 0) return false;
    // What a place in the kit decides has no part in a region.
    const { values } = trackProgram(ask.pad, 0);
    // The program keeps the values of all oscillators in one row; `oscSlot` finds the place that
    // belongs to this one.
    const value = (slot: number) => values[oscSlot(osc, slot)];
    road.playSample({
      hash: ask.hash,
      region: [
        value(OSC.Start),
        value(OSC.End),
        value(OSC.Loop),
        value(OSC.LoopStart),
        value(OSC.LoopLen),
        value(OSC.LoopFade),
      ],
      reverse: value(OSC.Reverse) >= 0.5,
      from,
    });
    return true;
  };

  const seen = (pad: string, osc: number) => {
    const ask = reading(pad, osc);
    // Something comes back only when the sound is in memory, so callers cannot tell "no sound"
    // from "not loaded yet" here.
    const sound = ask && residency.seen(ask.hash);
    return sound && { ...sound, isTable: ask.cycle > 0 };
  };

  const taken = async (file: Bytes) => {
    try {
      const sound = await renders.ask('takeSound', file);
      // The worker answers a plain string for a file it could read but not use, and an object for
      // a sound. Thrown errors take the other way, through `unread`.
      return typeof sound === 'string' ? refused(sound, TROUBLES[sound]) : { ok: true as const, sound };
    } catch (error) {
      return unread(error);
    }
  };

  const inText = inJson({
    importSample: (fd: number, name: string, pad: string, osc: number) => {
      // Taken before the first wait: reading may last long, and `land` needs to know which project
      // was asked for, not which one is there at the end.
      const { mark } = store.asked;
      return sources.read(fd, '', async (reader) => {
        textOf(name);
        numberOf(osc, -1, 3);
        // Browsers offer `crypto.subtle` only in a secure context.
        if (!crypto.subtle) return refused('insecure', INSECURE);
        // -1 picks for no track: the sound is stored and described, the project stays as it is,
        // and `pad` is not checked.
        const track = osc < 0 ? null : idOf('pad', pad);
        const file = await blobOf(reader).catch(() => null);
        const read = file ? await taken(file) : refused('damaged', TROUBLES.damaged);
        if (!('sound' in read)) return read;
        const { audio, cycle, shape, hash } = read.sound;
        const { rate, channels, frames } = shape;
        // Asked before storing, since afterwards the answer would be true for every sound.
        const existed = (await sounds.whole(hash)) !== null;
        try {
          if (existed) residency.retry(hash);
          else await sounds.keep({ ...shape, hash, at: Date.now() }, audio);
        } catch (error) {
          // Storing comes before the project is changed, so a full device cannot leave the project
          // listing a sound that was not kept.
          return refused('storage', fullOr(error));
        }
        const answer = { ok: true, hash, existed, meta: { rate, channels, frames, bytes: soundBytes(shape) } };
        if (!track) return { ...answer, added: false, name, ...(cycle ? { frame: cycle } : null) };
        // Also has to be read before landing, which puts the hash on the list.
        const added = !store.project.samples.some((sound) => sound.hash === hash);
        // The project counts oscillators from 1, the caller from 0: 0 becomes place 1.
        const place = (osc + 1) as 1 | 2 | 3 | 4;
        const gen = store.land(
          (project) => withPickedSound(project, track, place, { hash, name }, cycle ?? undefined),
          mark,
        );
        // Nothing landed: the project has changed hands since the mark was taken, or the track is
        // not there.
        if (!gen) return { ok: false, gone: true };
        // Whoever hears the answer plays it at once.
        await Promise.race([residency.settled(), new Promise((late) => setTimeout(late, PATIENCE))]);
        // Reached after `PATIENCE` at the latest, so a slow sound may still be loading when the
        // answer says ok.
        return { ...answer, added };
      });
    },

    samplePreviewStart: (fd: number, name: string, pad: string, osc: number) =>
      sources.read(fd, '', async (reader) => {
        textOf(name);
        // Without an oscillator the cycle is 0 and the file is heard as a plain sound. A track
        // that is gone counts as one with no parameters, so the preview does not fail over it.
        const cycle = numberOf(osc, -1, 3) < 0 ? 0 : cycleOf(padOf(idOf('pad', pad))?.params ?? {}, osc);
        if (!crypto.subtle) return refused('insecure', INSECURE);
        try {
          const answer = await preview.start(() => blobOf(reader), cycle);
          // Three kinds of answer: null when a stop or a later start took its place, a number for
          // the token of what now plays, a string for a trouble with the file.
          if (answer === null) return { ok: false, superseded: true };
          return typeof answer === 'number' ? { ok: true, token: answer } : refused(answer, TROUBLES[answer]);
        } catch (error) {
          return unread(error);
        }
      }),

    sampleStoreStats: async () => {
      try {
        const entries = await sounds.entries();
        return { ok: true, count: entries.length, bytes: entries.reduce((sum, entry) => sum + soundBytes(entry), 0) };
      } catch (error) {
        return refused('storage', storageTrouble(error));
      }
    },
    sampleOnsets: async (pad: string, osc: number) => {
      const sound = seen(pad, osc);
      // A wavetable is ready but has no onsets to show, so its list is empty; `ready: false` is
      // kept for a sound not in memory.
      return sound ? { ready: true, onsets: sound.isTable ? [] : sound.onsets } : { ready: false };
    },
  });

  // The first group answers in JSON throughout; the second holds calls with plain answers, which
  // use `asJson` where they need it.
  return {
    ...inText,
    ...answering({
      samplePreviewStop: () => preview.stop(),
      samplePreviewState: () => asJson(preview.state),
      setSamplePreviewListener: () => preview.greet(),

      // -1 stands for no chosen place: the sample plays as it is set, with its loop.
      sampleAuditionStart: (pad: string, osc: number) => (audition(pad, osc, -1) ? 1 : 0),
      // Needs the sound in memory first. A negative frame is refused, so it cannot be mistaken for
      // the -1 above.
      sampleAuditionStartAt: (pad: string, osc: number, frame: number) =>
        seen(pad, osc) && audition(pad, osc, numberOf(frame, 0)) ? 1 : 0,
      sampleAuditionStop: () => road.hush(false),

      samplesStatus: () => asJson(residency.status()),

      samplePeaks: async (pad: string, osc: number, a: number, b: number, columns: number) => {
        const sound = seen(pad, osc);
        // The range and the columns are checked before the sound is, so a wrong request throws
        // even when nothing is loaded. Equal ends are refused too.
        if (!(numberOf(a) < numberOf(b))) throw new Fault(`nothing lies between ${a} and ${b}`);
        if (!Number.isInteger(numberOf(columns, 1, COLUMNS_MAX))) throw new Fault(`${columns} is no number of columns`);
        if (!sound) return '';
        // The number of columns, then the peak of the whole waveform, then two numbers for each
        // column: 10 columns make 22.
        const frame = new Float32Array(2 + 2 * columns);
        frame.set([columns, sound.waveform.peak]);
        frame.set(await columnsOf(sound.waveform, sound.mono, a, b, columns), 2);
        return floatsToB64(frame);
      },

      sampleZeroCrossing: async (pad: string, osc: number, frame: number, reach: number) => {
        const sound = seen(pad, osc);
        numberOf(frame);
        numberOf(reach);
        // -1 tells that there is nothing to search: no sound in memory, or a wavetable.
        return sound && !sound.isTable ? crossingNear(sound.mono, frame, reach) : -1;
      },
    }),
  };
}
