/** The demo's ten tracks in the order of the kit. */
import { DRUMS } from './drums';
import { MELODIC } from './melodic';

export const SOUNDS = [...DRUMS, ...MELODIC];
