import { installMixin } from '../shell/app';

export class AppVoiceViews {}

installMixin(AppVoiceViews);
