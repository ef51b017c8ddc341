/** The small services of a phone that take one mode and answer nothing. A browser has none of them. */
import { serviceError } from './file_store_plugin';
import { type Exec, platform } from './platform';

export function sendMode(exec: Exec, service: string, action: string, mode: string): void {
  const failed = (native: unknown) => {
    throw serviceError(service, action, native);
  };
  exec(() => {}, failed, service, action, [mode]);
}

/** Callers test for the facade, so it may stand on the page only where the host offers the service. */
export function defineIfOffered(plugin: string, service: string, run: (exec: Exec) => unknown): void {
  const host = platform();
  if (host?.services?.includes(service)) host.define(`${plugin}.${service}`, service, run);
}
