/** Whether sound goes on when the app leaves the screen. */
import { defineIfOffered, sendMode } from './mode_service';
import type { Exec } from './platform';

const SERVICE = 'BackgroundAudioPlugin';

function backgroundAudioPlugin(exec: Exec) {
  return { setMode: (mode: 'off' | 'keep') => sendMode(exec, SERVICE, 'setMode', mode) };
}

export type BackgroundAudioPlugin = ReturnType<typeof backgroundAudioPlugin>;

defineIfOffered('pelmatra-background-audio-plugin', SERVICE, backgroundAudioPlugin);
