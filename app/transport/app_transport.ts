import { installMixin } from '../shell/app';

export class AppTransport {}

installMixin(AppTransport);
