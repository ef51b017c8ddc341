import { installMixin } from '../shell/app';

export class AppStore {}

installMixin(AppStore);
