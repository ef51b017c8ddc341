import { installMixin } from '../shell/app';

export class AppAudio {}

installMixin(AppAudio);
