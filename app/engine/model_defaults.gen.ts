/** What absent fields of a project mean and what new items start with, as the engine has it. */
export {
  ENV_DEF_DEFAULTS,
  FILTER_TYPE_DEFAULTS,
  FX_SLOT_USAGE,
  FX_TYPE_DEFAULTS,
  FX_TYPE_FAMILY,
  KIT_FX_LEGACY_DEFAULTS,
  LFO_DEF_DEFAULTS,
  OSC_FRAME_DEFAULT,
  PAD_MIDI_ABSENT,
  PAD_PARAM_DEFAULTS,
  STEP_DEFAULTS,
  TRACK_ABSENT,
} from '../../vocabulary';
