import { installMixin } from '../shell/app';

export class AppProjectView {}

installMixin(AppProjectView);
