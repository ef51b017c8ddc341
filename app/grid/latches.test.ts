import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { apply, type Command } from '../../host/sound/transport/commands';
import { project } from '../../host/sound/transport/fixture';
import { SILENCE } from '../../host/sound/transport/notes';
import { Transport } from '../../host/sound/transport/transport';
import { chance, EditSource } from '../../tests/fixtures/random_edits';
import type { TrackId } from '../../vocabulary';
import { PelmatraApp } from '../shell/app';
import { HeldKeyMap } from '../shell/held_keys';
import './app_latches';
import './app_note_roads';
import { Fingers } from './fingers';

/**
 * The view gets these as `padTypes` and the transport gets its own in `kit`; the two have to
 * agree, or each side would judge a press by another machine.
 */
const MACHINES = { pad1: 'poly', pad2: 'mono', pad3: 'mono' } as const;
const TRACKS = Object.keys(MACHINES) as (keyof typeof MACHINES)[];

/** The ribbon's roads over the engine's own notes. */
function ribbon() {
  const kit = { pad1: { padType: 'poly' }, pad2: { padType: 'mono' }, pad3: { padType: 'mono', arpEnabled: true } };
  const transport = new Transport(48000, SILENCE, 1);
  transport.stage(project({ kits: { kit1: kit } }), 1);
  const send = (...command: Command) => {
    apply(transport, 0, command);
    // Advanced after every command, so that the next comparison does not look at a transport that
    // has yet to run.
    transport.advance(64);
  };
  const engine = {
    ready: true,
    recordAvailable: () => false,
    setKbHold: (on: boolean) => send('setKbHold', on),
    releaseKbLatched: () => send('releaseKbLatched'),
    noteOffPad: (track: TrackId, note: number) => send('noteOff', -1, track, 0, note),
  };
  // Made without running the constructor: the methods are there, but the fields they read have to
  // be supplied below.
  const view: PelmatraApp = Object.create(PelmatraApp.prototype);
  const fields = {
    ...{ engine, kbHold: false, playing: false, recording: false, silentStepEntry: false, _graphOpen: false },
    ...{ selectedStep: -1, selectedPad: 0, _selTrack: 'pad1', padTypes: Object.values(MACHINES) },
    ...{ _kbHeld: new HeldKeyMap(), _kbLatched: new Map(), _lastKbHoldPushed: null },
    // Index 2 is pad3, the one with `arpEnabled` in the kit.
    _arpOn: (pad: number) => pad === 2,
    _noteVelocity: () => 1,
    _triggerPad: (track: TrackId, _velocity: number, _time: unknown, note: number) =>
      send('trigger', -1, track, 0, -1, 1, note, false, -1, 'pat1', -1),
    ...Object.fromEntries(
      ['_initAudio', '_paintRibbon', '_refreshKeyboardSelection', '_scheduleSave'].map((name) => [name, () => {}]),
    ),
  };
  // Defined, not assigned: an own property hides an accessor of the same name on the prototype,
  // where an assignment would call its setter, or throw without one.
  for (const [name, value] of Object.entries(fields)) Object.defineProperty(view, name, { value, writable: true });
  // The fingers write into the view's own map, so both work on one record of what is held.
  const fingers = new Fingers(view._kbHeld, {
    onPress: (note) => view._kbPress(note),
    onNoteOn: (note, press) => view._kbNoteOn(note, press),
    onNoteOff: (note, release) => view._kbNoteOff(note, release),
  });
  const select = (pad: number) => {
    // As a tap on the track's name does.
    if (TRACKS[pad] !== view._selTrack) view._releaseAllLatched();
    // Comes after the release, which still has to find the old track selected.
    Object.assign(view, { selectedPad: pad, _selTrack: TRACKS[pad] });
  };
  // Asks for all 128 notes on every track, so a note left behind on a track no longer selected is
  // found too.
  const ringing = () =>
    TRACKS.flatMap((track) =>
      Array.from({ length: 128 }, (_, note) => note).flatMap((note) =>
        transport.hands.live.isLatched(track, note) ? [`${track} ${note}`] : [],
      ),
    );
  const lit = () => [...view._kbLatched].map(([note, { track }]) => `${track} ${note}`);
  return { view, fingers, select, ringing, lit, sounds: () => transport.hands.live.holds('kit1') };
}

beforeAll(() => vi.stubGlobal('document', { querySelector: () => null }));
afterAll(() => vi.unstubAllGlobals());

test('every note that rings without a finger has a lit key, whatever the hands do, and Hold off ends them all', () => {
  for (let seed = 1; seed <= 40; seed++) {
    const dice = new EditSource(chance(seed));
    const { view, fingers, select, ringing, lit, sounds } = ribbon();
    // Two fingers on one key share its note: the first to leave ends it for both.
    const press = (id: number, note: number) => {
      // The track counts as well: a note still held from another track does not block the press.
      const taken = [...view._kbHeld.values()].some((held) => held.noteNum === note && held.track === view._selTrack);
      if (!taken) fingers.press(note, null, { id });
    };
    for (let n = 0; n < 60; n++) {
      const finger = dice.whole(1, 3);
      dice.one([
        () => press(finger, dice.whole(60, 63)),
        () => press(finger, dice.whole(60, 63)),
        () => fingers.release(finger),
        () => fingers.release(finger),
        () => select(dice.whole(0, 2)),
        () => view._kbToggleHold(),
      ])();
      // Sorted, because lit keys come in the order they were latched and ringing notes by track
      // and pitch.
      expect(lit().toSorted(), `hands ${seed}, gesture ${n}`).toEqual(ringing().toSorted());
    }
    // With Hold on, these lifts may latch notes, which turning Hold off then has to end. With Hold
    // already off, the lifts alone must leave silence.
    fingers.releaseWhere(() => true);
    if (view.kbHold) view._kbToggleHold();
    expect([ringing(), sounds()], `hands ${seed}`).toEqual([[], false]);
  }
});
