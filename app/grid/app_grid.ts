import { installMixin } from '../shell/app';

export class AppGrid {}

installMixin(AppGrid);
