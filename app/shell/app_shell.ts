import { installMixin } from './app';

export class AppShell {}

installMixin(AppShell);
