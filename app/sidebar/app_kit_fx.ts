import { installMixin, type PelmatraApp } from '../shell/app';
import { KitFxPanel } from './kit_fx_panel';

export class AppKitFx {
  /** The effects that every pattern playing the kit shares. Nothing is drawn before the kit has landed. */
  _renderKitFxSections(this: PelmatraApp, host: HTMLElement): void {
    const kit = this._currentKit();
    this._kitFxKnobByKey = new Map();
    if (kit?.fxParams) new KitFxPanel(this, host, kit.id, kit.fxParams).draw();
  }
}

installMixin(AppKitFx);
