import { installMixin } from '../shell/app';

export class AppSidebar {}

installMixin(AppSidebar);
