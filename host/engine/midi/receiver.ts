/**
 * Everything that arrives from outside: keys play and are recorded, controllers move what they are mapped to, or are
 * caught by whoever waits for one. The sound hears of it at once; the view is told what is to be shown or written.
 */
import {
  type CcControl,
  CTRL_PARAM_BASES,
  type CtrlKind,
  ctrlCurveOf,
  ctrlCurveShape,
  ctrlKind,
  ctrlRange,
  type KitId,
  MOD_CC_FIELDS,
  type Pad,
  type PatternId,
  padParamValue,
  raisedBy,
  SYNC_DIVISIONS,
  type TrackId,
} from '../../../vocabulary';
import type { Arrival } from '../../../vocabulary/bridge';
import { fxOf, fxPlaceOfId } from '../../sound/program';
import type { Road } from '../../sound/transport/road';
import { allPads, findPad } from '../store/tree';
import { type Control, ControlReader } from './control_reader';
import { type Ear, hearers, kitHears, type Learn, learnChannels, playsApp } from './hearing';
import { type Driven, drivenBy, heldField, heldKitFx, heldParam, isMappedTo, PickUp, sweptValue } from './mappings';
import type { Outcomes } from './outcomes';
import type { Sender } from './sender';
import { isMidiTrack, type MidiDevice, midiOf } from './wiring';

/** What the receiver has to know of the moment. */
export interface Scene extends Ear {
  readonly kitId: KitId | null;
  /** The pattern that plays, null while nothing does. */
  readonly playing: PatternId | null;
  readonly viewed: PatternId;
  readonly step: number;
  readonly recording: boolean;
  readonly playThrough: boolean;
  readonly silentStepEntry: boolean;
}

/** A track that a key has reached, and what has come of it there. */
interface Reached {
  readonly track: TrackId;
  readonly note: number;
  readonly sounds: boolean;
  readonly recorded: boolean;
}

/** A message's bytes; one of two has a 0 at its end. */
type Raw = [status: number, first: number, second: number];

const SUSTAIN = 64;
const ALL_SOUND_OFF = 120;
const RESET_CONTROLLERS = 121;
const LOCAL_CONTROL = 122;
const ALL_NOTES_OFF = 123;
/** How long the second of a pair may take, and how long a hand that turns a controller may pause, in ms. */
const PAIR = 10;
const PAUSE = 500;

/** Whether it has one value only, as a program and a pressure do. */
const isShort = ([status]: Raw): boolean => status >> 4 === 0xc || status >> 4 === 0xd;
/** A device's channel. Names may end in a number, and have no line break. */
const sourceOf = (device: string, channel: number): string => `${device}\n${channel}`;
const keyOf = (control: Control): string => `${control.kind}:${control.address}`;
const isPedal = ([control]: readonly Control[]): boolean => control?.kind === 'cc' && control.address === SUSTAIN;

export class Receiver {
  /** Velocity of tracks that do not keep the controller's. */
  velocity = 0.8;
  private readonly readers = new Map<string, ControlReader>();
  private readonly keys = new Map<string, readonly Reached[]>();
  /** Keys let go under a pedal that is down. */
  private readonly pedals = new Map<string, Reached[]>();
  /** Bends, pressure and pedals that are not at rest, with the tracks that they have moved. */
  private readonly raised = new Map<string, { readonly from: MidiDevice; readonly rest: Raw; tracks: Set<TrackId> }>();
  private readonly strokes = new Map<string, ReturnType<typeof setTimeout>>();
  /** Controllers of instruments under a hand. */
  private readonly touches = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly pickUp = new PickUp();
  private learn: Learn | null = null;
  /** A controller that may be the first of a pair. */
  private first: { readonly control: Control; readonly source: string; timer: ReturnType<typeof setTimeout> } | null =
    null;

  constructor(
    private readonly road: Road,
    private readonly sender: Sender,
    private readonly outcomes: Outcomes,
    private readonly scene: () => Scene,
  ) {}

  /** A channel's message. `late`: ms since it was played. */
  hear(device: MidiDevice, [, status, first, second]: Arrival, late: number): void {
    const channel = (status & 0x0f) + 1;
    const source = sourceOf(device.key, channel);
    const kind = status & 0xf0;
    if (kind === 0x90 && second > 0) this.press(device, channel, first, second / 127, late);
    else if (kind === 0x80 || kind === 0x90) this.lift(source, first);
    else if (kind === 0xb0 && first === ALL_SOUND_OFF) this.release(source);
    else if (kind === 0xb0 && first >= ALL_NOTES_OFF) this.liftAll(source);
    else if (kind === 0xb0 && first === RESET_CONTROLLERS) this.reset(device, channel);
    else if (kind !== 0xb0 || first !== LOCAL_CONTROL) {
      const controls = this.readerOf(source).read(status, first, second);
      if (this.learn && this.catches(source, channel, controls)) return;
      this.move(device, channel, controls, [status, first, second]);
    }
  }

  /** Instruments hear of it, too: they know more controllers than are followed here. It is no controller itself. */
  private reset(device: MidiDevice, channel: number): void {
    this.rest(device.key, channel);
    for (const pad of hearers(this.scene(), device, channel)) {
      const passes = isMidiTrack(pad) && !this.isOwn(pad, device, channel);
      if (passes) this.sender.through(pad.id, [[0xb0, RESET_CONTROLLERS, 0]]);
    }
  }

  private readerOf(source: string): ControlReader {
    const reader = this.readers.get(source) ?? new ControlReader();
    this.readers.set(source, reader);
    return reader;
  }

  /** A device has left: nobody will let its keys and wheels go. */
  leave(device: string): void {
    for (let channel = 1; channel <= 16; channel++) {
      this.release(sourceOf(device, channel));
      this.rest(device, channel);
    }
  }

  /** Its pedal comes up, and what else it has raised goes back. */
  private rest(device: string, channel: number): void {
    const source = sourceOf(device, channel);
    this.turnPedal(source, false);
    for (const { from, rest } of [...this.raised.values()]) {
      if (from.key === device && (rest[0] & 0x0f) + 1 === channel) {
        this.move(from, channel, this.readerOf(source).read(...rest), rest);
      }
    }
  }

  // Keys

  private press(device: MidiDevice, channel: number, note: number, struck: number, late: number): void {
    const scene = this.scene();
    const source = sourceOf(device.key, channel);
    const key = `${source} ${note}`;
    this.lift(source, note);
    const velocityOn = (pad: Pad) => (pad.params.midiVelocity === false ? this.velocity : struck);
    const { selected, playing, step } = scene;
    const enters = step >= 0 && selected && playsApp(scene, device);
    if (enters && (!playing || (!scene.recording && scene.rig.midiInRoute === 'selected'))) {
      const velocity = velocityOn(selected);
      this.damp(source, note, [selected]);
      this.outcomes.add('stepEntry', { pad: selected.id, step, note, velocity });
      const sounds = !playing || !scene.silentStepEntry;
      if (sounds) this.sound(selected, device, channel, note, velocity, scene.viewed, step);
      this.keys.set(key, [{ track: selected.id, note, sounds, recorded: false }]);
      return;
    }
    const recorded = playing !== null && scene.recording;
    const sounds = !recorded || scene.playThrough;
    const pads = hearers(scene, device, channel, note);
    this.damp(source, note, pads);
    for (const pad of pads) {
      // The selected track may be of a kit that is only on the screen.
      const pattern = playing && scene.kit?.pads[pad.id] ? playing : scene.viewed;
      if (sounds) this.sound(pad, device, channel, note, velocityOn(pad), pattern, -1);
      if (recorded) this.road.send('recordNoteOn', pad.id, note, velocityOn(pad), late);
    }
    if (pads.length > 0) {
      this.keys.set(
        key,
        pads.map(({ id }) => ({ track: id, note, sounds, recorded })),
      );
    }
  }

  private sound(
    pad: Pad,
    device: MidiDevice,
    channel: number,
    note: number,
    velocity: number,
    pattern: PatternId,
    step: number,
  ): void {
    this.road.send('outsideNoteOn', pad.id, note, velocity, pattern, step, this.isOwn(pad, device, channel));
  }

  /** Played on the track's own instrument, which has heard it, unless its keys do not play it themselves. */
  private isOwn(pad: Pad, device: MidiDevice, channel: number): boolean {
    return this.sender.plays(pad, device.key, channel) && !midiOf(pad).echo;
  }

  private lift(source: string, note: number): void {
    const key = `${source} ${note}`;
    const reached = this.keys.get(key);
    if (!reached) return;
    this.keys.delete(key);
    const sustained = this.pedals.get(source);
    for (const one of reached) {
      if (sustained && !this.claims(one.track)) sustained.push(one);
      else this.end(one);
    }
  }

  /** What the pedal has kept of a key on a track ends when it is struck there again. */
  private damp(source: string, note: number, pads: readonly Pad[]): void {
    const sustained = this.pedals.get(source);
    if (!sustained) return;
    const isStruck = (one: Reached) => one.note === note && pads.some(({ id }) => id === one.track);
    this.pedals.set(
      source,
      sustained.filter((one) => !isStruck(one)),
    );
    for (const one of sustained) if (isStruck(one)) this.end(one);
  }

  /** The last key or pedal to let go of a note ends it. */
  private end({ track, note, sounds, recorded }: Reached): void {
    const others = [...this.keys.values(), ...this.pedals.values()]
      .flat()
      .filter((one) => one.track === track && one.note === note);
    if (sounds && !others.some((one) => one.sounds)) this.road.send('outsideNoteOff', track, note);
    if (recorded && !others.some((one) => one.recorded)) this.road.send('recordNoteOff', track, note);
  }

  private release(source: string): void {
    this.turnPedal(source, false);
    this.liftAll(source);
  }

  /** A keyboard may ask for it when its last key comes up: the pedal keeps what it keeps. */
  private liftAll(source: string): void {
    for (let note = 0; note < 128; note++) this.lift(source, note);
  }

  private turnPedal(source: string, down: boolean): void {
    const sustained = this.pedals.get(source);
    if (down) {
      if (!sustained) this.pedals.set(source, []);
      return;
    }
    this.pedals.delete(source);
    for (const one of sustained ?? []) this.end(one);
  }

  /** Whether a track uses the pedal for something else. */
  private claims(track: TrackId): boolean {
    const pad = findPad(this.scene().project, track);
    const pedal: Control = { kind: 'cc', address: SUSTAIN, value: 0 };
    return (
      pad !== null &&
      (Object.values(pad.ccMap ?? {}).some((entry) => isMappedTo(entry, pedal)) || knobFor(pad, [pedal]) !== null)
    );
  }

  // Learn

  /** Whether anything is there to listen to. */
  arm(learn: Learn): void {
    this.disarm();
    if (learnChannels(this.scene(), learn)?.length !== 0) this.learn = learn;
  }

  disarm(): void {
    this.learn = null;
    if (this.first) clearTimeout(this.first.timer);
    this.first = null;
  }

  private catches(source: string, channel: number, controls: readonly Control[]): boolean {
    const channels = learnChannels(this.scene(), this.learn as Learn);
    if (channels && !channels.includes(channel)) return false;
    if (controls.length === 0) return true;
    const { first } = this;
    const [control, pair] = controls;
    if (first) {
      const completes = first.source === source && pair && first.control.address + 32 === control.address;
      this.caught(completes ? pair : first.control);
    } else if (control.kind === 'cc' && control.address < 32) {
      this.first = { control, source, timer: setTimeout(() => this.caught(control), PAIR) };
    } else this.caught(control);
    return true;
  }

  private caught({ kind, address }: Control): void {
    const { learn } = this;
    this.disarm();
    if (!learn) return;
    const { track: pad, paramId, min, max } = learn;
    this.outcomes.add('learnResult', { pad, paramId, kind: ctrlKind(kind).code, address, min, max });
  }

  // Controllers

  /** What comes to rest does so on every track that it has moved, whichever of them would hear it now. */
  private reached(scene: Scene, device: MidiDevice, channel: number, raw: Raw): readonly Pad[] {
    const pads = hearers(scene, device, channel);
    const raised = raisedBy(raw);
    if (!raised) return pads;
    const key = `${device.key} ${raised.what}`;
    const tracks = new Set([...(this.raised.get(key)?.tracks ?? []), ...pads.map(({ id }) => id)]);
    if (raised.up) {
      const [[status, first, second = 0]] = raised.rest;
      this.raised.set(key, { from: device, rest: [status, first, second], tracks });
      return pads;
    }
    this.raised.delete(key);
    return [...tracks].flatMap((track) => findPad(scene.project, track) ?? []);
  }

  private move(device: MidiDevice, channel: number, controls: readonly Control[], raw: Raw): void {
    const scene = this.scene();
    if (kitHears(scene, device, channel)) this.moveKit(scene, controls);
    const pedal = isPedal(controls);
    for (const pad of this.reached(scene, device, channel, raw)) {
      const own = this.isOwn(pad, device, channel);
      if (this.moveMapped(scene, pad, controls) || this.moveKnob(scene, pad, controls, own) || pedal) continue;
      if (isMidiTrack(pad)) {
        if (own) continue;
        if (controls.length > 0) this.touch(pad.id, controls[0].kind, controls[0].address);
        const message = isShort(raw) ? raw.slice(0, 2) : raw;
        this.sender.through(pad.id, this.readerOf(sourceOf(device.key, channel)).whole(message));
      } else if (controls[0]?.kind === 'pb') {
        this.road.send('outsideBend', pad.id, Math.max(-1, (controls[0].value - 8192) / 8191));
      }
    }
    if (pedal) this.turnPedal(sourceOf(device.key, channel), raw[2] >= 64);
  }

  private takes(scene: Scene, key: string, value: number, setting: number, range: number): boolean {
    if (scene.rig.ccTakeover !== 'pickup') return true;
    return this.pickUp.takes(key, value, setting, Math.abs(range) / 127, Date.now());
  }

  private moveKit(scene: Scene, controls: readonly Control[]): void {
    const { kit, kitId } = scene;
    if (!kit || !kitId) return;
    for (const [key, entry] of Object.entries(kit.ccMap)) {
      const control = controls.find((one) => isMappedTo(entry, one));
      const held = control && heldKitFx(key, sweptValue(entry, control.value));
      if (!held) continue;
      const setting = fxOf(kit.fxParams)[fxPlaceOfId(held.id)];
      if (!this.takes(scene, `${kitId} ${key}`, held.value, setting, entry.max - entry.min)) continue;
      this.road.send('previewKitFxParam', kitId, held.id, held.value);
      this.outcomes.add('kitFxReflect', { kitId, paramId: held.id, value: held.value });
    }
  }

  /** Whether the track has a mapping for it. */
  private moveMapped(scene: Scene, pad: Pad, controls: readonly Control[]): boolean {
    let mapped = false;
    for (const [key, entry] of Object.entries(pad.ccMap ?? {})) {
      const control = controls.find((one) => isMappedTo(entry, one));
      const driven = control && drivenBy(key);
      if (!driven) continue;
      mapped = true;
      const swept = sweptValue(entry, control.value);
      const value =
        driven.kind === 'mod'
          ? heldField(driven.field, swept)
          : heldParam(pad.params, key, swept, scene.project.info.baseTuning);
      const setting = settingOf(pad, scene.kit?.order.indexOf(pad.id) ?? 0, key, driven);
      if (!this.takes(scene, `${pad.id} ${key}`, value, setting, entry.max - entry.min)) continue;
      if (driven.kind === 'mod') {
        const { isEnv, mod, field } = driven;
        this.outcomes.add('modParam', { pad: pad.id, isEnv: isEnv ? 1 : 0, modId: mod, field, value });
        continue;
      }
      this.road.send('setPadParamRamp', -2, pad.id, driven.id, value, -1);
      this.outcomes.add('paramReflect', { pad: pad.id, paramId: driven.id, value });
      this.record(scene, pad, driven.id, value);
    }
    return mapped;
  }

  /** A knob of an instrument's controller, or one that a recording is about to make, though never for the pedal. */
  private moveKnob(scene: Scene, pad: Pad, controls: readonly Control[], own: boolean): boolean {
    if (!isMidiTrack(pad) || controls.length === 0) return false;
    const found = knobFor(pad, controls);
    if (!found && (isPedal(controls) || !midiOf(pad).record || !scene.playing)) return false;
    const { kind, address, value } = found ?? controls[0];
    // An instrument may also send back what a lane has just told it.
    if (!own) {
      this.touch(pad.id, kind, address);
      this.sender.control(pad.id, kind, address, value);
    }
    this.outcomes.add('padCcKnob', { pad: pad.id, kind: ctrlKind(kind).code, address, value14: value });
    this.record(scene, pad, CTRL_PARAM_BASES[kind] + address, value);
    return true;
  }

  /** A hand turns a controller of an instrument, also on the screen: nothing else moves that until the hand rests. */
  touch(track: TrackId, kind: CtrlKind, address: number): void {
    const param = CTRL_PARAM_BASES[kind] + address;
    const key = `${track} ${param}`;
    if (!this.touches.has(key)) this.road.send('setParamTouch', -2, track, param, 1);
    clearTimeout(this.touches.get(key));
    const end = () => {
      this.touches.delete(key);
      this.road.send('setParamTouch', -2, track, param, 0);
    };
    this.touches.set(key, setTimeout(end, PAUSE));
  }

  /** Into a lane, on the one track that takes controllers down. */
  private record(scene: Scene, pad: Pad, param: number, value: number): void {
    if (!midiOf(pad).record || !scene.playing) return;
    const key = `${pad.id} ${param}`;
    clearTimeout(this.strokes.get(key));
    this.road.send('recordController', pad.id, param, value);
    this.strokes.set(
      key,
      setTimeout(() => this.endStroke(key), PAUSE),
    );
  }

  private endStroke(key: string): void {
    const [track, param] = key.split(' ');
    clearTimeout(this.strokes.get(key));
    this.strokes.delete(key);
    this.road.send('recordParamEnd', track as TrackId, Number(param));
  }

  /** A track that takes no more controllers down has none under a hand. */
  settle(): void {
    const recording = allPads(this.scene().project).find((pad) => pad.midi?.record)?.id;
    for (const key of [...this.strokes.keys()]) if (!key.startsWith(`${recording} `)) this.endStroke(key);
  }
}

const inputOfKnob = ({ kind, ccNum, inputKind, inputCc }: CcControl) => ({
  kind: ctrlKind(inputCc === undefined ? kind : (inputKind ?? kind)).name,
  address: inputCc ?? ccNum,
});

/** What a knob makes of the travel of its input, as its output; null when no knob listens. */
function knobFor(pad: Pad, controls: readonly Control[]): Control | null {
  for (const knob of pad.ccControls ?? []) {
    const control = controls.find((one) => keyOf(one) === keyOf({ ...inputOfKnob(knob), value: 0 }));
    if (!control) continue;
    const { lo, hi } = ctrlRange(knob);
    const travel = control.value / ctrlKind(control.kind).wireMax;
    const value = Math.round(lo + (hi - lo) * ctrlCurveShape(ctrlCurveOf(knob), travel, lo, hi));
    return { kind: ctrlKind(knob.kind).name, address: knob.ccNum, value };
  }
  return null;
}

/** Where a mapped parameter stands, in the units of its mapping. */
function settingOf(pad: Pad, place: number, key: string, driven: Driven): number {
  if (driven.kind === 'param') return Number(padParamValue(pad.params, place, key) ?? 0);
  const mods = (driven.isEnv ? pad.envs : pad.lfos) as readonly (object & { readonly id: number })[] | undefined;
  const name = MOD_CC_FIELDS[driven.field];
  const stored = (mods?.find(({ id }) => id === driven.mod) as Record<string, unknown> | undefined)?.[name];
  if (name === 'syncDiv') return SYNC_DIVISIONS.length - 1 - SYNC_DIVISIONS.findIndex(({ label }) => label === stored);
  return name === 'speed' ? 1 / Math.max(1e-6, Number(stored)) : Number(stored ?? 0);
}
