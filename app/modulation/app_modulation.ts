import { installMixin } from '../shell/app';

export class AppModulation {}

installMixin(AppModulation);
