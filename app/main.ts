/** The view's entry: the view object first, then its concerns, in the order they may rely on each other. */
import './shell/app';
import './store/app_store';
import './shell/app_shell';
import './lifecycle/app_audio';
import './lifecycle/app_persistence';
import './grid/app_grid';
import './grid/app_keyboard';
import './transport/app_transport';
import './sidebar/app_sidebar';
import './voice/app_voice_form';
import './voice/app_voice_views';
import './arrangement/app_arrangement';
import './modulation/app_modulation';
import './midi/app_midi';
