import { installMixin } from '../shell/app';

export class AppPatternView {}

installMixin(AppPatternView);
