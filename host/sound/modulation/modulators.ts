/**
 * The running modulators of one owner: a track's own, or those inside one of its voices. A voice's set reads what it
 * shares with all others from the track's.
 */
import { LFO_TYPE_IDS, LFO_WAVE_IDS } from '../../../vocabulary/index';
import { hash32, TAU } from '../maths';
import { isClose } from './curve';
import { DrawnEnvelope } from './drawn_envelope';
import { ENV, Envelope } from './envelope';
import { cyclicWaveAt, Draws, isRandom, randomWaveAt } from './lfo';
import { CYCLE_BEATS, FIELD, FIELDS, MOD_KIND, type ModProgram, movedField, SCOPE } from './program';

/** The musical time that modulators and lanes follow. */
export interface Pulse {
  /** Frames since the core began. */
  frame: number;
  /** Beats since the pattern was entered, and whether they run. */
  beat: number;
  /** Beats of the song, or of all patterns since Play, that lie before these. */
  lead: number;
  playing: boolean;
  beatsPerFrame: number;
  rate: number;
  seed: number;
}

const NONE: ModProgram = {
  count: 0,
  ids: new Int32Array(0),
  kinds: new Uint8Array(0),
  scopes: new Uint8Array(0),
  fields: new Float64Array(0),
  waves: new Uint8Array(0),
  modes: new Uint8Array(0),
  synced: new Uint8Array(0),
  retriggers: new Uint8Array(0),
  curves: [],
  order: new Int32Array(0),
  linkTo: new Int32Array(0),
  linkField: new Int32Array(0),
  routeSlots: new Int32Array(0),
  routeStarts: new Int32Array(1),
  routeMods: new Int32Array(0),
  routeInVoice: new Uint8Array(0),
  inVoice: false,
  movesOscillators: false,
  reaches: new Float64Array(0),
  movesStrip: false,
};

export class Modulators {
  program: ModProgram = NONE;
  /** What each modulator gives now, its depth included: a share of its target's range. */
  outputs = new Float64Array(0);
  /** The program's fields, moved by links. */
  private fields = new Float64Array(0);
  /** What links add to each field, as a share of its range. */
  private travels = new Float64Array(0);
  private linked = new Uint8Array(0);
  private hasLinks = false;
  private envelopes: Envelope[] = [];
  private drawn: DrawnEnvelope[] = [];
  /** Cycles walked at `anchors`, from which an LFO's place follows without being stepped. */
  private places = new Float64Array(0);
  private anchors = new Float64Array(0);
  private speeds = new Float64Array(0);
  private levels = new Float64Array(0);
  /** Levels that random waves move between, the note each has begun with, and the seed they were drawn with. */
  private draws: Draws[] = [];
  private notes = new Float64Array(0);
  private seed = Number.NaN;
  private velocity = 1;
  /** 1 for each modulator that a step has freed its notes from: what those drive stands as if they were gone. */
  freed: Uint8Array | null = null;

  /** `scope` tells which share of the program runs here. */
  constructor(
    private readonly scope: number,
    private readonly owner: number,
  ) {}

  /** Takes another program over: a modulator that both have runs on. */
  adopt(program: ModProgram): void {
    if (program === this.program) return;
    const before = this.program;
    const { count } = program;
    const { envelopes, drawn, places, anchors, speeds, levels, outputs, notes } = this;
    this.program = program;
    this.outputs = new Float64Array(count);
    this.fields = program.fields.slice();
    this.travels = new Float64Array(count * FIELDS);
    this.linked = new Uint8Array(count);
    this.places = new Float64Array(count);
    this.anchors = new Float64Array(count);
    this.speeds = new Float64Array(count);
    this.levels = new Float64Array(count);
    this.envelopes = [];
    this.drawn = [];
    this.draws = Array.from(program.ids, () => new Draws());
    this.notes = new Float64Array(count);
    this.seed = Number.NaN;
    this.hasLinks = program.linkTo.some((to) => to >= 0);
    for (let i = 0; i < count; i++) {
      const old = before.ids.indexOf(program.ids[i]);
      this.envelopes.push(envelopes[old] ?? new Envelope());
      this.drawn.push(drawn[old] ?? new DrawnEnvelope());
      if (program.linkTo[i] >= 0) this.linked[program.linkTo[i]] = 1;
      if (old < 0) continue;
      this.places[i] = places[old];
      this.anchors[i] = anchors[old];
      this.speeds[i] = speeds[old];
      this.levels[i] = levels[old];
      this.outputs[i] = outputs[old];
      this.notes[i] = notes[old];
    }
  }

  /** Goes on as those of another voice would, which have the same program. */
  follow(other: Modulators): void {
    this.velocity = other.velocity;
    this.places.set(other.places);
    this.anchors.set(other.anchors);
    this.speeds.set(other.speeds);
    this.levels.set(other.levels);
    this.notes.set(other.notes);
    this.seed = Number.NaN;
    for (let i = 0; i < this.program.count; i++) {
      this.envelopes[i].follow(other.envelopes[i]);
      this.drawn[i].follow(other.drawn[i]);
    }
  }

  /**
   * A note starts, the track's `ordinal`-th: in a voice everything begins, on a track what is told to. `held` says that
   * others still sound, or that it takes a voice over: its envelopes rise from where they stand.
   */
  start(pulse: Pulse, ordinal: number, velocity: number, held: boolean): void {
    const { program, scope } = this;
    this.velocity = velocity;
    for (let i = 0; i < program.count; i++) {
      if (program.scopes[i] !== scope) continue;
      if (program.kinds[i] === MOD_KIND.lfo) this.startLfo(i, pulse, ordinal);
      else if (scope === SCOPE.voice || !held || program.retriggers[i] === 1) {
        if (scope === SCOPE.voice && !held) this.envelopes[i].silence();
        this.envelopes[i].start();
        this.drawn[i].start();
      }
    }
  }

  /** Starts the note-triggered LFOs over, for the note of that ordinal. */
  restartLfos(pulse: Pulse, ordinal: number): void {
    const { program } = this;
    for (let i = 0; i < program.count; i++) {
      if (program.kinds[i] === MOD_KIND.lfo && program.scopes[i] === this.scope) this.startLfo(i, pulse, ordinal);
    }
  }

  private startLfo(i: number, pulse: Pulse, ordinal: number): void {
    const mode = this.program.modes[i];
    if (mode === LFO_TYPE_IDS.continuous) return;
    this.places[i] = 0;
    this.anchors[i] = 0;
    this.speeds[i] = 0;
    // What is held is the wave as it runs freely, frozen at this moment.
    if (mode === LFO_TYPE_IDS.hold) this.runLfo(i, pulse);
    else {
      this.notes[i] = ordinal;
      this.draw(i, pulse);
    }
    this.anchors[i] = pulse.frame;
  }

  letGo(): void {
    const { program } = this;
    for (let i = 0; i < program.count; i++) {
      if (program.scopes[i] !== this.scope || program.kinds[i] === MOD_KIND.lfo) continue;
      this.envelopes[i].letGo();
      this.drawn[i].letGo(program.curves[i], program.modes[i], program.fields, i * FIELDS);
    }
  }

  /**
   * Works out every output for the moment `frames` after the last time. `shared` are the track's modulators, for those
   * of a voice.
   */
  run(pulse: Pulse, frames: number, shared: Modulators | null): void {
    const { program, scope, outputs, travels, levels, fields } = this;
    const { order, scopes, linkTo, linkField, kinds } = program;
    const { freed } = this;
    if (this.hasLinks) travels.fill(0);
    for (let k = 0; k < order.length; k++) {
      const i = order[k];
      if (scopes[i] === scope || (scope === SCOPE.track && this.runsFree(i))) {
        if (this.linked[i] === 1) this.moveFields(i);
        const at = i * FIELDS;
        let depth = fields[at + FIELD.depth];
        if (kinds[i] === MOD_KIND.lfo) {
          if (program.modes[i] !== LFO_TYPE_IDS.hold) this.runLfo(i, pulse);
        } else {
          depth *= 1 - fields[at + FIELD.velocity] * (1 - this.velocity);
          this.runEnvelope(i, pulse, frames);
        }
        outputs[i] = depth * levels[i];
      } else if (shared !== null) outputs[i] = shared.outputs[i];
      else continue;
      if (linkTo[i] >= 0 && (freed === null || freed[i] !== 1))
        travels[linkTo[i] * FIELDS + linkField[i]] += outputs[i];
    }
  }

  /** On a track it runs on between the notes: a voice begins with it where it is there. */
  private runsFree(i: number): boolean {
    return this.program.kinds[i] === MOD_KIND.lfo && this.program.modes[i] === LFO_TYPE_IDS.continuous;
  }

  private moveFields(i: number): void {
    const { fields, travels, program } = this;
    for (let field = 0; field < FIELDS; field++) {
      const at = i * FIELDS + field;
      fields[at] = travels[at] === 0 ? program.fields[at] : movedField(field, program.fields[at], travels[at]);
    }
  }

  private runLfo(i: number, pulse: Pulse): void {
    const { program, places, anchors, speeds, fields, levels } = this;
    const at = i * FIELDS;
    const mode = program.modes[i];
    const synced = program.synced[i] === 1;
    const beats = CYCLE_BEATS[Math.floor(fields[at + FIELD.syncDiv] + 0.5)];
    const speed = synced ? pulse.beatsPerFrame / beats : fields[at + FIELD.speed] / pulse.rate;
    if (synced && pulse.playing && (mode === LFO_TYPE_IDS.continuous || mode === LFO_TYPE_IDS.hold)) {
      // The frame of a note on the beat may lie just before it: the cycle that begins there counts.
      places[i] = (pulse.beat + pulse.lead) / beats + speed;
      anchors[i] = pulse.frame;
    } else if (speed !== speeds[i] && speeds[i] !== 0) {
      // A new speed counts from here; the first one from the core's beginning or the note's.
      places[i] += (pulse.frame - anchors[i]) * speeds[i];
      anchors[i] = pulse.frame;
    }
    speeds[i] = speed;
    let place = places[i] + (pulse.frame - anchors[i]) * speed;
    // One-shots hold the value at their end, not the one their next cycle would begin with.
    if (mode === LFO_TYPE_IDS['single-shot']) place = Math.min(place, 1 - 1e-9);
    else if (mode === LFO_TYPE_IDS['half-shot']) place = Math.min(place, 0.5 - 1e-9);
    const wave = program.waves[i];
    const offset = fields[at + FIELD.offset];
    if (isRandom(wave)) {
      levels[i] = place;
      if (pulse.seed !== this.seed) this.reseed(pulse);
      randomWaveAt(levels, i, wave, this.draws[i], fields, at + FIELD.offset);
    } else {
      levels[i] = place + offset;
      cyclicWaveAt(levels, i, wave);
    }
  }

  /** Every random wave draws anew. */
  private reseed(pulse: Pulse): void {
    this.seed = pulse.seed;
    for (let i = 0; i < this.draws.length; i++) this.draw(i, pulse);
  }

  /** A wave that starts with a note takes other levels each time. */
  private draw(i: number, pulse: Pulse): void {
    this.draws[i].start(hash32(pulse.seed, this.owner, this.program.ids[i], this.notes[i]));
  }

  private runEnvelope(i: number, pulse: Pulse, frames: number): void {
    const { program, fields, levels } = this;
    const at = i * FIELDS;
    if (program.kinds[i] === MOD_KIND.adsr) {
      const envelope = this.envelopes[i];
      const { knobs } = envelope;
      knobs[ENV.attack] = fields[at + FIELD.attack] * pulse.rate;
      knobs[ENV.decay] = fields[at + FIELD.decay] * pulse.rate;
      knobs[ENV.sustain] = fields[at + FIELD.sustain];
      knobs[ENV.release] = fields[at + FIELD.release] * pulse.rate;
      knobs[ENV.curve] = fields[at + FIELD.curve];
      knobs[ENV.loudness] = program.reaches[i] * fields[at + FIELD.depth];
      envelope.advance(frames);
      levels[i] = envelope.level;
      return;
    }
    const share =
      program.synced[i] === 1
        ? (pulse.beatsPerFrame * 4) / fields[at + FIELD.timeSteps]
        : 1 / (fields[at + FIELD.timeSecs] * pulse.rate);
    const drawn = this.drawn[i];
    drawn.pace = share;
    drawn.reach = program.reaches[i] * fields[at + FIELD.depth];
    drawn.advance(program.curves[i], program.modes[i], fields, at, frames);
    levels[i] = drawn.level;
  }

  /** Whether straight lines can stand in for all that runs here over the next frames. */
  isStraight(frames: number): boolean {
    const { program, scope, speeds, freed } = this;
    const { scopes, linkTo } = program;
    for (let i = 0; i < program.count; i++) {
      if (freed !== null && freed[i] === 1) continue;
      // What another one drives may do anything.
      if (linkTo[i] >= 0 && scopes[linkTo[i]] === scope) return false;
      if (scopes[i] !== scope) continue;
      const kind = program.kinds[i];
      if (kind === MOD_KIND.adsr) {
        if (!this.envelopes[i].isStraight(frames)) return false;
      } else if (kind === MOD_KIND.drawn) {
        const { curves, modes } = program;
        if (!this.drawn[i].isStraight(curves[i], modes[i], this.fields, i * FIELDS, frames)) return false;
      } else if (program.modes[i] !== LFO_TYPE_IDS.hold) {
        const wave = program.waves[i];
        if (wave !== LFO_WAVE_IDS.sine && wave !== LFO_WAVE_IDS.drift) return false;
        const turn = TAU * speeds[i] * frames;
        const change = program.reaches[i] * this.fields[i * FIELDS + FIELD.depth] * turn;
        if (!isClose(change, change * turn)) return false;
      }
    }
    return true;
  }

  /** Adds to `travels` how far all modulators together move the slot of a route, as a share of its range. */
  addTravel(route: number, freed: Uint8Array | null, travels: Float64Array, at: number): void {
    const { routeStarts, routeMods } = this.program;
    let sum = travels[at];
    for (let k = routeStarts[route]; k < routeStarts[route + 1]; k++) {
      const i = routeMods[k];
      if (freed === null || freed[i] === 0) sum += this.outputs[i];
    }
    travels[at] = sum;
  }
}
