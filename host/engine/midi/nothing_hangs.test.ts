/**
 * Evenings on a stage, by chance: all that begins, moves or ends a note, in any order, fast, doubled and with everybody
 * late. When nobody plays any more and Stop was pressed, nothing sounds, inside or outside, every controller rests, and who
 * follows the clock is in step. In the encore each note comes once and in time. `EVENINGS=10000` plays longer, `FROM=7`
 * begins with the seventh, and `TELL=1` tells what happened on those that fail.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { judgeFrame, type Run } from '../../../app/transport/playhead';
import { EditSource } from '../../../tests/fixtures/random_edits';
import { DEVICES, type DeviceName, holdTime, KNOB_VALUE, Stage } from '../../../tests/fixtures/stage';
import {
  type KitId,
  MIDI_UI_STRIDE,
  midiUiRecord,
  type PatternId,
  playheadTrail,
  type TrackId,
} from '../../../vocabulary';
import { findPad } from '../store/tree';

const EVENINGS = Number(process.env.EVENINGS ?? 12);
const FROM = Number(process.env.FROM ?? 1);
const GESTURES = 150;
/** In which the view wants to see that a start has come, in ms. */
const PATIENCE = 4000;
/** By how many ms a note may miss its pulse. */
const IN_TIME = 6;

/** What lanes and modulators move, with or without the knob of that value. */
const MOVED = ['pb', 'pb', 'cc:1', 'cc:11'] as const;
const KNOB = { ccNum: 11, value: KNOB_VALUE };

/** What brings a wheel or a pedal up, and what lets it go. */
const WHEELS = [
  [0xe0, [0, 100], [0, 64]],
  [0xd0, [90], [0]],
  [0xa0, [50, 70], [50, 0]],
  [0xb0, [64, 127], [64, 0]],
] as const;

class Evening extends Stage {
  private readonly dice = new EditSource(this.random);
  /** What the view believes, and how a frame has confirmed it since. */
  private playing = false;
  private course: Run = { confirmed: false, deadline: null };
  private readonly fingers = new Map<number, { readonly track: TrackId; readonly note: number }>();
  private readonly keys = new Set<string>();
  private readonly wheels = new Set<string>();
  /** Devices that were away, and have missed a part of the clock. */
  private readonly missed = new Set<DeviceName>(['Keys']);

  /** Two kits and two patterns full of notes for synths inside and outside, and devices that all follow the clock. */
  async prepare(): Promise<void> {
    this.store.loadProject('null');
    const addTracks = (kitId: KitId, ...kinds: readonly [kind: string, voiceType: string][]) => {
      for (const [kind, voiceType] of kinds) {
        this.edit('addTrack', { kitId, name: '', kind, voiceType, defaultNote: 'c4' });
      }
    };
    const [{ id: first, kitId }] = this.store.project.patterns;
    addTracks(kitId, ['midi', 'poly'], ['midi', 'poly'], ['voice', 'poly'], ['voice', 'mono']);
    this.edit('addSongPattern', { name: '' });
    this.edit('addKit', { slot: this.store.project.patterns[1].id, name: 'Second', pads: [] });
    addTracks(this.store.project.patterns[1].kitId, ['midi', 'poly'], ['voice', 'poly']);
    this.edit('insertSongEntry', { before: null });
    for (const head of this.store.project.patterns) {
      for (const [at, pad] of this.store.project.kits[head.kitId].order.entries()) {
        this.edit('setPadNoteChannel', { pad, channel: 1 + (at % 3) });
        this.edit('setPadMidiChannel', { pad, channel: 1 + (at % 3) });
        for (let step = at % 2; step < 16; step += 2) this.toggle(head.id, pad, step, 48 + step);
      }
    }
    this.edit('setCurrentSongPattern', { pattern: first });
    await this.begin();
    this.rig({ midiInputId: 'midi:Keys', midiOutputId: 'midi:Synth', midiClockInId: 'midi:Keys', midiCcTail: 0.3 });
    for (const name of DEVICES) {
      const row = { stableId: `midi:${name}`, sendClock: true, sendTransport: true, delayMs: 0 };
      this.rig({ midiSyncDevice: row });
    }
    await this.run(20);
    this.story.length = 0;
  }

  private toggle(slot: PatternId, pad: TrackId, step: number, noteNum: number): void {
    this.edit('toggleStepNote', { slot, pad, step, noteNum, velocity: 0.8 });
  }

  private pattern = () => this.dice.one(this.store.project.patterns);
  private kit = () => this.dice.one(this.store.project.kitIndex).id;
  private track = () => this.dice.one(Object.values(this.store.project.kits).flatMap(({ order }) => order));
  private some = (low: number, high: number) => this.dice.whole(low, high);
  private maybe = () => this.random() < 0.5;
  private param = (name: string, value: unknown) => this.edit('setKitParam', { pad: this.track(), name, value });

  /** Each as it comes from the page: a finger's press has its lift, and a handover forgets the fingers. */
  private readonly gestures: { readonly [name: string]: () => void } = {
    note: () => {
      const { id, kitId } = this.pattern();
      const pad = this.dice.one(this.store.project.kits[kitId].order);
      if (pad) this.toggle(id, pad, this.some(0, 15), this.some(40, 70));
    },
    shape: () => {
      const { id: slot, kitId } = this.pattern();
      const pad = this.dice.one(this.store.project.kits[kitId].order);
      const step = this.some(0, 15);
      const note = this.store.project.cells[slot][pad]?.[step]?.notes[0]?.id;
      const [field, value] = this.dice.one([
        ['length', this.some(1, 40) / 4],
        ['retrigger', this.some(1, 8)],
        ['position', -0.25],
      ]);
      if (note) this.edit('setStepNoteField', { slot, pad, step, note, field, value });
    },
    glide: () => {
      const { id: slot, kitId } = this.pattern();
      const pad = this.dice.one(this.store.project.kits[kitId].order);
      if (pad) this.edit('setStepPortamento', { slot, pad, step: this.some(0, 15), portamento: this.maybe() });
    },
    tempo: () => this.edit('setSlotBpm', { slot: this.pattern().id, bpm: this.some(40, 300) }),
    transpose: () => this.edit('setSlotTranspose', { slot: this.pattern().id, transpose: this.some(-12, 12) }),
    beats: () => this.edit('setSlotPatternBeats', { slot: this.pattern().id, beats: this.dice.one([0.25, 1, 3.5, 4]) }),
    arpeggiator: () => this.param('arpEnabled', this.maybe()),
    'arpeggiator hold': () => this.param('arpHold', this.maybe()),
    'arpeggiator rate': () => this.param('arpRate', this.some(0, 24)),
    'pitch mode': () => this.param('pitchMode', this.dice.one(['noteTranspose', 'note'])),
    mute: () => this.edit(this.dice.one(['togglePadMuted', 'togglePadSoloed']), { pad: this.track() }),
    machine: () =>
      this.edit('setPadType', { pad: this.track(), padType: this.dice.one(['midi', 'midi', 'poly', 'mono', 'drum']) }),
    delay: () => this.edit('setPadMidiDelay', { pad: this.track(), delay: this.some(-500, 300) }),
    channel: () => this.edit('setPadMidiChannel', { pad: this.track(), channel: this.some(0, 4) }),
    'in channel': () => this.edit('setPadNoteChannel', { pad: this.track(), channel: this.some(0, 3) }),
    'another kit': () => {
      const kitId = this.kit();
      this.edit('setSlotKit', { slot: this.pattern().id, kitId });
      if (!this.playing) return;
      this.say('handoverToKit', kitId);
      this.fingers.clear();
    },
    'a track more': () => {
      const kitId = this.kit();
      if (this.store.project.kits[kitId].order.length > 4) return;
      this.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
    },
    'a track less': () => {
      const pad = this.track();
      if (this.random() < 0.6) return;
      for (const [finger, { track }] of this.fingers) if (track === pad) this.lift(finger);
      this.edit('removeTrack', { pad });
    },
    modulator: () => {
      const def = { target: this.dice.one(MOVED), speed: this.some(1, 30), wave: 'square', depth: this.random() };
      this.edit('addLfo', { pad: this.track(), def });
    },
    'a modulator less': () => {
      const pad = this.track();
      const lfo = pad && this.dice.one(findPad(this.store.project, pad)?.lfos ?? []);
      if (lfo) this.edit('removeLfo', { pad, mod: ['lfo', lfo.id] });
    },
    lane: () => {
      const { id: slot, kitId } = this.pattern();
      const points = [0, 0.5].map((t) => ({ t, v: this.dice.one([0, 1, this.random()]), b: 0 }));
      const lane = { target: this.dice.one(MOVED), stepCount: 16, lengthBeats: 4, snapToSteps: this.maybe(), points };
      this.edit('addLane', { slot, pad: this.dice.one(this.store.project.kits[kitId].order), lane });
    },
    'a lane less': () => {
      const { id: slot, kitId } = this.pattern();
      const pad = this.dice.one(this.store.project.kits[kitId].order);
      const lane = this.dice.one(this.store.project.lanes[slot][pad] ?? []);
      if (lane) this.edit('removeLane', { slot, pad, lane: lane.id });
    },
    knob: () => this.edit('addPadCcControl', { pad: this.track(), control: KNOB }),
    'a knob less': () => {
      const pad = this.track();
      const [knob] = (pad && findPad(this.store.project, pad)?.ccControls) || [];
      if (knob) this.edit('removePadCcControl', { pad, ctrl: knob.id });
    },
    undo: () => {
      this.tell('undo');
      this.store.undo();
    },
    redo: () => {
      this.tell('redo');
      this.store.redo();
    },
    look: () => this.edit('setCurrentSongPattern', { pattern: this.pattern().id }),

    play: () => this.start(),
    stop: () => this.stop(),
    'stop and play': () => {
      this.stop();
      this.start();
    },
    cue: () => this.say('transportQueuePattern', this.pattern().id),
    'leave the song': () => this.say('transportLeaveSongMode'),

    press: () => this.press(),
    slide: () => this.press(true),
    lift: () => this.lift(this.dice.one([...this.fingers.keys()])),
    hold: () => this.say('setKbHold', this.maybe()),
    listen: () => this.say('auditionVoice', this.track(), -1),
    'all notes off': () => this.say('allNotesOff', 0, -1),

    key: () => {
      const key = [this.dice.one(DEVICES), this.some(0, 2), this.some(48, 60)] as const;
      this.keys.add(key.join(' '));
      this.play(key[0], 0x90 | key[1], key[2], 100);
    },
    'key up': () => this.keyUp(this.dice.one([...this.keys])),
    wheel: () => {
      const wheel = [this.dice.one(DEVICES), this.some(0, 2), this.some(0, 3)] as const;
      this.wheels.add(wheel.join(' '));
      const [status, up] = WHEELS[wheel[2]];
      this.play(wheel[0], status | wheel[1], ...up);
    },
    'wheel down': () => this.wheelDown(this.dice.one([...this.wheels])),
    master: () => this.play('Keys', ...this.dice.one([[0xfa], [0xfb], [0xfc], [0xf2, 8, 0], [0xf8], [0xf8]])),
    'a master that jumps': () => {
      for (const bytes of [[0xfc], [0xf2, this.some(0, 20), 0], [0xfb], [0xf8]]) this.play('Keys', ...bytes);
    },
    'follow a master': () => this.rig({ midiReceiveStartStop: this.maybe(), midiReceiveClock: this.maybe() }),

    select: () => {
      const step = this.dice.one([-1, -1, 3]);
      this.say('setUiSelection', this.track() ?? '', step, this.maybe(), this.maybe(), this.maybe());
    },
    route: () => this.rig({ midiInRoute: this.dice.one(['selected', 'tracks']) }),
    input: () => this.rig({ midiInputId: this.dice.one(['midi:Keys', 'midi:Synth', '@perTrack', '']) }),
    output: () => this.rig({ midiOutputId: this.dice.one(['midi:Synth', 'midi:Synth', 'midi:Box', '']) }),
    latency: () => this.rig({ midiLatencyComp: this.some(0, 200) }),
    unplug: () => {
      const name = this.dice.one(DEVICES);
      this.missed.add(name);
      this.plug(name, false);
    },
    'plug in': () => this.plug(this.dice.one(DEVICES), true),
    'the stream sleeps': () => this.sleep(this.random() < 0.3),
    'another stream': () => {
      if (this.random() < 0.7) return;
      this.tell('another stream');
      void this.stream.restart();
    },
  };

  /** As the view does it: it hears what a master did, and of its own run what the frames tell. */
  override onFrame = (): void => {
    const heard = this.midi.drain();
    for (let at = 0; at < heard.length; at += MIDI_UI_STRIDE) {
      const record = midiUiRecord(heard, at);
      if (record?.name === 'transportState') this.believe((record.fields as { playing: number }).playing === 1);
    }
    if (!this.playing) return;
    const verdict = judgeFrame(playheadTrail(this.road.frame()).playing, this.course, this.now);
    if (verdict === 'mirror') this.course = { ...this.course, confirmed: true };
    if (verdict === 'anew') this.expectPlaying();
    if (verdict === 'ended' || verdict === 'doubt') this.believe(false);
    if (verdict === 'doubt') this.say('transportStop');
  };

  private expectPlaying(): void {
    this.course = { confirmed: false, deadline: this.now + PATIENCE };
  }

  private believe(playing: boolean): void {
    if (playing === this.playing) return;
    this.tell(`the view shows that it ${playing ? 'plays' : 'stands'}`);
    this.playing = playing;
    this.expectPlaying();
    if (!playing) this.say('allNotesOff', 0, -1);
  }

  private start(): void {
    if (this.playing) return;
    this.believe(true);
    this.say('transportPlay', 0, this.random() < 0.3);
  }

  private stop(): void {
    // Pressed before it has heard of a master's start, the view would wait four seconds for a frame that confirms it.
    this.onFrame();
    this.say('transportStop');
    this.believe(false);
  }

  private press(glide = false): void {
    const track = this.track();
    const finger = this.some(1, 5);
    this.lift(finger);
    if (!track) return;
    const note = this.some(48, 140);
    this.fingers.set(finger, { track, note });
    const { currentSongPattern: shown } = this.store.project.cursor;
    this.say('trigger', -1, track, 0, -1, 0.8, note, glide, -1, shown, -1);
  }

  private lift(finger: number): void {
    const held = this.fingers.get(finger);
    if (!held) return;
    this.fingers.delete(finger);
    this.say('noteOff', -1, held.track, 0, held.note);
  }

  private keyUp(key: string | undefined): void {
    if (!key) return;
    this.keys.delete(key);
    const [from, channel, note] = key.split(' ');
    this.play(from as DeviceName, 0x80 | Number(channel), Number(note), 0);
  }

  private wheelDown(wheel: string | undefined): void {
    if (!wheel) return;
    this.wheels.delete(wheel);
    const [from, channel, which] = wheel.split(' ');
    const [status, , rest] = WHEELS[Number(which)];
    this.play(from as DeviceName, status | Number(channel), ...rest);
  }

  private letGo(): void {
    this.say('setKbHold', false);
    for (const finger of [...this.fingers.keys()]) this.lift(finger);
    for (const key of [...this.keys]) this.keyUp(key);
    for (const wheel of [...this.wheels]) this.wheelDown(wheel);
  }

  /** Answers what is wrong in the end. */
  async pass(): Promise<string[]> {
    await this.prepare();
    if (this.random() < 0.8) this.start();
    for (let n = 0; n < GESTURES; n++) {
      await this.run(this.dice.one([0, 3, 20, 60, 200]) * this.random());
      this.dice.one(Object.values(this.gestures))();
    }
    for (const name of DEVICES) this.plug(name, true);
    this.sleep(false);
    if (this.random() < 0.2) {
      // Whatever the engine would still say finds no page any more.
      this.leave();
      return this.raised();
    }
    // A Start that no pulse has followed yet.
    this.play('Keys', 0xf8);
    await this.run(50);
    // A song that it led to its end at once was never seen to play.
    if (this.playing && !this.course.confirmed) await this.run(PATIENCE);
    const plays = () => this.player?.transport.playing ?? false;
    // An end is heard a moment before the frame that tells of it.
    if (this.playing !== plays()) await this.run(40);
    const blind = this.playing === plays() ? [] : [`the view shows that it ${plays() ? 'stands' : 'plays'}`];
    this.rig({ midiReceiveStartStop: false, midiReceiveClock: false });
    const late = this.random() < 0.5;
    if (!late) this.letGo();
    await this.run(100);
    if (!this.playing) this.start();
    await this.run(700);
    // A song may have ended by itself.
    const followers = this.player?.transport.playing ? DEVICES.filter((name) => !this.missed.has(name)) : [];
    const astray = followers.flatMap((name) => {
      const clocks = this.outOfStep(name);
      return Math.abs(clocks) > 1 ? [`${name} is out of step by ${clocks}`] : [];
    });
    this.stop();
    await this.run(20);
    if (late) {
      // An arpeggiator that holds would rightly go on with them.
      for (const pad of Object.values(this.store.project.kits).flatMap(({ order }) => order)) {
        this.edit('setKitParam', { pad, name: 'arpHold', value: false });
      }
      this.letGo();
    }
    await this.run(700);
    return [...this.sounding(), ...astray, ...blind, ...(await this.encore())];
  }

  /** Sixteen notes that tell their places, and beside them an arpeggio of as many, both sent as much early or late. */
  private async write(delay: number): Promise<{ readonly slot: PatternId; readonly arpeggio: TrackId }> {
    this.store.loadProject('null');
    const [{ id: slot, kitId }] = this.store.project.patterns;
    for (const channel of [1, 2]) {
      this.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
      const pad = this.store.project.kits[kitId].order[channel - 1];
      this.edit('setPadMidiChannel', { pad, channel });
      this.edit('setPadMidiDelay', { pad, delay });
    }
    const [line, arpeggio] = this.store.project.kits[kitId].order;
    for (let step = 0; step < 16; step++) this.toggle(slot, line, step, 40 + step);
    this.edit('createStep', { slot, pad: arpeggio, step: 0, span: 16, velocity: 1 });
    this.edit('setKitParam', { pad: arpeggio, name: 'arpEnabled', value: true });
    return { slot, arpeggio };
  }

  /** Once more, by hand or behind a master, while tempo, keys and document change: each note comes once, and in time. */
  private async encore(): Promise<string[]> {
    this.tell('encore');
    const delay = this.some(-200, 200);
    const { slot, arpeggio } = await this.write(delay);
    const led = this.maybe();
    this.rig({ midiOutputId: 'midi:Synth', midiInputId: '', midiClockInId: 'midi:Keys', midiLatencyComp: 0 });
    this.rig({ midiReceiveClock: led, midiReceiveStartStop: led });
    // A start that has waited for a pulse until now is nobody's any more.
    this.play('Keys', 0xfc);
    await this.run(300);
    this.jitter = this.some(0, 3);
    let bpm = 0;
    const turn = () => {
      bpm = this.some(40, 300);
      if (led) this.beat(bpm);
      else this.edit('setSlotBpm', { slot, bpm });
    };
    turn();
    await this.run(700);

    const from = this.now;
    const first = this.pulses.length;
    if (led) this.play('Keys', 0xfa);
    else this.say('transportPlay', 0, false);
    const lift = () => this.say('noteOff', -1, arpeggio, 0, 72);
    const press = () => this.say('trigger', -1, arpeggio, 0, -1, 0.8, 72, false, -1, slot, -1);
    const stage = () => this.edit('setSlotTranspose', { slot, transpose: 0 });
    for (let n = 0; n < 12; n++) {
      await this.run(400 * this.random());
      this.dice.one([turn, turn, press, lift, stage])();
    }
    lift();
    await this.run(1000 + 200_000 / bpm);
    // The pulses of the last ones may be yet to come.
    const until = this.now + Math.min(0, delay) - IN_TIME;
    const played = this.outputs[1].sent.filter(({ bytes, due }) => bytes[0] >> 4 === 9 && due > from && due < until);
    const pulses = this.pulses.slice(first).map((at) => at + delay);
    this.beat(0);
    this.say('transportStop');
    await this.run(300);
    return judge(played, led ? pulses : null);
  }
}

/** What is wrong with a line of sixteen notes and the ticks beside it. Behind a master they end on its pulses. */
function judge(played: Evening['outputs'][number]['sent'], pulses: readonly number[] | null): string[] {
  const notes = played.filter(({ bytes }) => bytes[0] === 0x90).toSorted((a, b) => a.due - b.due);
  const odd = notes.findIndex(({ bytes }, n) => bytes[1] !== 40 + (n % 16));
  const ticks = played.length - notes.length;
  const late = notes.map(({ due }, n) => (pulses ? due - pulses[6 * n] : 0)).slice(-4);
  return [
    ...(odd < 0 ? [] : [`note ${odd} is ${notes[odd].bytes[1] - 40}, due ${notes[odd].due}`]),
    ...(Math.abs(ticks - notes.length) <= 1 ? [] : [`${ticks} ticks to ${notes.length} notes`]),
    ...(late.every((ms) => Math.abs(ms) < IN_TIME) ? [] : [`${late.map(Math.round)} ms behind the master`]),
  ];
}

beforeAll(holdTime);
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test(`nothing sounds after ${EVENINGS} evenings`, { timeout: Number.POSITIVE_INFINITY }, async () => {
  const hanging: string[] = [];
  for (let seed = FROM; seed < FROM + EVENINGS; seed++) {
    const evening = new Evening(seed);
    const wrong = await evening.pass();
    if (wrong.length === 0) continue;
    hanging.push(`${seed}: ${wrong.join(', ')}`);
    if (process.env.TELL) console.log(evening.story.join('\n'));
  }
  expect(hanging).toEqual([]);
});
