// The sound stream in Settings: where it plays, what it shall be, and what it is. The engine owns all of it; a choice is
// staged for the next opening of the stream, and the lines below show each frame that the engine sends.

import { INSECURE, LFO_QUALITY_DEFAULT, LFO_QUALITY_IDS, type PERF_MODE_IDS, type SHARING_IDS } from '../../vocabulary';
import type { EngineStats } from '../engine/audio_native';
import { isInsecure } from '../engine/platform';
import type { PelmatraApp } from '../shell/app';
import { createEl, LFO_QUALITY_LABELS, PERF_MODE_LABELS, type SelectButton, SHARING_LABELS, textEl } from '../ui';
import { refill } from './app_settings_rows';
import { midiInEventText } from './midi_event_text';
import { bufferChoices, latencyLine, underrunLine } from './stream_texts';

/**
 * Period of the timer that follow() starts; a tick asks the engine for one frame through
 * updateLatInfo().
 */
const HEARTBEAT_MS = 1000;
/** By then a stream that was asked for has opened. */
const REOPENED_MS = 250;

/**
 * The 0 of the first row is also what the sample rate handler stores when a value does not parse
 * to a number, so both come out as automatic.
 */
const RATES = [
  [0, 'Auto (device default)'],
  ...[44100, 48000, 88200, 96000].map((rate) => [rate, `${rate} Hz`] as const),
] as const;

/**
 * Object.entries widens the keys to string. The cast gives the label names back, which lets
 * addQuality() index LFO_QUALITY_IDS with them; it holds as long as the record carries no further
 * keys.
 */
const entries = <N extends string>(labels: Readonly<Record<N, string>>) => Object.entries(labels) as [N, string][];

/**
 * Builds its rows once, in the constructor, and then lives on through callbacks: follow() puts
 * listeners and a timer on the view, and these feed frames to fmtStats(), which writes the text
 * lines. A redraw of Settings makes a new instance, which takes those places over from the one
 * before.
 */
export class AudioSection {
  private readonly onWeb: boolean;
  private readonly outputs: SelectButton;
  /**
   * Stays null in a browser, where the stream rows are not built; refreshAudio() tests for that
   * before it refills the sizes.
   */
  private readonly buffers: SelectButton | null = null;
  /**
   * Set in a browser alone. Elsewhere the optional call in fmtStats() does nothing.
   */
  private readonly paintBrowserStream: ((frame: EngineStats) => void) | null = null;
  private readonly latency: HTMLElement;
  private readonly underruns: HTMLElement;
  /** Made further down the same screen, where there is MIDI. */
  lastEvent: HTMLElement | null = null;

  constructor(
    private readonly view: PelmatraApp,
    screen: HTMLElement,
  ) {
    this.onWeb = view._onWeb();
    const section = view._settingsSection(screen, 'Audio');
    // The list of outputs comes through a callback, so the select starts with a placeholder and
    // stays disabled until populateDevices() has filled it. Otherwise the placeholder could be
    // picked as if it were an output.
    this.outputs = view._settingsSelect(section, 'Output device', [['', 'Loading…']], '', (key) => this.pick(key));
    this.outputs.disabled = true;
    this.populateDevices();
    if (this.onWeb) this.paintBrowserStream = view._renderBrowserStream(section);
    else this.buffers = this.addStreamSettings(section);
    this.addQuality(section);

    const buttons = createEl('div', { class: 'midi-row midi-btn-row' }, section);
    view._settingsButton(buttons, 'Apply & restart audio', () => {
      view._restartAudio();
      // The restart is asked for first and read back after a pause: a frame fetched at once could
      // still tell of the stream before it.
      setTimeout(() => this.refreshAudio(), REOPENED_MS);
    });
    view._settingsButton(buttons, 'Refresh stats', () => this.updateLatInfo());
    // The line is appended as it is made, so the order of these calls is the order on the screen.
    // Both lines must exist before follow() runs, because that writes to them at once when the
    // engine is not ready.
    const line = (text = '') => textEl('div', 'midi-latency-info', text, section);
    this.latency = line();
    this.underruns = line('Buffer underrun monitor: waiting for stats…');
    const memory = createEl('div', { id: 'low-memory-info-row', class: 'midi-latency-info hidden' }, section);
    createEl('span', { id: 'low-memory-info' }, memory);
    view._refreshLowMemoryUi();
    this.follow();
  }

  /** The engine sends a frame only when a reading moved, which would freeze the lines of a stream at rest. */
  private follow(): void {
    // The two listeners are kept on the view and not on this object, so that the next instance can
    // take off the ones its predecessor left. Without the removal every redraw would add one more
    // listener, and the older ones would go on writing to lines that are no longer shown.
    const { view } = this;
    const { engine } = view;
    this.updateLatInfo();
    if (view._audioRestartSub) engine.removeDeviceChangeListener(view._audioRestartSub);
    view._audioRestartSub = ({ type }) => {
      if (type === 'restart') this.refreshAudio();
    };
    engine.addDeviceChangeListener(view._audioRestartSub);
    if (view._audioStatsSub) engine.removeStatsListener(view._audioStatsSub);
    view._audioStatsSub = (frame) => {
      if (engine.ready) this.fmtStats(frame);
    };
    engine.addStatsListener(view._audioStatsSub);
    // The view has room for one timer. The old one is stopped before the field is written again,
    // since its handle would be lost and it would keep ticking. Away from Settings the listeners
    // stay, but no timer is started.
    view._stopAudioStatsHeartbeat();
    if (view.activeView !== 'settings') return;
    view._audioStatsTimer = setInterval(() => {
      // The timer ends itself: the first tick after the player has left Settings stops it, so
      // leaving the screen needs no call from here.
      if (view.activeView === 'settings') this.updateLatInfo();
      else view._stopAudioStatsHeartbeat();
    }, HEARTBEAT_MS);
  }

  private populateDevices(): void {
    this.view._refreshAudioDevices(() => {
      const { devices = [], selected } = this.view._audioOutputs ?? {};
      const key = selected?.key ?? '';
      const rows = devices.map(({ key: own, name, label }) => [own, label ? `${name} (${label})` : name] as const);
      // A chosen output that is not connected gets a row of its own. If no row had its key,
      // refill() would select the first, and the picker would show the system default while
      // another output is still chosen.
      const lost =
        key && !selected?.connected ? [[key, `${this.view._selectedOutputLabel()} (disconnected)`] as const] : [];
      refill(this.outputs, [['', 'System default'], ...rows, ...lost], key);
      this.outputs.disabled = false;
    });
  }

  /**
   * The view and the engine get the new key before the latency compensation is routed, so that
   * this step finds the new output. The redraw waits in the callback of _refreshFromStore and does
   * not run ahead of it.
   */
  private pick(key: string): void {
    const { view } = this;
    view.audioDeviceKey = key;
    view.engine.setAudioOutputKey(key);
    view._routeLatencyComp();
    view._scheduleSave();
    view._refreshFromStore(() => view._renderMidiSetup());
  }

  /** What only a phone lets an app ask for. */
  private addStreamSettings(section: HTMLElement): SelectButton {
    // The handlers of these four rows store a field and schedule a save, without a call to the
    // engine. That differs from pick() and from the LFO quality row, which hand their value on at
    // once.
    const { view } = this;
    view._settingsSelect(section, 'Sample rate', RATES, view.audioSrHint, (rate) => {
      view.audioSrHint = Number.parseInt(rate, 10) || 0;
      view._scheduleSave();
    });
    view._settingsSelect(section, 'Performance mode', entries(PERF_MODE_LABELS), view.audioPerfMode, (mode) => {
      view.audioPerfMode = mode as keyof typeof PERF_MODE_IDS;
      view._scheduleSave();
    });
    view._settingsSelect(section, 'Sharing mode', entries(SHARING_LABELS), view.audioSharing, (mode) => {
      view.audioSharing = mode as keyof typeof SHARING_IDS;
      view._scheduleSave();
    });
    const buffers = view._settingsSelect(section, 'Buffer size', [], '', (bursts) => {
      view.audioBufMult = Number.parseInt(bursts, 10) || 0;
      view._scheduleSave();
    });
    this.fillBuffers(buffers, null);
    // The sizes are filled twice: first without a frame, so that the select has choices right
    // away, then again when a frame brings the burst and the capacity of the stream.
    view.engine.getStats((frame) => this.fillBuffers(buffers, frame));
    return buffers;
  }

  private fillBuffers(buffers: SelectButton, frame: EngineStats | null): void {
    // refill() compares values as strings, so a stored factor of 2.5 would match no choice and the
    // first would be selected. Cut to 2 it finds the row for two bursts.
    refill(buffers, bufferChoices(frame, this.view.engine.sampleRate), Math.trunc(this.view.audioBufMult));
  }

  private addQuality(section: HTMLElement): void {
    const { view } = this;
    const choices = entries(LFO_QUALITY_LABELS).map(([name, text]) => [LFO_QUALITY_IDS[name], text] as const);
    view._settingsSelect(section, 'LFO quality', choices, view.lfoQuality, (quality) => {
      const picked = Number.parseInt(quality, 10);
      // The test is for NaN and not for a falsy value, because `||` would turn a picked 0 into the
      // default.
      view.lfoQuality = Number.isNaN(picked) ? LFO_QUALITY_DEFAULT : picked;
      view.engine.setLfoQuality(view.lfoQuality);
      view._scheduleSave();
    });
  }

  /** Asks for one frame, so that a stream at rest is shown too. */
  updateLatInfo(): void {
    const { engine } = this.view;
    if (engine.ready) engine.getStats((frame) => this.fmtStats(frame));
    else this.say('Audio not started.', 'audio idle.');
  }

  /** After the stream was opened anew. The lines and the buffer sizes tell of one and the same stream. */
  refreshAudio(): void {
    const { engine } = this.view;
    if (!engine.ready) this.updateLatInfo();
    else {
      // One frame serves both the lines and the sizes. Two separate requests could be answered
      // from before and after another reopening.
      engine.getStats((frame) => {
        this.fmtStats(frame);
        if (this.buffers) this.fillBuffers(this.buffers, frame);
      });
    }
  }

  /**
   * The MIDI line and the browser rows are painted from every frame. For the two stream lines the
   * first case that holds wins: an insecure page, then an unstable stream, then a held output,
   * then the readings. A frame with both streamUnstable and outputHeld thus reports the unstable
   * device.
   */
  fmtStats(frame: EngineStats): void {
    this.setMidiInRow(frame);
    this.paintBrowserStream?.(frame);
    if (isInsecure()) this.say(INSECURE, 'audio idle.');
    else if (frame.streamUnstable) {
      const dropping = 'Audio device unstable — the stream keeps dropping.';
      this.say(`${dropping} Retrying every few seconds; check the cable or dock.`, 'waiting for a stable stream.');
    } else if (frame.outputHeld) {
      const picked = this.view._selectedOutputLabel();
      const what = 'Reconnect it, or pick another output above.';
      this.say(`Audio stopped — ${picked} (disconnected). ${what}`, 'audio idle.');
    } else {
      this.latency.textContent = latencyLine(frame, this.onWeb);
      this.underruns.textContent = underrunLine(this.view._xrunWindowSummary());
    }
  }

  private say(latency: string, monitor: string): void {
    this.latency.textContent = latency;
    this.underruns.textContent = `Buffer underrun monitor: ${monitor}`;
  }

  /**
   * Returns early until midiSections() has set lastEvent. Absent readings count as 0, and a count
   * of 0 reads "none yet". With the word 0x903c64, device 3, count 5 and no listed device of that
   * id, the line is "Last event: ch 1 Note On 60 C4 vel 100 · device 3".
   */
  private setMidiInRow({ midiInLast, midiInDevice, midiInCount }: EngineStats): void {
    if (!this.lastEvent) return;
    const [word, device, count] = [midiInLast, midiInDevice, midiInCount].map((value) => Math.trunc(value ?? 0));
    const name = this.view._midiDevices.find(({ id }) => id === device)?.name ?? `device ${device}`;
    this.lastEvent.textContent = `Last event: ${midiInEventText(word, device, count, count > 0 ? name : '')}`;
  }
}
