import { installMixin } from '../shell/app';

export class AppDrawer {}

installMixin(AppDrawer);
