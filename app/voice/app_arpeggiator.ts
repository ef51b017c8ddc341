// The arpeggiator of a track, whatever its machine: on a drum it rolls one note, on a MIDI track it plays the chords out.

import { ARP_BOUNDS } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { SidebarKnobContext } from '../sidebar/app_sidebar_rows';
import {
  ARP_LENGTH_VALUES,
  ARP_PULSES_LABELS,
  ARP_PULSES_VALUES,
  ARP_RATCHET_VALUES,
  ARP_RATE_LABELS,
  ARP_RATE_VALUES,
  ARP_TYPE_LABELS,
  ARP_TYPE_VALUES,
  createEl,
  eventManager,
} from '../ui';
import type { VoiceWriter } from './voice_context';

/** A track brings the first three members; the sidebar's knobs do the rest. A step's own sound brings all. */
export interface ArpContext extends SidebarKnobContext {
  readonly pad: VoiceWriter;
  /**
   * Called here once for each switch, with its check box and key. In a step's override this is
   * what records the control and marks it when its value is the step's own.
   */
  afterControl?(control: object, key: string): void;
}

/**
 * Counts from 1, so an octaveMax of 4 would give 1, 2, 3, 4.
 */
const OCTAVES = Array.from({ length: ARP_BOUNDS.octaveMax }, (_, i) => i + 1);

export class AppArpeggiator {
  _renderArpSection(this: PelmatraApp, host: HTMLElement, ctx: ArpContext, _sidebar?: HTMLElement): void {
    const section = this._sbSection(host, 'Arpeggiator');
    const body = createEl('div');

    // The undo entry is taken before the write, and `changed` runs after it, so a redraw it
    // triggers reads the new value.
    const mkSwitch = (container: Element, key: string, label: string, on: boolean, changed?: (on: boolean) => void) => {
      const box = this._sbCheck(container, label, `arp-${key}-${this.selectedPad}`, on, (now) => {
        this._pushUndo();
        ctx.pad.setParam(key, now);
        changed?.(now);
      });
      ctx.afterControl?.(box, key);
      return box;
    };
    const knob = (row: Element, label: string, min: number, max: number, key: string, opts = {}) =>
      this._sbKnob(ctx, row, label, min, max, key, opts);
    // The knob's range is the first and last entry of `values`, so a list must be in ascending
    // order and not empty.
    const stepped = (row: Element, label: string, key: string, values: readonly number[], labels?: readonly string[]) =>
      knob(row, label, values[0], values[values.length - 1], key, { values, labels, decimals: 0 });

    // The whole form is built even when the arpeggiator is off and is merely hidden, so the switch
    // can reveal it at once.
    const enabled = Boolean(ctx.value('arpEnabled'));
    body.classList.toggle('hidden', !enabled);
    const power = mkSwitch(section, 'arpEnabled', 'Enable', enabled, (on) => {
      body.classList.toggle('hidden', !on);
      this._scheduleSidebarRender();
    });
    this._sbHeaderControl(section, power);
    section.append(body);

    mkSwitch(body, 'arpHold', 'Hold (run to next note)', Boolean(ctx.value('arpHold')));
    // Accepts a boolean as well as a number: true and 1 pass the 0.5 threshold, while false, 0 and
    // a missing value do not.
    const synced = Number(ctx.value('arpSync')) >= 0.5;
    mkSwitch(body, 'arpSync', 'Sync to clock', synced, (on) => drawNotes(on));

    const notes = this._sbRow(body);
    // Only this row is rebuilt when sync changes. The two rates are separate parameters, arpRate
    // and arpRateHz, so switching back and forth overwrites neither. Listeners are cleaned while
    // the old controls are still in the row, before they are removed.
    const drawNotes = (inTime: boolean) => {
      eventManager.clean(notes);
      notes.replaceChildren();
      stepped(notes, 'Type', 'arpType', ARP_TYPE_VALUES, ARP_TYPE_LABELS);
      if (inTime) stepped(notes, 'Rate', 'arpRate', ARP_RATE_VALUES, ARP_RATE_LABELS);
      else knob(notes, 'Rate (Hz)', 0.5, 30, 'arpRateHz', { log: true });
      stepped(notes, 'Octave', 'arpOctave', OCTAVES);
      stepped(notes, 'Ratchet', 'arpRatchet', ARP_RATCHET_VALUES);
    };
    drawNotes(synced);

    const play = this._sbRow(body);
    knob(play, 'Gate', 0.02, 1, 'arpGate');
    knob(play, 'Velocity', 0, 1, 'arpVelocity');
    knob(play, 'Decay', -1, 1, 'arpDecay');
    knob(play, 'Rotation', 0, 1, 'arpRotation');

    // Hits spread over ticks of the arpeggiator's clock, as evenly as they go.
    const pulses = this._sbRow(body);
    stepped(pulses, 'Pulses', 'arpPulses', ARP_PULSES_VALUES, ARP_PULSES_LABELS);
    stepped(pulses, 'Length', 'arpLength', ARP_LENGTH_VALUES);
    knob(pulses, 'Shift', 0, 1, 'arpShift');
  }
}

installMixin(AppArpeggiator);
