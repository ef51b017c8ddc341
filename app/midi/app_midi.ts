import { installMixin } from '../shell/app';

export class AppMidi {}

installMixin(AppMidi);
