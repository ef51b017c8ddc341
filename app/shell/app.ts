/**
 * The one view object. Each concern is a class without state whose members are copied onto it when its module loads;
 * this file knows them as types only, and `app/main.ts` loads it first, then them, in order.
 */

import type { AppArrangement } from '../arrangement/app_arrangement';
import type { AppGrid } from '../grid/app_grid';
import type { AppKeyboard } from '../grid/app_keyboard';
import type { AppAudio } from '../lifecycle/app_audio';
import type { AppPersistence } from '../lifecycle/app_persistence';
import type { AppMidi } from '../midi/app_midi';
import type { AppModulation } from '../modulation/app_modulation';
import type { AppSidebar } from '../sidebar/app_sidebar';
import type { AppStore } from '../store/app_store';
import type { AppTransport } from '../transport/app_transport';
import type { AppVoiceForm } from '../voice/app_voice_form';
import type { AppVoiceViews } from '../voice/app_voice_views';
import type { AppShell } from './app_shell';

export class PelmatraApp {}

export interface PelmatraApp
  extends AppStore,
    AppShell,
    AppAudio,
    AppPersistence,
    AppGrid,
    AppKeyboard,
    AppTransport,
    AppSidebar,
    AppVoiceForm,
    AppVoiceViews,
    AppArrangement,
    AppModulation,
    AppMidi {}

/** Copies a concern's members onto the view object, getters as getters. A name taken twice is a programming fault. */
export function installMixin(concern: { readonly prototype: object; readonly name: string }): void {
  for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(concern.prototype))) {
    if (name === 'constructor') continue;
    if (Object.hasOwn(PelmatraApp.prototype, name)) throw new Error(`${concern.name}: "${name}" is taken`);
    Object.defineProperty(PelmatraApp.prototype, name, member);
  }
}
