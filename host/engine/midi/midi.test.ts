/*
 * Feeds raw MIDI messages to the engine and checks what comes out on three ways: commands for the
 * sound, bytes for instruments and outcomes for the view. `Desk` joins a real store, road, door
 * and rig; `hear` brings messages in, and `play` reports back as the sound does. `said`, `sent`
 * and `outcomes` take away what has gathered since they were last asked, so some calls stand there
 * just to empty them before the step that counts. A few tests use the clock, the control reader,
 * the sweep or pick-up by themselves.
 */
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import {
  type CcMapEntry,
  CTRL_PARAM_BASES,
  MIDI_UI_STRIDE,
  type MidiUiRecord,
  midiUiRecord,
  type PlayheadTrail,
  playheadFrame,
  playheadTrail,
  type TrackId,
  UNSETTLED,
} from '../../../vocabulary';
import type { Departure, ToPage } from '../../../vocabulary/bridge';
import type { MidiOut } from '../../sound/transport/notes';
import { type Order, Road } from '../../sound/transport/road';
import { midiActions } from '../calls/midi';
import { Door } from '../door';
import { MidiRig } from '../midi_rig';
import { ProjectStore } from '../store/store';
import { ClockIn } from './clock_in';
import { ControlReader } from './control_reader';
import { PickUp, sweptValue } from './mappings';
import { Midi } from './midi';

/**
 * A message names its device by maker and name with a line break between, while the rig binds the
 * same one as `midi:Keys`.
 */
const KEYS = 'Maker\nKeys';
const SYNTH = 'Maker\nSynth';
const device = (name: string) => ({ name, manufacturer: 'Maker', inputs: 1, outputs: 1, blocked: false });

/** A project with a synth and a MIDI track on channels 1 and 2, two devices, and all that leaves for them or the sound. */
class Desk {
  readonly store = new ProjectStore();
  readonly road = new Road();
  readonly pages: ToPage[] = [];
  readonly door = new Door((message) => this.pages.push(message));
  readonly midi: Midi;
  readonly commands: unknown[][] = [];
  readonly synth: TrackId;
  readonly outside: TrackId;

  constructor() {
    const { store, road, door } = this;
    store.loadProject('null');
    const { kitId } = store.project.patterns[0];
    for (const kind of ['voice', 'midi']) {
      this.edit('addTrack', { kitId, name: '', kind, voiceType: 'poly', defaultNote: 'c4' });
    }
    [this.synth, this.outside] = store.project.kits[kitId].order.slice(-2);
    this.midi = new Midi(door, store, road, new MidiRig(store, door));
    road.open({
      postMessage: (order: Order) => {
        if (order.kind === 'command') this.commands.push([...order.command]);
      },
    });
    this.edit('setPadNoteChannel', { pad: this.synth, channel: 1 });
    this.edit('setPadNoteChannel', { pad: this.outside, channel: 2 });
    // This track listens on channel 2 and sends on 5, so what passes through shows it: 0xb1 comes
    // in, 0xb4 goes out.
    this.edit('setPadMidiChannel', { pad: this.outside, channel: 5 });
    this.plug('Keys', 'Synth');
    this.midi.rig.patch({ midiInputId: 'midi:Keys', midiOutputId: 'midi:Synth' });
    // What the set-up told the sound is dropped here, but `pages` is left as it is: a test that
    // counts messages for devices awaits `sent` once beforehand.
    this.commands.length = 0;
  }

  edit(op: string, fields: object): number {
    return this.store.applyEdit(JSON.stringify({ op, ...fields }));
  }

  /**
   * Names the whole list of devices that are present; one that is left out counts as unplugged.
   */
  plug(...names: string[]): void {
    this.door.take({ notices: [['midiDevices', names.map(device)]] });
  }

  hear(from: string, ...messages: number[][]): void {
    for (const [status, first = 0, second = 0] of messages) {
      // Real wall time, the scale on which `Master` measures the age of a pulse. `performance` is
      // not among the things that are faked.
      const at = performance.timeOrigin + performance.now();
      this.door.take({ notices: [['midiIn', [from, status, first, second, at]]] });
    }
  }

  /** Names and arguments of what the sound was told since the last question. */
  said(): unknown[][] {
    return this.commands.splice(0);
  }

  outcomes(): MidiUiRecord[] {
    const numbers = this.midi.drain();
    const records = [];
    for (let at = 0; at < numbers.length; at += MIDI_UI_STRIDE) records.push(midiUiRecord(numbers, at) as MidiUiRecord);
    return records;
  }

  async departures(): Promise<Departure[]> {
    // Gives the engine a microtask in which to hand its messages to the page. Orders other than
    // `sendMidi` are taken off the list too, and dropped.
    await Promise.resolve();
    const orders = this.pages.splice(0).flatMap((page) => page.orders);
    return orders.flatMap(([, name, [list]]) => (name === 'sendMidi' ? (list as Departure[]) : []));
  }

  async sent(): Promise<(readonly number[])[]> {
    return (await this.departures()).flatMap(([, messages]) => messages);
  }

  play(events: readonly MidiOut[], trail: Partial<PlayheadTrail> = {}): void {
    // What `trail` leaves out is carried over from the last frame, so a desk that was set playing
    // stays so until a later call says otherwise.
    const frame = playheadFrame([], { ...playheadTrail(this.road.frame()), ...trail });
    this.road.hear({ frame, recorded: [], midi: events, peaks: [], ended: 0 });
  }
}

let desk: Desk;
beforeEach(() => {
  // Faked before the desk is built, so that timers it sets are caught from the start. Promises
  // stay real, and the function returned below runs after the test.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  desk = new Desk();
  return () => vi.useRealTimers();
});

test('pick-up waits for the value that a kit plays, also where it has never stored one', () => {
  const old = JSON.parse(desk.store.saveProject());
  for (const { fxParams } of old.kits) delete fxParams.outputGain;
  desk.store.loadProject(JSON.stringify(old));
  const { kitId } = desk.store.project.patterns[0];
  desk.edit('setKitInChannel', { kitId, channel: 9 });
  // Travel becomes hundredths: 60 is 0.6 and 110 is 1.1. Channel 9 is heard as status 0xb8.
  desk.edit('setKitCcMapEntry', { kitId, key: 'outputGain', entry: { cc: 30, min: 0, max: 1.27 } });
  desk.midi.rig.patch({ ccTakeover: 'pickup' });
  const turned = (...travel: number[]) => {
    desk.said();
    desk.hear(KEYS, ...travel.map((value) => [0xb8, 30, value]));
    return desk.said().flatMap(([name, , , value]) => (name === 'previewKitFxParam' ? [value] : []));
  };
  expect(turned(1, 60)).toEqual([]);
  // On its way from 0.6 to 1.1 the hand passes the gain that the kit plays without a stored value,
  // and from there on it leads.
  expect(turned(110, 120)).toEqual([1.1, 1.2]);
});

test('what moves is told from what prepares it', () => {
  const reader = new ControlReader();
  const read = (...bytes: [number, number, number]) => reader.read(...bytes).map((one) => Object.values(one).join(' '));
  expect(read(0xb3, 74, 100)).toEqual(['cc 74 100']);
  // Controller 7 may be the high half of a pair with 39. Alone, 127 counts as 127 * 128 + 127 =
  // 16383, so that full travel reaches the top; a low half of 0 then makes it 16256.
  expect(read(0xb3, 7, 127)).toEqual(['cc 7 127', 'cchr 7 16383']);
  expect(read(0xb3, 39, 0)).toEqual(['cc 39 0', 'cchr 7 16256']);
  // The parameter is 1 * 128 + 75 = 203. A high half of 64 alone gives 64 * 129 = 8256, and the
  // low half 3 then makes it 64 * 128 + 3 = 8195.
  expect([read(0xb3, 99, 1), read(0xb3, 98, 75), read(0xb3, 6, 64)]).toEqual([[], [], ['nrpn 203 8256']]);
  expect(read(0xb3, 38, 3)).toEqual(['nrpn 203 8195']);
  // The number 127, 127 selects nothing, so 6 is an ordinary controller again.
  expect([read(0xb3, 101, 127), read(0xb3, 100, 127), read(0xb3, 6, 5)]).toEqual([[], [], ['cc 6 5', 'cchr 6 645']]);
  expect(read(0xe3, 0, 64)).toEqual(['pb 0 8192']);
});

// Each row gives an entry, a value on the wire and what -12 to 12 makes of it. Value 32 is a
// travel of 0.25, below a window that starts at 0.5, and holds the minimum. A window whose ends
// are reversed counts as the whole travel. A bend goes 2 either way from the middle of the range,
// which is 0.
test.each<[string, Partial<CcMapEntry>, number, number]>([
  ['the whole travel', {}, 127, 12],
  ['a window', { inMin: 0.5, inMax: 1 }, 32, -12],
  ['a reversed window is none', { inMin: 0.9, inMax: 0.1 }, 0, -12],
  ['a taper', { inCurve: 'exp' }, 63.5, -12 + 24 * 0.1192],
  ['semitones of a bend', { kind: 'pb', bend: 2 }, 16383, 2],
])('%s is swept', (_, entry, value, swept) => {
  expect(sweptValue({ cc: 1, min: -12, max: 12, ...entry }, value)).toBeCloseTo(swept, 2);
});

test('a controller picks its parameter up, and leads until somebody else moves it', () => {
  const pick = new PickUp();
  const takes = (value: number, setting: number, now: number) => pick.takes('knob', value, setting, 0.01, now);
  // The setting is 0.5. At 0 and 0.4 the hand is still below it; 0.6 lies on the other side, so it
  // has passed. At 0.9 it leads on, since its last value is just 10 ms old.
  expect([takes(0, 0.5, 0), takes(0.4, 0.5, 10), takes(0.6, 0.5, 20), takes(0.9, 0.5, 30)]).toEqual([
    false,
    false,
    true,
    true,
  ]);
  // After seconds the project has to agree: 0.9 is what the hand gave last, so it still leads.
  // With 0.2 somebody else has moved the parameter, and 0.7 neither meets nor passes it.
  expect([takes(0.8, 0.9, 5000), takes(0.7, 0.2, 9000)]).toEqual([true, false]);
});

test('a clock with jitter gives a steady tempo, and holds it when it stops', () => {
  const clock = new ClockIn();
  // Pulses 20 ms apart make 2500 / 20 = 125, and each is off by up to 2 ms either way.
  for (let n = 0; n < 96; n++) clock.pulse(1000 + n * 20 + ((n * 7) % 5) - 2);
  expect(clock.bpm).toBeCloseTo(125, 0);
  // The last pulse came at 2898. A silence of 102 ms is no end yet, one of 1102 ms is; the tempo
  // outlives the lock.
  expect([clock.expire(3000), clock.expire(4000), clock.locked]).toEqual([false, true, false]);
  expect(clock.bpm).toBeCloseTo(125, 0);
});

// After 61 pulses at 120 the next three come as the row says: 27.8 ms apart, the first 15 ms late,
// or the first missing, which leaves a gap of 41.7 ms. The tempo after the first of them is not
// judged, for a single gap cannot tell these cases apart.
test.each<[string, number, (pulse: number) => number]>([
  ['another tempo from its second pulse on', 90, (n) => 2500 * (n / 90)],
  ['no other tempo in a pulse that stumbles', 120, (n) => (n === 1 ? 15 : 0) + 2500 * (n / 120)],
  ['no other tempo where one is lost', 120, (n) => 2500 * ((n + 1) / 120)],
])('a clock tells %s', (_, bpm, timeOf) => {
  const clock = new ClockIn();
  const jitter = (n: number) => ((n * 7) % 5) / 4;
  for (let n = -60; n <= 0; n++) clock.pulse(1000 + 2500 * (n / 120) + jitter(n));
  const heard = [1, 2, 3].map((n) => {
    clock.pulse(1000 + timeOf(n) + jitter(n));
    return clock.bpm;
  });
  for (const tempo of heard.slice(1)) expect(Math.abs(tempo / bpm - 1)).toBeLessThan(0.06);
});

describe('keys', () => {
  it('play the tracks of their device and channel, and end what they began wherever the track listens by then', () => {
    // Channels 1 and 2 belong to the two tracks; nobody listens on the third. The same key from
    // the other device is not heard at all.
    desk.hear(KEYS, [0x90, 60, 127], [0x91, 61, 127], [0x92, 62, 127]);
    expect(desk.said().map(([name, track, note]) => [name, track, note])).toEqual([
      ['outsideNoteOn', desk.synth, 60],
      ['outsideNoteOn', desk.outside, 61],
    ]);
    desk.hear(SYNTH, [0x90, 60, 127]);
    expect(desk.said()).toEqual([]);
    desk.edit('setPadNoteChannel', { pad: desk.synth, channel: 9 });
    // Velocity 0 lets the key go. The track listens on channel 9 by now, so the end has to follow
    // the note that was begun, not the present channel.
    desk.hear(KEYS, [0x90, 60, 0]);
    expect(desk.said()).toContainEqual(['outsideNoteOff', desk.synth, 60]);
  });

  it('ring under the pedal, unless the track uses it, and end with their device', () => {
    // Controller 64 drives the gain of this track and is no pedal there: its note ends with the
    // key, while the other track's rings on.
    desk.edit('setPadCcMapEntry', { pad: desk.synth, key: 'gain', entry: { cc: 64, min: 0, max: 1 } });
    desk.hear(KEYS, [0xb0, 64, 127], [0xb1, 64, 127], [0x90, 60, 9], [0x91, 61, 9], [0x80, 60, 0], [0x81, 61, 0]);
    const ends = () => desk.said().filter(([name]) => name === 'outsideNoteOff');
    expect(ends()).toEqual([['outsideNoteOff', desk.synth, 60]]);
    desk.hear(KEYS, [0xb1, 64, 0], [0x91, 70, 9]);
    expect(ends()).toEqual([['outsideNoteOff', desk.outside, 61]]);
    desk.plug('Synth');
    expect(ends()).toEqual([['outsideNoteOff', desk.outside, 70]]);
  });

  it('ring as long as a hand or a pedal holds them, whoever lets go first', () => {
    // On this route the channel chooses no track, so that channels 1 and 2 can serve as two
    // keyboards on the same one.
    desk.midi.rig.patch({ midiInRoute: 'selected' });
    desk.road.send('setUiSelection', desk.synth, -1, false, false, false);
    const notes = (...messages: number[][]) => {
      desk.hear(KEYS, ...messages);
      return desk.said().flatMap(([name, , note]) => (/^outside/.test(String(name)) ? `${name} ${note}` : []));
    };
    notes();
    // Struck again under the pedal, and still down when that comes up.
    const struck = notes([0x90, 60, 99], [0xb0, 64, 127], [0x80, 60, 0], [0x90, 60, 99], [0xb0, 64, 0]);
    // The second stroke ends the note that the pedal kept before it begins anew. No further end
    // follows when the pedal comes up, as the key is still down.
    expect(struck).toEqual(['outsideNoteOn 60', 'outsideNoteOff 60', 'outsideNoteOn 60']);
    // The same key of another keyboard.
    expect(notes([0x91, 60, 99], [0x80, 60, 0])).toEqual(['outsideNoteOn 60']);
    // Note 60 was held from channels 1 and 2. Letting go on 1 changed nothing; the last hold to go
    // ends it.
    expect(notes([0x81, 60, 0])).toEqual(['outsideNoteOff 60']);
    // A keyboard may say "all notes off" when its last key comes up. Only "all sound off" means the pedal too.
    expect(notes([0xb0, 64, 127], [0x90, 60, 99], [0xb0, 123, 0])).toEqual(['outsideNoteOn 60']);
    expect(notes([0xb0, 120, 0])).toEqual(['outsideNoteOff 60']);
    // A panic resets the controllers, too: the pedal may be gone.
    expect(notes([0xb0, 64, 127], [0x90, 60, 99], [0xb0, 123, 0])).toEqual(['outsideNoteOn 60']);
    expect(notes([0xb0, 121, 0])).toEqual(['outsideNoteOff 60']);
    // The same key on another track leaves what the pedal has kept here.
    expect(notes([0xb0, 64, 127], [0x90, 60, 99], [0x80, 60, 0])).toEqual(['outsideNoteOn 60']);
    desk.road.send('setUiSelection', desk.outside, -1, false, false, false);
    expect(notes([0x90, 60, 99])).toEqual(['outsideNoteOn 60']);
  });

  it('end with their own device, also beside one whose name goes on with a number', () => {
    desk.plug('Keys', 'Keys 1');
    desk.midi.rig.patch({ midiInRoute: 'selected', midiInputId: '@perTrack' });
    desk.road.send('setUiSelection', desk.synth, -1, false, false, false);
    desk.hear(`${KEYS} 1`, [0x91, 60, 99]);
    desk.said();
    // One name is the beginning of the other. Were devices told apart by how their names begin,
    // this would end the note that `Keys 1` holds.
    desk.hear(KEYS, [0xb0, 123, 0]);
    expect(desk.said()).toEqual([]);
    desk.hear(`${KEYS} 1`, [0xb1, 123, 0]);
    expect(desk.said()).toEqual([['outsideNoteOff', desk.synth, 60]]);
  });

  it('sound in the key of the pattern that plays, and on a kit that is only on the screen in the key of the one shown', () => {
    const { currentSongPattern: playing } = desk.store.project.cursor;
    desk.edit('addSongPattern', { name: '' });
    const { currentSongPattern: shown } = desk.store.project.cursor;
    desk.edit('addKit', { slot: shown, name: 'Other', pads: [] });
    const { kitId } = desk.store.project.patterns[1];
    desk.edit('addTrack', { kitId, name: '', kind: 'voice', voiceType: 'poly', defaultNote: 'c4' });
    desk.midi.rig.patch({ midiInRoute: 'selected' });
    desk.play([], { pattern: playing, playing: 1 });
    const keyOf = (track: TrackId) => {
      desk.road.send('setUiSelection', track, -1, false, false, false);
      desk.said();
      desk.hear(KEYS, [0x90, 60, 127]);
      // The fifth entry of the command is the pattern whose key the note takes.
      return desk.said().find(([name]) => name === 'outsideNoteOn')?.[4];
    };
    expect([desk.synth, ...desk.store.project.kits[kitId].order].map(keyOf)).toEqual([playing, shown]);
  });

  it('write into the selected step, and are recorded while the music runs', () => {
    const { cursor } = desk.store.project;
    desk.road.send('setUiSelection', desk.synth, 3, false, false, false);
    // Channel 6 belongs to neither track: a selected step takes the note all the same.
    desk.hear(KEYS, [0x95, 64, 127], [0x85, 64, 0]);
    expect(desk.said()).toContainEqual(['outsideNoteOn', desk.synth, 64, 1, cursor.currentSongPattern, 3, false]);
    expect(desk.outcomes()).toEqual([
      { name: 'stepEntry', fields: { pad: desk.synth, step: 3, note: 64, velocity: 1 } },
    ]);
    // Now the flag after the step is set and the pattern runs, so the same selection records
    // instead of writing into step 3.
    desk.road.send('setUiSelection', desk.synth, 3, true, false, false);
    desk.play([], { pattern: cursor.currentSongPattern, playing: 1 });
    desk.said();
    desk.hear(KEYS, [0x90, 65, 127], [0x80, 65, 0]);
    expect(desk.said().map(([name]) => name)).toEqual(['recordNoteOn', 'recordNoteOff']);
  });
});

describe('controllers', () => {
  it('move what they are mapped to, past the last entry to the last, and only the newest value waits for the view', () => {
    // Controller value n asks for 1 + n, far beyond a list that ends at 4. The last of the 200
    // messages has value 71, asks for 72 and is held at 4 as well.
    desk.edit('setPadCcMapEntry', { pad: desk.synth, key: 'arpOctave', entry: { cc: 20, min: 1, max: 128 } });
    desk.hear(KEYS, ...Array.from({ length: 200 }, (_, n) => [0xb0, 20, n % 128]));
    expect(new Set(desk.said().map(([, , , , value]) => value))).toEqual(new Set([1, 2, 3, 4]));
    expect(desk.outcomes()).toEqual([{ name: 'paramReflect', fields: expect.objectContaining({ value: 4 }) }]);
  });

  it('make one undo step of all they turn until somebody edits by hand', () => {
    const { store, synth: pad } = desk;
    const param = (name: string) => store.project.kits[store.project.patterns[0].kitId].pads[pad].params[name];
    const depth = () => JSON.parse(store.snapshot('history')).data.undoDepth;
    const byHand = (name: string, value: number) => {
      store.checkpoint();
      desk.edit('setKitParam', { pad, name, value });
    };
    desk.edit('addLfo', { pad, def: { target: 'gain' } });
    const { id } = store.project.kits[store.project.patterns[0].kitId].pads[pad].lfos![0];
    desk.edit('setPadCcMapEntry', { pad, key: `lfo:${id}:depth`, entry: { cc: 21, min: 0, max: 1 } });
    const turn = (value: number) => {
      // Two edits marked `turned` follow the message, for turning writes to the project in batches
      // of its own. Without that mark they would count as edits by hand.
      desk.hear(KEYS, [0xb0, 21, value]);
      desk.edit('setModField', { pad, mod: ['lfo', id], field: 'depth', value: value / 127, turned: true });
      desk.edit('reflectKitParam', { pad, name: 'filterFreq', value: 100 + value, turned: true });
    };
    byHand('gain', 0.5);
    const before = depth();
    turn(10);
    turn(127);
    expect(depth()).toBe(before + 1);
    byHand('gain', 0.4);
    turn(60);
    // One step for the gain set by hand, and a new one for the turning after it, which may not
    // join the turning before.
    expect(depth()).toBe(before + 3);
    store.undo();
    // This takes back the last turning alone: the filter returns to 100 + 127 = 227, and the gain
    // set by hand stays.
    expect([param('gain'), param('filterFreq')]).toEqual([0.4, 227]);
    store.undo();
    expect([param('gain'), param('filterFreq')]).toEqual([0.5, 227]);
    turn(20);
    // The turning after an undo has a step of its own. Had it joined an older one, this undo would
    // reach past it and change the gain.
    store.undo();
    expect(param('gain')).toBe(0.5);
  });

  it('turn the knobs of an instrument, pass through where there is none, and never return to their own device', async () => {
    desk.edit('addPadCcControl', {
      pad: desk.outside,
      control: { ccNum: 74, value: 0, inputCc: 20, min: 20, max: 100 },
    });
    await desk.sent();
    desk.hear(KEYS, [0xb1, 20, 127], [0xb1, 1, 33], [0xd1, 50, 0]);
    // Input 20 has a knob that sweeps 20 to 100 and sends 74. Controller 1 has none and keeps its
    // number and value. Pressure goes out with two bytes, without the padding it was heard with.
    expect(await desk.sent()).toEqual([
      [0xb4, 74, 100],
      [0xb4, 1, 33],
      [0xd4, 50],
    ]);
    expect(desk.outcomes().map(({ name }) => name)).toEqual(['padCcKnob']);
    desk.midi.rig.patch({ midiOutputId: 'midi:Keys' });
    // Input and output are now the same device and channel, so a message passed through would
    // return just as it came. The echo setting below allows that.
    desk.edit('setPadMidiChannel', { pad: desk.outside, channel: 2 });
    await desk.sent();
    desk.hear(KEYS, [0xb1, 1, 34]);
    expect(await desk.sent()).toEqual([]);
    desk.edit('setPadMidiEcho', { pad: desk.outside, value: true });
    desk.hear(KEYS, [0xb1, 1, 35]);
    expect(await desk.sent()).toEqual([[0xb1, 1, 35]]);
  });

  it('pass through with their numbers, which others may have changed meanwhile', async () => {
    await desk.sent();
    desk.hear(KEYS, [0xb1, 99, 1], [0xb1, 98, 75], [0xb1, 6, 64]);
    // All three leave in one departure: a value without its number would go to whichever parameter
    // was selected last on that channel.
    expect((await desk.departures()).at(-1)?.[1]).toEqual([
      [0xb4, 99, 1],
      [0xb4, 98, 75],
      [0xb4, 6, 64],
    ]);
  });

  // The pair expected holds the kind as a number and the address: 1 * 128 + 75 = 203 for the
  // numbered parameter, and 0 for the bend, which has no number.
  it.each<[string, number[][], number[]]>([
    ['a controller', [[0xb0, 80, 1]], [0, 80]],
    ['a controller that might be half of a pair', [[0xb0, 7, 1]], [0, 7]],
    [
      'a pair',
      [
        [0xb0, 7, 1],
        [0xb0, 39, 1],
      ],
      [1, 7],
    ],
    [
      'a numbered parameter',
      [
        [0xb0, 99, 1],
        [0xb0, 98, 75],
        [0xb0, 6, 1],
      ],
      [2, 203],
    ],
    ['the bend', [[0xe0, 0, 70]], [4, 0]],
  ])('%s is caught by whoever learns', (_, messages, [kind, address]) => {
    const actions = midiActions(desk.midi) as unknown as Record<string, (...args: unknown[]) => void>;
    actions.armMidiLearn(desk.synth, 65535, false, 0, 1);
    // A note and a controller on channel 6 come first, and neither may be caught: the track
    // listens on channel 1.
    desk.hear(KEYS, [0x90, 60, 1], [0xb5, 80, 1], ...messages);
    // Controller 7 may be the first half of a pair, so the answer has to wait a moment for
    // controller 39.
    vi.advanceTimersByTime(20);
    expect(desk.outcomes()).toEqual([
      { name: 'learnResult', fields: { pad: desk.synth, paramId: 65535, kind, address, min: 0, max: 1 } },
    ]);
  });
});

test('controllers are taken down on the one track that records them, until the hand rests', () => {
  const { currentSongPattern: pattern } = desk.store.project.cursor;
  desk.edit('setPadMidiRecord', { pad: desk.outside, record: true });
  desk.play([], { pattern, playing: 1 });
  desk.said();
  // The last message is for the synth, which does not record, and leaves no trace. The touch is
  // told once, ahead of the first value, however many follow.
  desk.hear(KEYS, [0xb1, 74, 9], [0xb1, 74, 10], [0xb0, 74, 10]);
  const control = CTRL_PARAM_BASES.cc + 74;
  expect(desk.said()).toEqual([
    ['setParamTouch', -2, desk.outside, control, 1],
    ['recordController', desk.outside, control, 9],
    ['recordController', desk.outside, control, 10],
  ]);
  expect(desk.outcomes().map(({ name }) => name)).toEqual(['padCcKnob']);
  vi.advanceTimersByTime(600);
  expect(desk.said()).toEqual([
    ['setParamTouch', -2, desk.outside, control, 0],
    ['recordParamEnd', desk.outside, control],
  ]);
  // The pedal holds notes, and makes no knob.
  desk.hear(KEYS, [0xb1, 64, 127]);
  expect([desk.said(), desk.outcomes()]).toEqual([[], []]);
});

test.each<[string, output: number, turn: (value: number) => void]>([
  ['with a knob', 74, (value) => desk.hear(KEYS, [0xb1, 20, value])],
  ['without one', 75, (value) => desk.hear(KEYS, [0xb1, 75, value])],
  ['on the screen', 74, (value) => midiActions(desk.midi).sendPadMidiCtrl(desk.outside, 0, 74, value)],
])('a controller %s is under the hand that turns it until that rests', (_, output, turn) => {
  desk.edit('addPadCcControl', { pad: desk.outside, control: { ccNum: 74, value: 0, inputCc: 20 } });
  desk.said();
  const touch = (on: number) => [['setParamTouch', -2, desk.outside, CTRL_PARAM_BASES.cc + output, on]];
  turn(1);
  expect(desk.said()).toEqual(touch(1));
  vi.advanceTimersByTime(400);
  turn(2);
  // The second turn starts the wait again: 800 ms after the first the touch still holds. It ends
  // between 400 and 500 ms after the last one.
  vi.advanceTimersByTime(400);
  expect(desk.said()).toEqual([]);
  vi.advanceTimersByTime(100);
  expect(desk.said()).toEqual(touch(0));
});

test('a kit effect is learned on the channel of the kit that is shown, whichever sounds', () => {
  const { project } = desk.store;
  const { currentSongPattern: playing } = project.cursor;
  desk.edit('addSongPattern', { name: 'Second' });
  const { currentSongPattern: slot } = desk.store.project.cursor;
  desk.edit('addKit', { slot, name: 'Other', pads: [] });
  desk.edit('setKitInChannel', { kitId: desk.store.project.patterns[1].kitId, channel: 9 });
  desk.play([], { pattern: playing, playing: 1 });
  desk.midi.receiver.arm({ track: null, paramId: 65535, outRow: false, min: 0, max: 1 });
  // Status 0xb8 is channel 9, that of the kit on the screen. Controller 80 is no half of a pair,
  // so the result is there without a wait.
  desk.hear(KEYS, [0xb8, 80, 1]);
  expect(desk.outcomes()).toEqual([
    { name: 'learnResult', fields: expect.objectContaining({ pad: null, address: 80 }) },
  ]);
});

describe('instruments', () => {
  // Both kinds carry handle 1, which is how an end finds the note it belongs to.
  const note = (kind: 'noteOn' | 'noteOff', frame: number) =>
    ({ kind, frame, beat: 0, track: desk.outside, handle: 1, note: 60, velocity: 1, glide: false }) as MidiOut;

  it('hold no note when the track moves to another channel, or is removed', async () => {
    await desk.sent();
    for (const change of [
      () => desk.edit('setPadMidiChannel', { pad: desk.outside, channel: 6 }),
      () => desk.edit('removeTrack', { pad: desk.outside }),
    ]) {
      desk.play([note('noteOn', 100)]);
      expect(await desk.sent()).toHaveLength(1);
      change();
      expect((await desk.sent()).map(([status]) => status >> 4)).toEqual([8]);
      // The change has already ended the note, so the end that the sound reports later must not
      // send a second one.
      desk.play([note('noteOff', 200)]);
      expect(await desk.sent()).toEqual([]);
    }
  });

  it('learn bank, program and knobs at a patch and when they connect, and are silenced by a panic', async () => {
    for (const [op, value] of Object.entries({ setPadMidiBankMsb: 1, setPadMidiProgram: 9 })) {
      desk.edit(op, { pad: desk.outside, value });
    }
    desk.edit('addPadCcControl', { pad: desk.outside, control: { ccNum: 203, value: 8192, kind: 'nrpn' } });
    // Bank, program, then the knob: 203 splits into 1 and 75, and 8192 into 64 and 0. The low byte
    // of the bank is not set and so not sent.
    const patch = [
      [0xb4, 0, 1],
      [0xc4, 9],
      [0xb4, 99, 1],
      [0xb4, 98, 75],
      [0xb4, 6, 64],
      [0xb4, 38, 0],
    ];
    const quiet = [
      [0xb4, 120, 0],
      [0xb4, 123, 0],
    ];
    await desk.sent();
    desk.said();
    desk.midi.patch(desk.outside);
    expect(await desk.sent()).toEqual(patch);
    // What lanes hold there has to be told again.
    expect(desk.said()).toEqual([['outsidePatched']]);
    desk.plug('Keys');
    desk.plug('Keys', 'Synth');
    // Silence comes before the patch, for the instrument may still hold notes from before it was
    // unplugged.
    expect(await desk.sent()).toEqual([...quiet, ...patch]);
    desk.play([{ kind: 'panic', frame: -1 }]);
    expect(await desk.sent()).toEqual(quiet);
  });

  it('have their knobs back after an undo and a redo, and all of them with a program', async () => {
    const { store, outside: pad } = desk;
    const knob = (ccNum: number, value: number) =>
      desk.edit('upsertPadCcControl', { pad, kind: 'cc', ccNum, value, create: true });
    const program = (value: number) => desk.edit('setPadMidiProgram', { pad, value });
    program(7);
    knob(74, 40);
    knob(71, 9);
    for (const change of [() => program(8), () => knob(74, 100)]) {
      store.checkpoint();
      change();
    }
    await desk.sent();
    // Status 180 is a controller on channel 5 and 196 a program. Taking back a knob sends that
    // knob alone. Taking back the program sends both knobs behind it, as an instrument may reset
    // them when its program changes.
    const turns: ['undo' | 'redo', string[]][] = [
      ['undo', ['180,74,40']],
      ['undo', ['196,7', '180,74,40', '180,71,9']],
      ['redo', ['196,8', '180,74,40', '180,71,9']],
      ['redo', ['180,74,100']],
    ];
    for (const [way, told] of turns) {
      store[way]();
      expect((await desk.sent()).map(String)).toEqual(told);
    }
  });

  it('have program and knobs on the channel to which a track moves while it plays', async () => {
    desk.edit('setPadMidiProgram', { pad: desk.outside, value: 9 });
    const move = async (channel: number) => {
      await desk.sent();
      desk.edit('setPadMidiChannel', { pad: desk.outside, channel });
      return desk.sent();
    };
    // The first event tells which kit sounds and the second that the music runs. Once it has
    // stopped, a move to another channel sends nothing.
    desk.play([
      { kind: 'patch', frame: 0, kit: desk.store.project.patterns[0].kitId },
      { kind: 'start', frame: 0 },
    ]);
    expect(await move(7)).toEqual([[0xc6, 9]]);
    desk.play([{ kind: 'stop', frame: 0 }]);
    expect(await move(8)).toEqual([]);
  });

  it('have their program some time before the first note, and their controllers moved when their notes come', async () => {
    desk.edit('setPadMidiProgram', { pad: desk.outside, value: 9 });
    desk.edit('setPadMidiDelay', { pad: desk.outside, delay: -300 });
    desk.midi.rig.patch({ midiLatencyComp: 100 });
    await desk.sent();
    const { kitId } = desk.store.project.patterns[0];
    desk.play([
      { kind: 'patch', frame: 960, kit: kitId },
      { kind: 'control', frame: 960, track: desk.outside, control: CTRL_PARAM_BASES.pb, value: 0, rest: 8192 },
    ]);
    // The program goes out at 100 of compensation - 300 of the track - 20 ahead of the note = -220
    // ms. With a delay of 50 the controller below comes at 100 + 50 = 150.
    expect((await desk.departures()).map(([, [[status]], frame, late]) => [status, frame, late])).toEqual([
      [0xc4, 960, -220],
      // The lane of an early track was read ahead.
      [0xe4, 960, 0],
    ]);
    desk.edit('setPadMidiDelay', { pad: desk.outside, delay: 50 });
    await desk.sent();
    const { pb: control } = CTRL_PARAM_BASES;
    desk.play([{ kind: 'control', frame: 960, track: desk.outside, control, value: 1, rest: 8192 }]);
    expect((await desk.departures()).map(([, , frame, late]) => [frame, late])).toEqual([[960, 150]]);
  });

  it('have the program of the earliest track first', async () => {
    const { kitId } = desk.store.project.patterns[0];
    desk.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
    const early = desk.store.project.kits[kitId].order.at(-1);
    desk.edit('setPadMidiDelay', { pad: early, delay: -300 });
    for (const pad of [desk.outside, early]) {
      desk.edit('setPadMidiChannel', { pad, channel: 5 });
      desk.edit('setPadMidiProgram', { pad, value: 9 });
    }
    await desk.sent();
    desk.play([{ kind: 'patch', frame: 960, kit: kitId }]);
    // Both tracks play channel 5. The early one stands later in the kit but goes first: -300 - 20
    // against 0 - 20.
    expect((await desk.departures()).map(([, , , late]) => late)).toEqual([-320, -20]);
  });

  it('glide only into notes that do, whichever track plays them, and no more after the last', async () => {
    const { kitId } = desk.store.project.patterns[0];
    desk.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
    const other = desk.store.project.kits[kitId].order.at(-1);
    desk.edit('setPadMidiChannel', { pad: other, channel: 5 });
    await desk.sent();
    const glides = async () => (await desk.sent()).filter(([, first]) => first === 65).map(([, , value]) => value);
    const [begin, end] = [note('noteOn', 0), note('noteOff', 9)];
    const glide = { ...begin, glide: true } as MidiOut;
    // Controller 65 is sent when its state changes: two gliding notes in a row need a single 127.
    // The other track's plain note on the same channel then needs a 0 before it.
    desk.play([{ kind: 'start', frame: 0 }, glide, end, glide, end]);
    expect(await glides()).toEqual([127]);
    desk.play([{ ...begin, track: other } as MidiOut, end, glide]);
    expect(await glides()).toEqual([0, 127]);
    // A stop alone leaves the glide as it is, since a note still sounds; it is reset when that
    // note ends.
    desk.play([{ kind: 'stop', frame: 0 }]);
    expect(await glides()).toEqual([]);
    desk.play([end]);
    expect(await glides()).toEqual([0]);
  });

  it('follow the clock that they are sent, but for the one that leads', async () => {
    for (const stableId of ['midi:Keys', 'midi:Synth']) {
      desk.midi.rig.patch({ midiSyncDevice: { stableId, sendClock: true, sendTransport: false, delayMs: 5 } });
    }
    desk.midi.rig.patch({ midiClockInId: 'midi:Keys' });
    await desk.sent();
    desk.play([
      { kind: 'start', frame: 0 },
      { kind: 'clock', frame: 0 },
    ]);
    // Both devices asked for the clock, but the one that leads gets none, or it would follow
    // itself. No start is sent either, as `sendTransport` is off.
    expect(await desk.sent()).toEqual([[0xf8]]);
  });
});

describe('another machine', () => {
  it('starts on its first pulse, sets the tempo, and is seen to stop only when the view has heard of it', () => {
    desk.midi.rig.patch({ midiClockInId: 'midi:Keys', midiReceiveClock: true, midiReceiveStartStop: true });
    desk.said();
    desk.hear(SYNTH, [0xfa]);
    desk.hear(KEYS, [0xfa]);
    expect(desk.said()).toEqual([]);
    desk.hear(KEYS, [0xf8]);
    // A single pulse gives no tempo yet, so no `masterClock` goes ahead of the start.
    expect(desk.said()).toEqual([['masterStart', false]]);
    expect(desk.outcomes().map(({ name }) => name)).toEqual(['transportState', 'extBeat']);
    const { currentSongPattern: pattern } = desk.store.project.cursor;
    desk.play([], { pattern, playing: 1 });
    desk.hear(KEYS, [0xfc]);
    // A fence of 100 lies past the commands sent so far, so the frame counts as knowing of the
    // stop. It stays unsettled all the same until the view has taken the outcome.
    desk.play([], { pattern: null, playing: 0, fence: 100 });
    expect(playheadTrail(desk.road.frame()).playing).toBe(UNSETTLED);
    expect(desk.outcomes()).toEqual([{ name: 'transportState', fields: { playing: 0 } }]);
    expect(playheadTrail(desk.road.frame()).playing).toBe(0);
  });

  it('takes a start back that no pulse has followed, and leaves its tempo with its device', () => {
    desk.midi.rig.patch({ midiClockInId: 'midi:Keys', midiReceiveClock: true, midiReceiveStartStop: true });
    desk.hear(KEYS, [0xfa]);
    expect(desk.outcomes()).toEqual([{ name: 'transportState', fields: { playing: 1 } }]);
    desk.said();
    // The stop takes back the start that was waiting, so the pulse behind it sets nothing going.
    // The view is told, because it had already heard of a start.
    desk.hear(KEYS, [0xfc], [0xf8]);
    expect(desk.outcomes()[0]).toEqual({ name: 'transportState', fields: { playing: 0 } });
    expect(desk.said()).toEqual([]);
    for (let n = 0; n < 10; n++) desk.hear(KEYS, [0xf8]);
    expect(desk.said().at(-1)?.[0]).toBe('masterClock');
    desk.midi.rig.patch({ midiClockInId: '' });
    // With no device to lead, a tempo of 0 lets the project's own return.
    expect(desk.said()).toContainEqual(['masterClock', 0, 0, 0]);
  });

  it('stops, moves and goes on in one breath, as a sequencer does that jumps', () => {
    desk.midi.rig.patch({ midiClockInId: 'midi:Keys', midiReceiveStartStop: true });
    const { currentSongPattern: pattern } = desk.store.project.cursor;
    desk.play([], { pattern, playing: 1 });
    desk.said();
    // No frame has answered the stop when the Continue comes, and the last one still says that the
    // music plays. The number of the newest command decides instead, or the Continue would be
    // ignored. Position 16 is in sixteenths, which makes 4 beats.
    desk.hear(KEYS, [0xfc], [0xf2, 16, 0], [0xfb]);
    expect(desk.said()).toEqual([
      ['masterStop', null],
      ['masterPosition', 4, null],
      ['masterContinue', false],
    ]);
    // The view has one piece of news, that it plays, and sees nothing of the gap.
    expect(desk.outcomes()).toEqual([{ name: 'transportState', fields: { playing: 1 } }]);
    // The frame of the gap is held back as unsettled while the start is pending; the next one,
    // which plays, is shown.
    const seen = [0, 1].map((playing) => {
      desk.play([], { pattern, playing, fence: 100 });
      return playheadTrail(desk.road.frame()).playing;
    });
    expect(seen).toEqual([UNSETTLED, 1]);
  });

  it('picks a pattern by bank and program, and nothing where there is none, nor a program of the track it plays', async () => {
    desk.edit('addSongPattern', { name: 'Second' });
    desk.midi.rig.patch({ midiProgramChangeInId: 'midi:Keys' });
    desk.said();
    await desk.sent();
    // Program 1 on channel 16 picks the second pattern, for the channel does not matter here.
    // Program 2 finds none, and bank 1 with program 1 asks for number 1 * 128 + 1 = 129. Channel 2
    // is that of the outside track, yet nothing is passed on to its instrument.
    desk.hear(KEYS, [0xcf, 1], [0xc1, 2], [0xb1, 32, 1], [0xc1, 1]);
    expect(await desk.sent()).toEqual([]);
    expect(desk.outcomes()).toEqual([
      { name: 'patternSelect', fields: { pattern: desk.store.project.patterns[1].id, queued: 0 } },
    ]);
    expect(desk.said()).toEqual([['masterPattern', desk.store.project.patterns[1].id]]);
  });
});
