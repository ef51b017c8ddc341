import { installMixin } from '../shell/app';

export class AppPersistence {}

installMixin(AppPersistence);
