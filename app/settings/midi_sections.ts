// The desk around the device: which instruments are played from and to, how late they are, and who keeps the time. All of
// it is the engine's rig: a row shows the `midi` view and sends a patch, and what the engine makes of it comes back there.

import { clampTo, MIDI_TRIM_MAX_EARLY_MS, type MidiDevice, type MidiRig } from '../../vocabulary';
import { isInsecure } from '../engine/platform';
import type { PelmatraApp } from '../shell/app';
import {
  CC_TAKEOVER_MODES,
  createEl,
  eventManager,
  MIDI_IN_ROUTES,
  MIDI_PER_TRACK,
  type RangeInputOptions,
  type SelectButton,
  textEl,
} from '../ui';
import type { AudioSection } from './audio_section';

/** In ms: what may be typed where a slider ends earlier. */
const LATEST = 10000;

interface DeviceSelectOptions {
  readonly id: string;
  /** What the choice "each track has its own" is called; none where there is no such choice. */
  readonly perTrack?: string;
}

/**
 * The insecure page is tested first. Browsers can leave requestMIDIAccess out of navigator on such
 * a page, and the second test would then blame the browser for what is a matter of the address.
 */
function whyNoDevices(): string {
  if (isInsecure()) return 'Browsers give MIDI only over HTTPS or from localhost.';
  if (!('requestMIDIAccess' in navigator)) return 'This browser has no MIDI.';
  return (
    'No MIDI devices connected. Tip: cabled to a computer, choose “MIDI” in Android’s USB notification — the phone ' +
    'becomes a USB-MIDI device and the port appears here.'
  );
}

/**
 * Draws the MIDI part from top to bottom. Most rows are made once and send patches; the In device
 * block and the note under the Out device can be redrawn by themselves. The screen must already be
 * in the document, since a part that is not connected skips its drawing, the first one included.
 * The AudioSection must exist too, because its event line is made here at the end.
 */
export function midiSections(view: PelmatraApp, screen: HTMLElement, audio: AudioSection): void {
  const section = view._settingsSection(screen, 'MIDI');
  // The usual way for a row to send a change: patch the rig, then refresh the view from the store.
  // Rows that must redraw something afterwards call _midiRigPatch themselves.
  const patch = (change: MidiRig) => {
    view._midiRigPatch(change);
    view._refreshFromStore();
  };
  const deviceSelect = (
    parent: HTMLElement,
    [label, kind]: readonly [label: string, kind: 'in' | 'out'],
    current: string,
    apply: (device: string) => void,
    { id, perTrack }: DeviceSelectOptions,
  ): SelectButton => {
    // MIDI_PER_TRACK is a choice and not a device, so it is not passed on as the current device.
    // The first option is split off to put the extra choice right below it: none, A, B becomes
    // none, Per track, A, B.
    const shared = current === MIDI_PER_TRACK;
    const [none, ...devices] = view._midiDeviceOpts(kind, shared ? '' : current);
    const own = perTrack ? [[MIDI_PER_TRACK, perTrack] as const] : [];
    return view._settingsSelect(parent, label, [none, ...own, ...devices], current, apply, { id });
  };
  const slide = (label: string, note: string, options: RangeInputOptions) => {
    view._settingsRange(section, label, options);
    view._settingsNote(section, note);
  };
  // Taken once, for the first values of rows that are not redrawn. The parts that are redrawn read
  // the view instead, since this copy would show them the state from before the change.
  const rig = view._snapMidi();

  if (view._midiDevices.length === 0) view._settingsNote(section, whyNoDevices());

  const inBody = createEl('div', null, section);
  const renderInBody = redrawn(inBody, () => {
    view._renderBleRow(inBody);
    // The same choice has two names, depending on the keyboard behaviour picked further down; that
    // is why `route` has this block redrawn.
    const perTrack = view._midiInSelected() ? 'All devices' : 'Per track';
    const pick = (device: string) => {
      view._midiRigPatch({ midiInputId: device });
      view._renderSidebarAfterEdit();
    };
    deviceSelect(inBody, ['In device', 'in'], view.midiInputId, pick, { id: 'midi-sel-in', perTrack });
  });
  renderInBody();

  const send = (device: string) => {
    view._midiRigPatch({ midiOutputId: device });
    // The note is redrawn through _renderAfterEdit, and not directly after the patch, so that it
    // is drawn from the output now chosen.
    view._renderAfterEdit(renderOutNote);
  };
  const outNaming = { id: 'midi-sel-out', perTrack: 'Per track' };
  deviceSelect(section, ['Out device', 'out'], rig.midiOutputId, send, outNaming);
  const outNote = createEl('div', null, section);
  const renderOutNote = redrawn(outNote, () => {
    const look = { text: 'midi-row midi-empty-note', row: 'midi-row', btn: 'midi-btn' };
    view._renderMidiSendBlocked(outNote, view.midiOutputId, { tag: 'div', ...look, id: 'midi-out-retry' });
  });
  renderOutNote();

  slide(
    'Latency comp. (ms)',
    'Additional compensation for high-latency external devices and/or audio interfaces. The base latency is ' +
      'compensated already.',
    {
      min: 0,
      max: 500,
      dialogMax: LATEST,
      whole: true,
      value: rig.midiLatencyComp,
      onChange: (ms) => {
        // Whole and not below zero, with no upper limit here, since the dialog accepts more than
        // the slider's 500. Both calls below get this one number, so the rig and the value
        // remembered for the route agree.
        const late = Math.max(0, Math.round(ms));
        view._midiRigPatch({ midiLatencyComp: late });
        view._rememberRouteLatencyComp(late);
        view._refreshFromStore();
        view._scheduleSave();
      },
    },
  );
  slide(
    'LFO CC tail (s)',
    'How long the app keeps sending CC messages for LFOs after the last note off on a channel.',
    {
      min: 0,
      max: 30,
      step: 0.5,
      value: rig.midiCcTail ?? 0,
      onChange: (seconds) => patch({ midiCcTail: Math.max(0, seconds) }),
    },
  );
  // Named because they are used for the slider and for the limit in its handler. A rig without a
  // rate shows the fastest; a value of 7.6 is rounded to 8 and then raised to 10.
  const [slowest, fastest] = [10, 250];
  view._settingsRange(section, 'Max CC rate (/s)', {
    min: slowest,
    max: fastest,
    step: 5,
    whole: true,
    value: rig.midiCcRate ?? fastest,
    onChange: (rate) => patch({ midiCcRate: clampTo(Math.round(rate), slowest, fastest) }),
  });
  const takeover = (mode: string) => patch({ ccTakeover: mode });
  const { ccTakeover, midiInRoute } = view;
  view._settingsSelect(section, 'CC takeover', CC_TAKEOVER_MODES, ccTakeover, takeover, { id: 'midi-sel-cc-takeover' });

  // A new behaviour changes the name of a choice in the In device block and the sentence below
  // this picker, so both are made again after the edit, and the sidebar is scheduled with them.
  const route = (way: string) => {
    view._midiRigPatch({ midiInRoute: way });
    view._renderAfterEdit(() => {
      renderInBody();
      describeRoute();
      view._scheduleSidebarRender();
    });
  };
  const routeNaming = { id: 'midi-sel-in-route' };
  view._settingsSelect(section, 'External keyboard behaviour', MIDI_IN_ROUTES, midiInRoute, route, routeNaming);
  const routeNote = view._settingsNote(section, '');
  // Declared below the handler that calls it. That works because the handler runs on a later
  // change, when this constant has its value.
  const describeRoute = () => {
    routeNote.textContent = view._midiInSelected()
      ? 'The In device works like the on-screen keyboard.'
      : 'Each track hears the In device, In channel and In range it is set to.';
  };
  describeRoute();

  const playThrough = 'Hear MIDI notes as you record them';
  view._settingsCheck(section, playThrough, 'rec-play-through', view.recordPlayThrough, (on) => {
    view.recordPlayThrough = on;
    view._scheduleSave();
  });
  view._settingsNote(
    section,
    'Off: MIDI-in notes are recorded but not sounded — for a keyboard that makes its own sound.',
  );

  textEl('h3', 'midi-section-title', 'MIDI sync', section);
  // The key ties a row to its field in the rig, both for reading and as the computed name in the
  // patch. No perTrack is given, so these pickers have no such choice.
  for (const [label, key, id] of [
    ['Program change in device', 'midiProgramChangeInId', 'midi-sel-pc-in'],
    ['Clock in device', 'midiClockInId', 'midi-sel-clock-in'],
  ] as const) {
    deviceSelect(section, [label, 'in'], rig[key] ?? '', (device) => patch({ [key]: device }), { id });
  }
  for (const [label, key, id] of [
    ['Receive clock', 'midiReceiveClock', 'midi-chk-receive-clock'],
    ['Receive transport messages', 'midiReceiveStartStop', 'midi-chk-receive-start-stop'],
  ] as const) {
    view._settingsCheck(section, label, id, rig[key], (on) => patch({ [key]: on }));
  }
  // The row is put on the view before the refresh is called, because _refreshExtClockRow gets no
  // element passed to it.
  view._extClockRow = textEl('div', 'midi-latency-info', '', section);
  view._refreshExtClockRow();

  textEl('h3', 'midi-section-title', 'MIDI devices', section);
  // A device with inputs alone gets no sync row, as there is nowhere to send a clock to.
  const outputs = view._midiDevices.filter(({ outputs }) => outputs > 0);
  for (const device of outputs) syncRow(view, section, device, patch);
  if (outputs.length === 0) view._settingsNote(section, 'No output-capable MIDI devices connected.');
  // From here on the frames that reach the AudioSection can fill the line; until it is set they
  // pass it by.
  audio.lastEvent = textEl('div', 'midi-latency-info', 'Last event: none yet', section);
}

/** A part of the screen that is drawn again by itself, as long as it is there. */
function redrawn(part: HTMLElement, draw: () => void): () => void {
  // A callback may come after the screen has been replaced, and then nothing is drawn. Otherwise
  // the listeners are cleaned while the old controls still hang under the part, as they could not
  // be reached from it once the children are gone.
  return () => {
    if (!part.isConnected) return;
    eventManager.clean(part);
    part.replaceChildren();
    draw();
  };
}

/** Without a character that an id may not hold. */
function shortHash(text: string): string {
  // The `>>> 0` keeps the sum an unsigned 32-bit number, so no minus sign gets into the id. "ab"
  // goes 97, then 97 * 31 + 98 = 3105, which is "2e9" in base 36. The same text gives the same id,
  // but two different texts may share one.
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (hash * 31 + text.charCodeAt(at)) >>> 0;
  return hash.toString(36);
}

/** One row is sent whole, as its controls stand: two quick changes cannot lose each other. */
function syncRow(view: PelmatraApp, section: HTMLElement, device: MidiDevice, patch: (rig: MidiRig) => void): void {
  // An entry saved under exactly this id goes first. Failing that, one whose saved id resolves to
  // this same device is taken, so its settings are still shown when the two ids differ.
  const own = view._midiSelId(device);
  const rows = view._snapMidi().midiSyncDevices ?? [];
  const saved =
    rows.find(({ stableId }) => stableId === own) ??
    rows.find(({ stableId }) => view._resolveMidiDevice(stableId, true) === device);
  const block = createEl('div', { class: 'midi-sync-device' }, section);
  textEl('div', 'midi-sync-name', device.name || view._midiDisplayName(own), block);
  const checks = createEl('div', { class: 'midi-sync-checks' }, block);
  const id = shortHash(own);
  // Reads the three controls that are declared below it, so it must not be called before they
  // exist; it is meant for their change events. An entry that was found keeps its saved stableId,
  // so the patch is addressed to that entry and not to a second one for the same device.
  const send = () =>
    patch({
      midiSyncDevice: {
        stableId: saved?.stableId ?? own,
        sendClock: clock.checked,
        sendTransport: transport.checked,
        delayMs: Math.round(delay.value),
      },
    });
  // The hash of the device id keeps the element ids of several devices apart, which the label
  // needs to find its own box.
  const clock = view._settingsCheck(checks, 'Clock', `midi-chk-sync-clock-${id}`, saved?.sendClock ?? false, send);
  const moves = saved?.sendTransport ?? false;
  const transport = view._settingsCheck(checks, 'Transport', `midi-chk-sync-transport-${id}`, moves, send);
  // The slider covers the usual span, while the dialog takes earlier and later values. A negative
  // delay is allowed, unlike in the latency row above.
  const delay = view._settingsRange(block, 'Delay (ms)', {
    min: -200,
    max: 500,
    dialogMin: -MIDI_TRIM_MAX_EARLY_MS,
    dialogMax: LATEST,
    whole: true,
    value: saved?.delayMs ?? 0,
    onChange: send,
  });
}
