/** A static web server for the built app: what `npm start`, the journeys and the benches open. */
import { open, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';

const TYPES = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.wav': 'audio/wav',
  '.webmanifest': 'application/manifest+json',
};

/** The file that is asked for, opened: it can still be read when a new build takes its place. */
async function openFile(folder, url) {
  const path = decodeURIComponent(new URL(url, 'http://localhost').pathname);
  let file = normalize(join(folder, path));
  if (!(file + sep).startsWith(normalize(folder + sep))) throw new Error('Outside of the folder');
  if ((await stat(file)).isDirectory()) file = join(file, 'index.html');
  return { handle: await open(file), type: TYPES[extname(file)] ?? 'application/octet-stream' };
}

async function answer(folder, { url }, response) {
  const found = await openFile(folder, url).catch(() => null);
  if (!found) {
    response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found');
    return;
  }
  response.writeHead(200, { 'content-type': found.type, 'cache-control': 'no-cache' });
  // Closes the file too when the other end has gone. Whoever asked sees what broke off.
  await pipeline(found.handle.createReadStream(), response).catch(() => {});
}

/** Serves `folder` to this machine alone; port 0 takes a free one. Answers the server and its address. */
export function serve(folder, port) {
  const server = createServer((request, response) => void answer(folder, request, response));
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, 'localhost', () => resolve({ server, url: `http://localhost:${server.address().port}` }));
  });
}
