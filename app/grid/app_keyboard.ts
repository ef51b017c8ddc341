import { installMixin } from '../shell/app';

export class AppKeyboard {}

installMixin(AppKeyboard);
