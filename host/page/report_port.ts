/** How a problem report leaves the page, each time by the user's own press: through the share sheet, or as a mail. */
import type { Delivery } from '../../vocabulary/bridge';

const ADDRESS: string = import.meta.env.ABOUT_EMAIL ?? '';
const SUBJECT = 'Pelmatra problem report';
/** Letters that every mail program takes from a link. */
const MAIL_TEXT = 2000;

/** A browser keeps the object behind an address until it is told; the download has begun long before. */
const HELD = 60_000;

function follow(href: string, download?: string): void {
  const link = document.createElement('a');
  link.href = href;
  if (download) link.download = download;
  link.click();
}

function download(file: File): void {
  const address = URL.createObjectURL(file);
  follow(address, file.name);
  setTimeout(() => URL.revokeObjectURL(address), HELD);
}

async function share({ text, project }: Delivery<File>): Promise<boolean> {
  const parcel: ShareData = { title: SUBJECT, text, ...(project && { files: [project] }) };
  // Not every browser has a share sheet, and few take every kind of file.
  if (!navigator.share || (project && !navigator.canShare?.(parcel))) return false;
  await navigator.share(parcel);
  return true;
}

/** A mail link carries no file and not much text: those are downloaded, and the mail asks to attach them. */
function mail({ text, project }: Delivery<File>): boolean {
  if (!ADDRESS) return false;
  const files = project ? [project] : [];
  const long = text.length > MAIL_TEXT;
  if (long) files.unshift(new File([text], 'pelmatra-report.txt', { type: 'text/plain' }));
  files.forEach(download);
  const names = files.map(({ name }) => name).join(' and ');
  const body = [long ? '' : text, names && `Please attach ${names}, which you will find among your downloads.`];
  const parts = { subject: SUBJECT, body: body.filter(Boolean).join('\n\n') };
  const query = Object.entries(parts).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
  follow(`mailto:${encodeURIComponent(ADDRESS).replace('%40', '@')}?${query.join('&')}`);
  return true;
}

export const reportOrders = {
  deliverReport: (delivery: Delivery<File>): boolean | Promise<boolean | null> =>
    delivery.mode === 'email'
      ? mail(delivery)
      : share(delivery).catch(({ name }) => (name === 'AbortError' ? null : false)),
  /** Of the device, only what a worker does not see. */
  screenFacts: () => `${screen.width} × ${screen.height} @ ${devicePixelRatio}`,
};
