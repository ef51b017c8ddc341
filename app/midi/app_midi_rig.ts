// The MIDI rig: which devices, clock and compensation the player's desk has. It belongs to the device the app runs on,
// not to a song. The engine holds it and draws it in its `midi` view; the view keeps that picture from start to start.

import { type MidiRig, ownValue } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { without } from '../store/signature';

/** In force for the shown project, which may leave the choice to each track. */
const OF_THE_PROJECT = ['midiInputId', 'midiOutputId'];

export class AppMidiRig {
  _pushMidiRig(this: PelmatraApp): void {
    this.engine.midiRigPatch(this.midiRig, () => {
      this._midiRigLive = true;
      this._refreshFromStore(() => this._routeLatencyComp());
    });
  }

  /** Callers pull the store afterwards. No undo entry: the rig is no part of the song. */
  _midiRigPatch(this: PelmatraApp, patch: MidiRig): void {
    // The choice between one device and one for each track is the project's, and is saved with it.
    const ofProject = OF_THE_PROJECT.some((key) => Object.hasOwn(patch, key));
    this.engine.midiRigPatch(patch, () => {
      if (ofProject) this._scheduleSave();
    });
  }

  /** After every pull. Before the engine has the stored rig it shows its defaults, which must not replace it. */
  _keepMidiRig(this: PelmatraApp): void {
    const midi = this._midiRigLive ? this._snap('midi') : null;
    if (!midi) return;
    const rig = without(midi, OF_THE_PROJECT);
    const text = JSON.stringify(rig);
    if (text === this._midiRigJson) return;
    this._midiRigJson = text;
    this.midiRig = rig as MidiRig;
    this._savePrefs();
  }

  /** Headphones and speakers are late by their own measure. A route met for the first time takes what is in force. */
  _routeLatencyComp(this: PelmatraApp): void {
    const current = this._snap('midi')?.midiLatencyComp;
    const remembered = ownValue(this._midiCompByRoute, this.audioDeviceKey);
    if (remembered === undefined) {
      if (typeof current === 'number') this._rememberRouteLatencyComp(current);
    } else if (remembered !== current) {
      this._midiRigPatch({ midiLatencyComp: remembered });
      this._refreshFromStore();
    }
  }

  _rememberRouteLatencyComp(this: PelmatraApp, ms: number): void {
    this._midiCompByRoute = { ...this._midiCompByRoute, [this.audioDeviceKey]: ms };
  }
}

installMixin(AppMidiRig);
