// The texts that come with the app. They are written in `docs/`; the build turns them into markup.

import manual from '../../docs/help.md';
import gestures from '../../docs/quick_start_gestures.md';
import keyboard from '../../docs/quick_start_keyboard.md';
import knobs from '../../docs/quick_start_knobs.md';
import more from '../../docs/quick_start_more.md';
import orientation from '../../docs/quick_start_orientation.md';
import sidebar from '../../docs/quick_start_sidebar.md';

globalThis.QUICK_START_PAGES = [gestures, sidebar, keyboard, orientation, knobs, more];
globalThis.HELP_HTML = manual;
