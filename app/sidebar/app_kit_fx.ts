import { installMixin } from '../shell/app';

export class AppKitFx {}

installMixin(AppKitFx);
