import { installMixin } from '../shell/app';

export class AppArrangement {}

installMixin(AppArrangement);
