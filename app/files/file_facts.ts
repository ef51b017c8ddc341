// Sizes, dates and media types as the browser words them.

import type { StoreEntry } from '../../vocabulary';

const KB = 1024;
const MB = KB * KB;

export function fmtSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}

const time = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' });
const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

/** The time alone today, with its day before that. */
export function fmtDate(ms: number, now = new Date()): string {
  const then = new Date(ms);
  const clock = time.format(then);
  return then.toDateString() === now.toDateString() ? clock : `${day.format(then)} ${clock}`;
}

export function fmtMeta({ size, modified }: Pick<StoreEntry, 'size' | 'modified'>): string {
  return [size && fmtSize(size), modified && fmtDate(modified)].filter(Boolean).join('  ·  ');
}

const MIME_BY_EXT = { '.wav': 'audio/wav', '.mid': 'audio/midi', '.txt': 'text/plain' } as const;

/** Of a file that comes or goes as bytes. The app's own kinds have types that only their writer names. */
export function mimeFor(name: string): string {
  const lower = name.toLowerCase();
  const known = Object.entries(MIME_BY_EXT).find(([ext]) => lower.endsWith(ext));
  return known ? known[1] : 'application/octet-stream';
}
