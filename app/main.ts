/**
 * The view's entry: the engine and the controls first, then the view object and its concerns. The app starts once the
 * document stands.
 */
import './engine/audio_engine_plugin';
import './engine/file_store_plugin';
import './engine/background_audio_plugin';
import './engine/screen_orientation_plugin';
import './engine/audio_native';
import './ui/app_tables';
import './ui/select_button';
import { PelmatraApp } from './shell/app';
import './store/app_store';
import './store/app_overlay';
import './store/app_composed';
import './store/app_model';
import './store/app_midi_model';
import './store/app_held_ids';
import './store/app_edits';
import './store/app_queued_edits';
import './store/app_reconcile';
import './store/app_undo';
import './shell/app_shell';
import './shell/app_views';
import './shell/app_dialogs';
import './shell/app_page';
import './shell/later';
import './lifecycle/app_audio';
import './lifecycle/app_health';
import './lifecycle/app_persistence';
import './lifecycle/app_reports';
import './grid/app_grid';
import './grid/app_grid_marks';
import './grid/app_grid_tracks';
import './grid/app_main_area';
import './grid/app_step_edits';
import './grid/app_grid_gestures';
import './grid/app_keyboard';
import './grid/app_held_touch';
import './grid/app_latches';
import './grid/app_note_roads';
import './transport/app_transport';
import './transport/app_playhead';
import './transport/app_follow';
import './transport/app_recording';
import './sidebar/app_sidebar';
import './sidebar/app_sidebar_rows';
import './sidebar/app_drawer';
import './sidebar/app_project_view';
import './sidebar/app_pattern_view';
import './sidebar/app_kit_fx';
import './voice/app_voice_context';
import './voice/app_voice_form';
import './voice/app_voice_views';
import './voice/app_track_tab';
import './voice/app_step_view';
import './voice/app_arpeggiator';
import './voice/app_track_meter';
import './arrangement/app_arrangement';
import './arrangement/app_pattern_nav';
import './arrangement/app_kit_switch';
import './modulation/app_modulation';
import './midi/app_midi';
import './midi/app_midi_rig';
import './midi/app_midi_events';

// Imports are evaluated before this line runs, so whatever their modules do on loading is done by
// then. The mixins depend on that: a module such as `app_cc_knobs` hands its class to
// `installMixin` at its end, and an instance made earlier could be asked for methods not yet
// installed. A new mixin module therefore has to be imported, directly or through another, or its
// methods never reach the app. The event fires once per page load, so this module must run before
// it; a listener added later would never be called.
addEventListener('load', () => {
  // The global is set only after the constructor has returned, so code that runs during
  // construction cannot rely on finding the instance there.
  globalThis.app = new PelmatraApp();
});
