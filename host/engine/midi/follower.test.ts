/*
 * Plays a leading machine to the engine and measures how far the notes sent to an instrument lie
 * from its pulses. `Led` writes down when each counted pulse was due and at which place of the
 * music, and `missed` holds the sent notes against that list. Save for the last one, a test
 * prepares the stage, sends some pulses ahead of Start to give the clock a tempo, then moves
 * master and time on together with `beats`.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { holdTime, Stage } from '../../../tests/fixtures/stage';

const START = 0xfa;
const CONTINUE = 0xfb;
const STOP = 0xfc;
const POSITION = 0xf2;

/**
 * A master that knows its place, and behind it a track with another note on each sixteenth. A browser may say nothing of its
 * latency: here it tells 0, and a frame is heard 42 ms later.
 */
class Led extends Stage {
  /** When the master was where, in pulses. */
  readonly way: { readonly at: number; readonly place: number }[] = [];
  place = 0;
  private due = 0;
  /** When a pulse that is due then comes here. */
  arrives = (due: number): number => due;

  constructor(public bpm: number) {
    super(bpm);
  }

  /**
   * Step n gets note 40 + n, so that `missed` can tell from a note alone which places it belongs
   * to. Runs before `beats`, since it ends by making the present moment the time of the first
   * pulse.
   */
  async prepare(song: boolean): Promise<void> {
    this.store.loadProject('null');
    const [{ id: slot, kitId }] = this.store.project.patterns;
    this.edit('addTrack', { kitId, name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' });
    const pad = this.store.project.kits[kitId].order.at(-1)!;
    for (let step = 0; step < 16; step++) {
      this.edit('toggleStepNote', { slot, pad, step, noteNum: 40 + step, velocity: 1 });
    }
    if (song) for (let row = 0; row < 20; row++) this.edit('insertSongEntry', { before: null });
    await this.begin();
    this.rig({
      midiOutputId: 'midi:Synth',
      midiClockInId: 'midi:Keys',
      midiReceiveClock: true,
      midiReceiveStartStop: true,
    });
    // A master starts what was played last.
    if (song) this.say('transportPlay', 0, true);
    await this.run(50);
    this.say('transportStop');
    await this.run(50);
    this.due = this.now;
  }

  /** The master jumps to a sixteenth. */
  jump(to: number): void {
    // The count goes out in the low data byte alone, so `to` has to stay below 128.
    this.play('Keys', POSITION, to, 0);
    this.place = to * 6;
  }

  /** So many pulses, which count only while the master plays. */
  async beats(pulses: number, plays = true): Promise<void> {
    // The list takes the time at which a pulse was due, not when it came, so the music is judged
    // by the true beat of a jittering clock. At 120 the gap is 2500 / 120 = 20.8 ms. Waiting up to
    // an absolute time keeps late arrivals from adding up.
    for (let n = 0; n < pulses; n++) {
      if (plays) this.way.push({ at: this.due, place: this.place++ });
      this.play('Keys', 0xf8);
      this.due += 2500 / this.bpm;
      await this.run(this.arrives(this.due) - this.now);
    }
  }

  /** By how many ms the notes of the last second have missed their pulses at most. */
  get missed(): number {
    const late = this.now - 50;
    const notes = this.outputs[1].sent.filter(
      ({ bytes, due }) => bytes[0] >> 4 === 9 && due > late - 1000 && due < late,
    );
    // Without notes the maximum would be -Infinity and pass under whatever limit a test sets.
    expect(notes.length).toBeGreaterThan(5);
    const off = notes.map(({ bytes, due }) => {
      // Note 43 belongs to pulse 18 of a bar of 96, so places 18, 114 and 210 are candidates, and
      // the nearest in time counts.
      const there = this.way.filter(({ place }) => place % 96 === (bytes[1] - 40) * 6);
      return Math.min(...there.map(({ at }) => Math.abs(due - at)));
    });
    return Math.max(...off);
  }
}

beforeAll(holdTime);
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the first note behind a master has the program of its own kit', async () => {
  const led = new Led(120);
  await led.prepare(false);
  const { store } = led;
  led.edit('addSongPattern', { name: '' });
  const [first, second] = store.project.patterns.map(({ id }) => id);
  led.edit('addKit', { slot: second, name: '', pads: [] });
  led.edit('addTrack', { kitId: store.project.patterns[1].kitId, name: '', kind: 'midi', voiceType: 'poly' });
  const pads = store.project.patterns.map(({ kitId }) => store.project.kits[kitId].order.at(-1)!);
  for (const [value, pad] of pads.entries()) {
    // Both tracks share a channel, so the program left there by the first would be wrong for the
    // second.
    led.edit('setPadMidiChannel', { pad, channel: 1 });
    led.edit('setPadMidiProgram', { pad, value });
  }
  led.edit('toggleStepNote', { slot: second, pad: pads[1], step: 0, noteNum: 60, velocity: 1 });
  for (const pattern of [first, second]) {
    led.edit('setCurrentSongPattern', { pattern });
    await led.run(400);
    const before = led.outputs[1].sent.length;
    await led.beats(24, false);
    led.play('Keys', START);
    await led.beats(24);
    led.play('Keys', STOP);
    await led.run(300);
    const sent = led.outputs[1].sent.slice(before).toSorted((one, other) => one.due - other.due);
    const firsts = sent.filter(({ bytes: [status] }) => status >> 4 === 0xc || status >> 4 === 9);
    expect(firsts.slice(0, 2).map(({ bytes }) => bytes[0] >> 4)).toEqual([0xc, 9]);
  }
});

test.each([100, 120, 140])(
  'what instruments play behind a master at %i lies on its pulses from the first note on',
  async (bpm) => {
    const led = new Led(bpm);
    await led.prepare(false);
    await led.beats(48, false);
    led.play('Keys', START);
    await led.beats(24 * 14);
    const notes = led.outputs[1].sent.flatMap(({ bytes, due }) => (bytes[0] >> 4 === 9 ? [due] : []));
    // Sixteenth n falls on pulse 6n. The music begins once the first pulse is in, so note 0 is
    // granted up to 40 ms, and the others 6 ms either way.
    const late = notes.slice(0, 50).map((due, n) => due - led.way[6 * n].at);
    expect(late[0]).toBeLessThan(40);
    expect(Math.max(...late.slice(1).map(Math.abs))).toBeLessThan(6);
  },
);

/** Over the air, or once for each buffer of an audio program. */
const inPackets = (due: number) => Math.ceil(due / 21.333) * 21.333;

/**
 * Pulses due in the first 120 ms of a stretch of 3100 come together when these are over: 3150
 * becomes 3220, 3300 stays.
 */
const stalling = (due: number) => (due % 3100 < 120 ? due - (due % 3100) + 120 : due);

// `settles` is in beats, granted after the change of tempo; `most` is the limit for a miss in ms.
test.each<[string, tempi: readonly [number, number], arrives: (due: number) => number, settles: number, most: number]>([
  ['in packets', [133, 133], inPackets, 0, 16],
  ['that stalls now and then', [120, 120], stalling, 0, 40],
  ['that turns to another tempo', [100, 140], (due) => due, 0, 6],
  ['that turns to another tempo, in packets', [100, 140], inPackets, 4, 16],
])('the music stays with a clock %s', async (_what, [first, then], arrives, settles, most) => {
  const led = new Led(first);
  await led.prepare(false);
  led.arrives = arrives;
  await led.beats(48, false);
  led.play('Keys', START);
  await led.beats(96);
  led.bpm = then;
  // Its last second is looked at.
  await led.beats(24 * (settles + 3));
  const missed: number[] = [];
  // A beat lasts at most 500 ms here and `missed` looks back over a second, so the windows overlap
  // and no note slips between them.
  for (let beat = 0; beat < 24; beat++) {
    await led.beats(24);
    missed.push(led.missed);
  }
  expect(Math.max(...missed)).toBeLessThan(most);
});

test.each([
  ['a pattern', false, 0],
  ['a song', true, 0],
  ['a song that is heard later', true, 150],
])('%s goes on with the very pulse at which its master had stopped', async (_what, song, later) => {
  const led = new Led(120);
  await led.prepare(song);
  led.rig({ midiLatencyComp: later });
  await led.beats(48, false);
  led.play('Keys', START);
  // Some of the stops lie just behind the end of a bar, which is heard later than it is played.
  for (const pulses of [100, 93, 94, 97, 191, 130]) {
    // The pulses counted come to 100, 193, 287, 384, 575 and 705. The second stop follows right on
    // pulse 192, the first of the third bar.
    await led.beats(pulses);
    led.play('Keys', STOP);
    await led.beats(30, false);
    led.play('Keys', CONTINUE);
  }
  await led.beats(96);
  expect(led.missed).toBeLessThan(6);
});

test.each([
  ['a pattern', false],
  ['a song', true],
])('%s joins a master that jumps, at the end of its pass or with the next Continue', async (_what, song) => {
  const led = new Led(120);
  await led.prepare(song);
  await led.beats(48, false);
  led.play('Keys', START);
  await led.beats(150);
  for (const to of [4, 35, 0]) {
    led.jump(to);
    await led.beats(200);
    expect(led.missed).toBeLessThan(6);
  }
  led.jump(21);
  await led.beats(10);
  led.play('Keys', STOP);
  led.play('Keys', CONTINUE);
  // Fewer pulses than a bar has, and the second that is measured begins some 20 of them after the
  // Continue.
  await led.beats(70);
  expect(led.missed).toBeLessThan(6);
});

test('the music stays with a master whose device was away for a moment', async () => {
  const led = new Led(120);
  await led.prepare(false);
  await led.beats(48, false);
  led.play('Keys', START);
  await led.beats(150);
  for (const pulses of [2, 9, 20, 70]) {
    led.plug('Keys', false);
    await led.beats(pulses);
    led.plug('Keys', true);
    await led.beats(150);
    expect(led.missed).toBeLessThan(6);
  }
});

test('an instrument that answers a Start with its own begins nothing anew', async () => {
  const led = new Led(120);
  await led.prepare(false);
  led.rig({ midiSyncDevice: { stableId: 'midi:Synth', sendClock: true, sendTransport: true, delayMs: 0 } });
  // Takes what is due by now, so that a Start scheduled ahead is not answered early. `begun` is
  // read at the call, when it has been set.
  const sent = (status: number) =>
    led.outputs[1].sent.filter(({ bytes, due }) => bytes[0] === status && due > begun && due <= led.now);
  const begun = led.now;
  led.say('transportPlay', 0, false);
  for (let answered = 0; led.now < begun + 4000; await led.beats(1)) {
    for (; answered < sent(START).length; answered++) led.play('Keys', START);
  }
  expect(sent(START)).toHaveLength(1);
  // A second beginning would throw the row back to note 40 before step 15 had its turn.
  expect(sent(0x90).map(({ bytes }) => bytes[1])).toEqual(sent(0x90).map((_, n) => 40 + (n % 16)));
});
