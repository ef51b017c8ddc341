import { installMixin } from '../shell/app';

export class AppVoiceForm {}

installMixin(AppVoiceForm);
