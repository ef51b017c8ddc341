/**
 * Reads documents: files, the live project, clipboards of an earlier installation. Whatever is an object becomes a
 * project in which everything holds that the operations rely on; what had to be left out is named.
 */
import {
  BASE_TUNING,
  type CcControl,
  type CcMap,
  idKindOf,
  isId,
  KIT_FX_LEGACY_DEFAULTS,
  type KitBranch,
  type KitId,
  type Lane,
  lanePointsAsStored,
  MAX_PADS,
  type Note,
  PAD_MIDI_ABSENT,
  type Pad,
  type PadMidi,
  type ParamValue,
  type PatternHead,
  type PatternId,
  PROJECT_SCHEMA_VERSION,
  type Project,
  SCALES,
  type SongRow,
  type SoundRef,
  STEP_DEFAULTS,
  STEPS_PER_PAGE,
  type Step,
  type StepList,
  TIME_SIG,
  TRACK_ABSENT,
  type TrackId,
  type TrackTiming,
  UNNAMED_TRACK_PREFIX,
} from '../../../vocabulary';
import { emptyKit, NEW_KIT_FX } from './edits/kits';
import { type Counters, ID_NUMBER_CEILING, Ids } from './ids';
import { fitted, newTiming } from './kit_fit';
import { freeTarget, MOD_ID_CEILING, readMods, readOverride, readParams } from './read_mods';
import { isRecord, type Raw, Reader } from './reader';
import {
  BPM,
  controlIdentity,
  EARLIEST_POSITION,
  isCondition,
  MAX_BEATS,
  MAX_CELLS,
  MIN_BEATS,
  MIN_NOTE_LENGTH,
  midiRecord,
  noteRecord,
  padRecord,
  readControl,
  readMapping,
  readPoints,
  rowRecord,
  stepRecord,
} from './records';
import { Claims, Leads, Repairs } from './repair';
import { highest } from './tree';
import { isKitFxParam, isTrackParam, isVoiceParam, storedParam, withPlaceParams } from './voice_params';

/**
 * A project together with the counters that must go with it, since its items already use up some
 * ids.
 */
export interface Loaded {
  readonly ok: true;
  readonly project: Project;
  readonly counters: Counters;
  /**
   * One text for each repair that is worth naming, led by where it was, as in "Intro, Kick:
   * unusable condition".
   */
  readonly dropped: readonly string[];
  /** There was no kit in it: all that it has is what a fresh project has. */
  readonly bare: boolean;
}
/**
 * Nothing of the document is handed over in this case, so the caller can keep what it has.
 */
export interface Refused {
  readonly ok: false;
  readonly error: 'tooNew' | 'corrupt';
  readonly message: string;
  readonly detail: string;
}

/**
 * One message for whatever cannot be read; the cause goes into `detail`.
 */
function corrupt(detail: string): Refused {
  return { ok: false, error: 'corrupt', message: 'The data seems to be corrupt.', detail };
}

/** `present` are the store's counters, which no document may take back. */
export function readDocument(text: string, present: Partial<Counters> = {}): Loaded | Refused {
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch (error) {
    // Bad syntax and nesting too deep for the parser both end here, as either one throws.
    return corrupt(String(error));
  }
  // The text "null" counts as an empty document, while a list, a number or a string is refused.
  if (document === null) document = {};
  if (!isRecord(document)) return corrupt('not an object');
  const version = document.version;
  // Checked before anything is read. A version that is missing or is no number passes, and the
  // document is then read field by field like any other.
  if (typeof version === 'number' && version > PROJECT_SCHEMA_VERSION) {
    return {
      ok: false,
      error: 'tooNew',
      message: 'This project was made by a newer version of the app. Update the app to open it.',
      detail: `schema ${version}, this build reads ${PROJECT_SCHEMA_VERSION}`,
    };
  }
  return new DocumentReader(document, present).read();
}

/**
 * How the rest of a document finds the tracks of one kit: from the ids that it wrote to the ids
 * that they have now, with the order of their places.
 */
interface KitLeads {
  readonly tracks: Leads<TrackId>;
  readonly order: readonly TrackId[];
  /** What the repairs call each track. */
  readonly names: ReadonlyMap<unknown, string>;
}

/**
 * Reads one document once. The order matters: kits come first, then patterns, which name kits and
 * tracks, then the song, which names all three. Each stage leaves its leads from written ids to
 * claimed ones for the next.
 */
class DocumentReader {
  private readonly ids = new Ids();
  private readonly repairs = new Repairs();
  private readonly claims: Claims;
  private readonly top: Reader;
  private readonly kits = new Leads<KitId>();
  private readonly patterns = new Leads<PatternId>();
  private readonly tracks = new Map<KitId, KitLeads>();
  /**
   * Set by the first track in the whole document that has recording on. Later ones are read as
   * off, in other kits too, so at most one track records.
   */
  private armed = false;

  constructor(document: Raw, present: Partial<Counters>) {
    this.claims = new Claims(document, this.ids);
    this.top = this.reader(document);
    // Counters only rise here, so neither the store's numbers nor those in the document can lower
    // the other.
    this.ids.raise(present);
    for (const [kind, next] of Object.entries(this.top.record('nextIds'))) {
      // The limit is what keeps out a number like 1e300, which passes as an integer. Taken over,
      // it would leave `mint` no number for that kind, and it would refuse from then on.
      if (idKindOf(`${kind}1`) && Number.isInteger(next) && (next as number) < ID_NUMBER_CEILING) {
        this.ids.raise({ [kind]: next as number });
      }
    }
  }

  read(): Loaded {
    const { top } = this;
    const kits = this.records(top, 'kits').map((raw, place) => this.kit(raw, place));
    // Asked before the fresh kit is added, or it would never be true.
    const bare = kits.length === 0;
    if (bare) kits.push(this.freshKit());
    const kitIndex = kits.map(({ id, name }) => ({ id, name }));

    const raws = this.records(top, 'songPatterns');
    // With at least one kit and one pattern, the first of each can stand in wherever a lead goes
    // nowhere.
    if (!raws.length) raws.push({ kitId: kits[0].id });
    // Every pattern has its id before any is read, because `chainNext` may name one further down
    // the list.
    const patternIds = raws.map((raw) => {
      const id = this.claims.claim('pat', raw.id);
      this.patterns.add(raw.id, id);
      return id;
    });
    const cells: Record<PatternId, Record<TrackId, StepList>> = {};
    const lanes: Record<PatternId, Record<TrackId, readonly Lane[]>> = {};
    const patterns = raws.map((raw, place) => {
      const id = patternIds[place];
      // This name is for the repairs only. The pattern itself keeps an empty name when it has
      // none, unlike a kit, which stores its "Kit 2".
      const name = typeof raw.name === 'string' && raw.name ? raw.name : `Pattern ${place + 1}`;
      const pattern = this.repairs.at(name, () => this.pattern(raw, id, kits[0].id));
      cells[id] = pattern.cells;
      lanes[id] = pattern.lanes;
      return pattern.head;
    });

    const current = this.patterns.to(top.value('currentSongPattern')) ?? patterns[0].id;
    // Read with an open range, so that a wrong denominator is seen as wrong and gets the default.
    // Limits given here would bend it to a nearby number.
    const den = top.number('timeSigDen', 0, Infinity, TIME_SIG.defaultDen);
    const knownDen = TIME_SIG.denominators.some((one) => one === den);
    if (!knownDen) this.repairs.wrong('timeSigDen');
    const page = top.number('stepsPerPage', 0, Infinity, STEPS_PER_PAGE.default);
    // For the same reason a page of 9 steps becomes the default 16 and not the smallest page
    // allowed, but this is not named among the repairs.
    const isPage = Number.isInteger(page) && page >= STEPS_PER_PAGE.min && page <= STEPS_PER_PAGE.max;
    const project: Project = {
      cursor: { currentSongPattern: current, octave: top.whole('octave', 0, 8, 4) },
      info: {
        name: top.text('name', ''),
        description: top.text('description', ''),
        baseTuning: top.positive('baseTuning', BASE_TUNING.min, BASE_TUNING.max, BASE_TUNING.default),
        timeSigNum: Math.round(top.positive('timeSigNum', TIME_SIG.numMin, TIME_SIG.numMax, TIME_SIG.defaultNum)),
        timeSigDen: knownDen ? den : TIME_SIG.defaultDen,
        stepsPerPage: isPage ? page : STEPS_PER_PAGE.default,
      },
      patterns,
      cells,
      lanes,
      kitIndex,
      kits: Object.fromEntries(kits.map(({ id, branch }) => [id, branch])),
      song: this.song(patterns),
      samples: this.samples(),
      perTrackMidi: this.perTrackMidi(),
    };
    // The counters are read last: rows of the song claim ids while the project is put together,
    // and those must be counted too.
    return { ok: true, project, counters: this.ids.counters, dropped: this.repairs.dropped, bare };
  }

  private reader(raw: Raw): Reader {
    return new Reader(raw, this.repairs);
  }

  /** The records of a list; what is none is left out. */
  private records(read: Reader, name: string): Raw[] {
    // Each entry that is no record is reported under the name of the list. Steps do not come
    // through here, since null is an ordinary empty cell among them.
    return read.list(name).filter((raw): raw is Raw => {
      if (!isRecord(raw)) this.repairs.wrong(name);
      return isRecord(raw);
    });
  }

  /**
   * Leaves the same leads as a kit that was read, with its new id leading to itself, so that the
   * pattern made for an empty document finds it.
   */
  private freshKit(): { id: KitId; name: string; branch: KitBranch } {
    const id = this.claims.claim('kit', null);
    this.kits.add(id, id);
    this.tracks.set(id, { tracks: new Leads(), order: [], names: new Map() });
    return { id, name: 'Kit 1', branch: { ...emptyKit, fxParams: NEW_KIT_FX } };
  }

  private kit(raw: Raw, place: number): { id: KitId; name: string; branch: KitBranch } {
    const read = this.reader(raw);
    const id = this.claims.claim('kit', raw.id);
    this.kits.add(raw.id, id);
    const name = read.text('name', '') || `Kit ${place + 1}`;
    return this.repairs.at(name, () => {
      let raws = this.records(read, 'pads');
      // With 3 tracks over the limit the repair says "3 tracks too many". They get no lead, so
      // music for them later counts as music of a missing track.
      if (raws.length > MAX_PADS) {
        this.repairs.wrong('pads', `${raws.length - MAX_PADS} tracks too many`);
        raws = raws.slice(0, MAX_PADS);
      }
      const tracks = new Leads<TrackId>();
      // All tracks get their ids before the first pad is read, as a parameter of one pad can name
      // a track that comes after it.
      const order = raws.map((pad) => {
        const track = this.claims.claim('pad', pad.id);
        tracks.add(pad.id, track);
        return track;
      });
      // Names for the repairs alone: a track without one is called by its place, while its pad
      // keeps the empty name.
      const names = raws.map(
        (pad, at) => (typeof pad.name === 'string' && pad.name) || UNNAMED_TRACK_PREFIX + (at + 1),
      );
      // Patterns and song rows look the kit up here, under its claimed id and not the written one.
      this.tracks.set(id, { tracks, order, names: new Map(order.map((track, at) => [track, names[at]])) });
      const pads: Record<TrackId, Pad> = {};
      raws.forEach((pad, at) => {
        pads[order[at]] = this.repairs.at(names[at], () => this.pad(pad, order[at], at, tracks));
      });
      // A kit that says nothing of its effects gets the legacy defaults, not those of a kit made
      // new.
      const branch: KitBranch = {
        order,
        pads,
        fxParams: read.has('fxParams')
          ? readParams(read, (param, value) => this.param(param, value, tracks, isKitFxParam), 'fxParams')
          : KIT_FX_LEGACY_DEFAULTS,
        inChannel: read.whole('inChannel', 0, 16, 0),
        inDeviceId: read.text('inDeviceId', ''),
        ccMap: this.ccMap(read),
      };
      return { id, name, branch };
    });
  }

  /** A parameter that no table knows is kept as it is. */
  private param(
    name: string,
    value: unknown,
    tracks: Leads<TrackId>,
    isKnown: (name: string) => boolean,
  ): ParamValue | undefined {
    // A reference to a track follows it to its claimed id. One that leads nowhere in this kit
    // becomes empty and does not point at a stranger.
    if (isTrackParam(name)) return tracks.to(value) ?? '';
    if (isKnown(name)) return storedParam(name, value, () => false);
    // Of unknown parameters only plain values stay: strings, booleans and finite numbers. Lists,
    // objects and null give undefined.
    return typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)
      ? (value as ParamValue)
      : undefined;
  }

  private ccMap(read: Reader): CcMap {
    const raw = read.has('ccMap') ? read.record('ccMap') : {};
    return Object.fromEntries(
      Object.entries(raw).flatMap(([key, value]) => {
        // JSON.parse makes `__proto__` a key like any other, so it has to be left out by name.
        // Entries that `readMapping` turns down vanish, and the others keep their order.
        const entry = key === '__proto__' ? null : readMapping(value, this.repairs);
        return entry ? [[key, entry]] : [];
      }),
    );
  }

  private pad(raw: Raw, id: TrackId, place: number, tracks: Leads<TrackId>): Pad {
    const read = this.reader(raw);
    // Modulators come before the counter below, which must lie above every id that they have.
    const { envs, lfos, order } = readMods(read, this.ids, false);
    const newest = highest([...envs, ...lfos].map((mod) => mod.id));
    const given = read.whole('nextModId', 0, MOD_ID_CEILING, 0);
    // If the document says 3 and the highest modulator is 7, the next is 8. A number from half the
    // ceiling up is ignored, so that room is left to count. Without modulators or a given number
    // it stays 0 and is left out of the record.
    const nextModId = Math.max(given < MOD_ID_CEILING / 2 ? given : 0, newest && newest + 1);
    // Lifts the common counter as well: a next id of 8 marks 7 as used. For 0 this passes -1,
    // which changes nothing.
    this.ids.used('mod', nextModId - 1);
    const params = readParams(read, (name, value) => this.param(name, value, tracks, isVoiceParam));
    return padRecord({
      id,
      params: withPlaceParams(params, place),
      name: read.text('name', ''),
      voiceName: read.text('voiceName', ''),
      midi: read.has('midi') ? this.midi(this.reader(read.record('midi'))) : undefined,
      ccMap: this.ccMap(read),
      ccControls: this.controls(read),
      envs,
      lfos,
      modOrder: order,
      nextModId: nextModId || undefined,
    });
  }

  private midi(read: Reader): PadMidi {
    const absent = PAD_MIDI_ABSENT;
    // If the first and the third track both ask to record, the first gets it, and the third finds
    // `armed` set and is read as off.
    const record = read.flag('record', absent.record) && !this.armed;
    this.armed ||= record;
    return midiRecord({
      outputId: read.text('outputId', absent.outputId),
      inputId: read.text('inputId', absent.inputId),
      channel: read.whole('channel', 0, 16, absent.channel),
      delay: read.number('delay', -2000, Number.MAX_VALUE, absent.delay),
      echo: read.flag('echo', absent.echo),
      bankMsb: read.whole('bankMsb', -1, 127, absent.bankMsb),
      bankLsb: read.whole('bankLsb', -1, 127, absent.bankLsb),
      program: read.whole('program', -1, 127, absent.program),
      noteChannel: read.whole('noteChannel', 0, 16, absent.noteChannel),
      noteStart: read.whole('noteStart', 0, 127, absent.noteStart),
      noteEnd: read.whole('noteEnd', 0, 127, absent.noteEnd),
      record,
    });
  }

  private controls(read: Reader): CcControl[] {
    // Identities need to differ within one track only. Of two controls for cc 7 the first stays
    // with its value, and the second is named and dropped.
    const identities = new Set<string>();
    return this.records(read, 'ccControls').flatMap((raw) => {
      const control = readControl(this.reader(raw), this.claims.claim('ctrl', raw.id));
      const identity = controlIdentity(control);
      if (identities.has(identity)) {
        this.repairs.wrong('ccControls', `second control ${identity}`);
        return [];
      }
      identities.add(identity);
      return [control];
    });
  }

  private pattern(raw: Raw, id: PatternId, firstKit: KitId) {
    const read = this.reader(raw);
    // An unknown kit id falls back to the first kit, and the music then has to be moved over by
    // place, since its track ids mean nothing there.
    const kitId = this.kits.to(raw.kitId) ?? firstKit;
    // The cast holds because `kit` and `freshKit` enter each kit in both maps.
    const kit = this.tracks.get(kitId) as KitLeads;
    const music = this.kits.to(raw.kitId) ? this.music(read, kit) : this.lostMusic(read, kit);
    // A chain to a pattern that is not in the document ends as null.
    const head: PatternHead = {
      id,
      tracks: music.tracks,
      patternBeats: read.positive('patternBeats', MIN_BEATS, MAX_BEATS, 4),
      bpm: read.whole('bpm', BPM.min, BPM.max, 120),
      kitId,
      chainMode: read.choice('chainMode', ['repeat', 'chain'], 'repeat'),
      chainRepeat: read.whole('chainRepeat', 1, 64, 1),
      chainNext: this.patterns.to(read.value('chainNext')) ?? null,
      name: read.text('name', ''),
      transpose: read.whole('transpose', -12, 12, 0),
      scale: read.choice(
        'scale',
        SCALES.map(({ key }) => key),
        'chromatic',
      ),
      root: read.whole('root', 0, 11, 0),
    };
    return { head, cells: music.cells, lanes: music.lanes };
  }

  /**
   * Goes through the tracks as the pattern lists them; `sorted` then brings them into the kit's
   * order.
   */
  private music(read: Reader, kit: KitLeads) {
    const raws = read.has('tracks') ? read.record('tracks') : {};
    const parts = new Map<TrackId, ReturnType<DocumentReader['part']>>();
    for (const [given, raw] of Object.entries(raws)) {
      const track = kit.tracks.to(given);
      const name = kit.names.get(track) ?? given;
      // The part is read even when its track is missing, for only then is it known whether
      // anything was lost. A pad9 with a lane is reported, a pad8 with nothing in it is not.
      const part = this.repairs.at(name, () => this.part(this.reader(isRecord(raw) ? raw : {}), kit.tracks));
      if (track && !parts.has(track)) parts.set(track, part);
      else if (part.steps.length || part.lanes.length)
        this.repairs.wrong('tracks', `music of the missing track ${given}`);
    }
    return this.sorted(kit.order, parts);
  }

  /**
   * Every track of the kit gets a timing, a new one if the pattern has none. Cells and lanes get a
   * key only when there is something in them.
   */
  private sorted(order: readonly TrackId[], parts: ReadonlyMap<TrackId, ReturnType<DocumentReader['part']>>) {
    const tracks: Record<TrackId, TrackTiming> = {};
    const cells: Record<TrackId, StepList> = {};
    const lanes: Record<TrackId, readonly Lane[]> = {};
    for (const track of order) {
      const part = parts.get(track);
      tracks[track] = part?.timing ?? newTiming;
      if (part?.steps.length) cells[track] = part.steps;
      if (part?.lanes.length) lanes[track] = part.lanes;
    }
    return { tracks, cells, lanes };
  }

  /** The pattern's kit is gone: its tracks go to the first kit's, place by place. */
  private lostMusic(read: Reader, kit: KitLeads) {
    // The kit that knew the order is gone, so the order of the keys in the pattern stands in for
    // it. Keys that are no track ids would shift the places and are left out first.
    const given = read.has('tracks') ? Object.keys(read.record('tracks')).filter((id) => isId('pad', id)) : [];
    // Each id leads to itself, which lets `music` read the part as if the lost kit were there.
    const tracks = new Leads<TrackId>();
    for (const id of given) tracks.add(id, id as TrackId);
    const order = given as TrackId[];
    // With three lost tracks and a kit of two, the third one's music is left out; with a kit of
    // four, the fourth track starts with new timing.
    return fitted({ order, ...this.music(read, { tracks, order, names: new Map() }) }, kit.order);
  }

  private part(read: Reader, tracks: Leads<TrackId>) {
    const timing: TrackTiming = {
      steps: read.whole('steps', 1, MAX_CELLS, TRACK_ABSENT.steps),
      beats: read.positive('beats', MIN_BEATS, MAX_BEATS, TRACK_ABSENT.beats),
      swing: read.number('swing', 0, 0.5, TRACK_ABSENT.swing),
    };
    const pattern = this.reader(read.has('pattern') ? read.record('pattern') : {});
    // Cut to the limit before the cells are read, so entries beyond it claim no ids and cause no
    // repairs.
    const steps = pattern
      .list('steps')
      .slice(0, MAX_CELLS)
      .map((raw) => (isRecord(raw) ? this.step(this.reader(raw), tracks) : null));
    // Only the end is trimmed. A gap in the middle must stay null, because the index of an entry
    // is its place in the track.
    while (steps.length && !steps[steps.length - 1]) steps.pop();
    return { timing, steps, lanes: this.lanes(read, timing) };
  }

  private condition(read: Reader): string {
    // A missing condition quietly gets the default; one that cannot come true, like "5 of 4", gets
    // it too but is named. Steps and notes share this.
    const condition = read.value('condition') ?? STEP_DEFAULTS.condition;
    if (isCondition(condition)) return condition;
    this.repairs.wrong('condition');
    return STEP_DEFAULTS.condition;
  }

  /** An entry may be wider than a track that was shortened since: it comes back with the cells. */
  private step(read: Reader, tracks: Leads<TrackId>): Step | null {
    const notes = this.records(read, 'notes').map((raw) => this.note(raw));
    return stepRecord({
      active: read.flag('active', STEP_DEFAULTS.active),
      notes,
      chance: read.whole('chance', 0, 100, STEP_DEFAULTS.chance),
      condition: this.condition(read),
      span: read.whole('span', 1, MAX_CELLS, STEP_DEFAULTS.span),
      voiceOverride: read.has('voiceOverride')
        ? readOverride(this.reader(read.record('voiceOverride')), this.ids, (name, value) =>
            this.overrideParam(name, value, tracks),
          )
        : undefined,
      portamento: read.flag('portamento', STEP_DEFAULTS.portamento),
      legato: read.flag('legato', STEP_DEFAULTS.legato),
    });
  }

  /** Overrides keep their values in the form in which they were sent. */
  private overrideParam(name: string, value: unknown, tracks: Leads<TrackId>): ParamValue | undefined {
    // `param` judges here whether the value is usable at all. Its stored form is passed on only
    // for tracks, whose ids may have changed; otherwise the value goes in as written.
    const stored = this.param(name, value, tracks, isVoiceParam);
    return stored === undefined || isTrackParam(name) ? stored : (value as ParamValue);
  }

  private note(raw: Raw): Note {
    const read = this.reader(raw);
    // Claimed like the other ids, so two notes that were written with one id do not end up sharing
    // it.
    return noteRecord({
      id: this.claims.claim('note', raw.id),
      velocity: read.number('velocity', 0, 1, 0.8),
      position: read.number('position', EARLIEST_POSITION, MAX_CELLS, 0),
      length: read.number('length', MIN_NOTE_LENGTH, MAX_CELLS, 1),
      noteNum: read.whole('noteNum', 0, 127, 60),
      retrigger: read.whole('retrigger', 1, 8, 1),
      chance: read.whole('chance', 0, 100, STEP_DEFAULTS.chance),
      condition: this.condition(read),
    });
  }

  private lanes(read: Reader, timing: TrackTiming): readonly Lane[] {
    // Targets are kept apart within one track of one pattern. Every lane record still gives a
    // lane, even when its target had to be turned down.
    const taken = new Set<string>();
    return this.records(read, 'automation').map((raw) => {
      const lane = this.reader(raw);
      return {
        id: this.claims.claim('lane', raw.id),
        target: freeTarget(lane.text('target', ''), taken, 'lane', this.repairs, ['param', 'control']),
        stepCount: lane.whole('stepCount', 1, MAX_CELLS, timing.steps),
        lengthBeats: lane.positive('lengthBeats', MIN_BEATS, MAX_BEATS, timing.beats),
        snapToSteps: lane.flag('snapToSteps', true),
        points: lanePointsAsStored(readPoints(lane.list('points'), this.repairs)),
      };
    });
  }

  private song(patterns: readonly PatternHead[]): readonly SongRow[] {
    const heads = new Map(patterns.map((head) => [head.id, head]));
    return this.records(this.top, 'songArrangement').flatMap((raw, place) => {
      const read = this.reader(raw);
      // Goes by the leads, as the pattern may have another id now than the one that the row was
      // written with.
      const pattern = this.patterns.to(raw.pattern);
      const head = pattern && heads.get(pattern);
      if (!head) {
        // The number is the row's place in the document, counting from 1, and rows dropped before
        // it count as well.
        this.repairs.wrong('songArrangement', `Song row ${place + 1}: its pattern is missing`);
        return [];
      }
      const { tracks } = this.tracks.get(head.kitId) as KitLeads;
      // Those of other kits wait for the row to get their pattern again.
      const kits = [tracks, ...[...this.tracks.values()].map((kit) => kit.tracks)];
      // A track that no kit knows drops out of the list without a repair.
      const disabled = read.list('disabled').flatMap((track) => kits.find((kit) => kit.to(track))?.to(track) ?? []);
      return rowRecord({
        id: this.claims.claim('row', raw.id),
        pattern: head.id,
        repeats: read.whole('repeats', 1, 999, 1),
        // No row lasts nothing: it is as long as its pattern then.
        beats: read.has('beats') && !(Number(raw.beats) <= 0) ? read.number('beats', MIN_BEATS, MAX_BEATS) : null,
        offset: read.number('offset', 0, Number.MAX_VALUE, 0),
        bpm: read.has('bpm') ? read.number('bpm', BPM.min, BPM.max) : null,
        transpose: read.whole('transpose', -12, 12, 0),
        disabled: [...new Set(disabled)],
      });
    });
  }

  private samples(): readonly SoundRef[] {
    // The first entry for a hash decides the name. Repeats and entries without a hash are passed
    // over in silence.
    const listed = new Set<unknown>();
    return this.records(this.top, 'samples').flatMap(({ hash, name }) => {
      if (typeof hash !== 'string' || !hash || listed.has(hash)) return [];
      listed.add(hash);
      return [{ hash, name: typeof name === 'string' ? name : '' }];
    });
  }

  private perTrackMidi(): Project['perTrackMidi'] {
    // Both directions are off unless the document says otherwise.
    const read = this.reader(this.top.record('perTrackMidi'));
    return { in: read.flag('in', false), out: read.flag('out', false) };
  }
}
