/** Which way round the app's screen is held. */
import { defineIfOffered, sendMode } from './mode_service';
import type { Exec } from './platform';

const SERVICE = 'ScreenOrientationPlugin';

function screenOrientationPlugin(exec: Exec) {
  return { set: (mode: 'landscape' | 'portrait' | 'auto') => sendMode(exec, SERVICE, 'set', mode) };
}

/**
 * Read off the factory, so a mode added to `set` reaches the global declared in platform.ts
 * without a second edit to keep in step.
 */
export type ScreenOrientationPlugin = ReturnType<typeof screenOrientationPlugin>;

defineIfOffered('pelmatra-screen-orientation-plugin', SERVICE, screenOrientationPlugin);
