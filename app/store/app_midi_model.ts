// The project's MIDI settings as they are stored. The engine decides what each of them does.

import { type CcControl, type CcMap, PAD_MIDI_ABSENT, type PadMidi } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { MIDI_PER_TRACK } from '../ui/tables/midi_names';
import type { MidiView } from './views';

const NO_MAP: CcMap = Object.freeze({});

const settings = (concern: object): MidiView => (concern as PelmatraApp)._snapMidi();

export class AppMidiModel {
  get midiInputId(): string {
    return settings(this).midiInputId;
  }
  get midiOutputId(): string {
    return settings(this).midiOutputId;
  }
  /** Milliseconds. */
  get midiLatencyComp(): number {
    return settings(this).midiLatencyComp;
  }
  /** The one device whose clock is followed. */
  get midiClockInId(): string {
    return settings(this).midiClockInId;
  }
  /** The one device whose Program Change picks a pattern. */
  get midiProgramChangeInId(): string | undefined {
    return settings(this).midiProgramChangeInId;
  }
  /** Seconds that a stopped MIDI track keeps sending its modulated controllers after the last note. */
  get midiCcTail(): number | undefined {
    return settings(this).midiCcTail;
  }
  /** The most modulated values a second, for each control. */
  get midiCcRate(): number | undefined {
    return settings(this).midiCcRate;
  }
  get midiReceiveClock(): boolean {
    return settings(this).midiReceiveClock;
  }
  get midiReceiveStartStop(): boolean {
    return settings(this).midiReceiveStartStop;
  }
  /** What a mapped controller does that disagrees with its parameter. */
  get ccTakeover(): string {
    return settings(this).ccTakeover || 'jump';
  }
  /** Incoming notes go to each track's own device and channel, or all of them to the selected track. */
  get midiInRoute(): string {
    return settings(this).midiInRoute || 'tracks';
  }

  _midiInSelected(this: PelmatraApp): boolean {
    return this.midiInRoute === 'selected';
  }
  _midiInOn(this: PelmatraApp): boolean {
    return Boolean(this.midiInputId);
  }
  _midiInNone(this: PelmatraApp): boolean {
    return !this.midiInputId;
  }
  _midiInPerTrack(this: PelmatraApp): boolean {
    return !this._midiInSelected() && this.midiInputId === MIDI_PER_TRACK;
  }
  _midiOutPerTrack(this: PelmatraApp): boolean {
    return this.midiOutputId === MIDI_PER_TRACK;
  }
  _midiOutNone(this: PelmatraApp): boolean {
    return !this.midiOutputId;
  }

  _padMidi(this: PelmatraApp, i: number): PadMidi {
    return this._snapPad(i)?.midi ?? PAD_MIDI_ABSENT;
  }

  /** -1 when nothing is sent. A missing value must never pick program 0 on the connected instrument. */
  _padPatchByte(this: PelmatraApp, field: 'bankMsb' | 'bankLsb' | 'program', i: number): number {
    const value: unknown = this._padMidi(i)[field];
    return typeof value === 'number' && value >= 0 && value <= 127 ? value : -1;
  }

  _padCcControls(this: PelmatraApp, i: number): readonly CcControl[] {
    return this._snapPad(i)?.ccControls ?? [];
  }

  _padCcMap(this: PelmatraApp, i: number): CcMap {
    return this._snapPad(i)?.ccMap ?? NO_MAP;
  }

  _kitCcMap(this: PelmatraApp): CcMap {
    return this._snapCurrentKit()?.ccMap ?? NO_MAP;
  }

  /** The channel on which the kit's effects listen, 0 for none. */
  get kitInChannel(): number {
    const channel: unknown = (this as unknown as PelmatraApp)._snapCurrentKit()?.inChannel;
    return typeof channel === 'number' && channel >= 1 && channel <= 16 ? channel : 0;
  }

  get kitInDeviceId(): string {
    return (this as unknown as PelmatraApp)._snapCurrentKit()?.inDeviceId ?? '';
  }

  _midiInDeviceOpts(this: PelmatraApp, current: string): [value: string, label: string][] {
    return this._midiDeviceOpts('in', current);
  }

  /** A stored device that is not connected stays offered, or the next change drops it. */
  _midiDeviceOpts(this: PelmatraApp, kind: 'in' | 'out', current: string): [value: string, label: string][] {
    const out = kind === 'out';
    const bound = this._resolveMidiDevice(current, out);
    const rows = this._midiDevices
      .filter(({ inputs, outputs }) => (out ? outputs : inputs) > 0)
      .map((device): [string, string] => [this._midiOptValue(device, bound, current), device.name]);
    const lost: [string, string][] =
      current && !bound ? [[current, `${this._midiDisplayName(current)} (disconnected)`]] : [];
    return [['', '— None —'], ...rows, ...lost];
  }
}

installMixin(AppMidiModel);
