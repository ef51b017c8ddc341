export { KIT_FX_KEYS } from './kit_fx';
