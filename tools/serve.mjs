/** A static web server for the built app: what `npm start`, the journeys and the benches open. */
import { createReadStream, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';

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

function fileFor(folder, url) {
  let path;
  try {
    path = decodeURIComponent(new URL(url, 'http://localhost').pathname);
  } catch {
    return null;
  }
  let file = normalize(join(folder, path));
  if (path.includes('\0') || !(file + sep).startsWith(normalize(folder + sep))) return null;
  try {
    if (statSync(file).isDirectory()) file = join(file, 'index.html');
    return { file, size: statSync(file).size };
  } catch {
    return null;
  }
}

/** Serves `folder`; port 0 takes a free one. Answers the server and its address. */
export function serve(folder, port) {
  const server = createServer((request, response) => {
    const found = fileFor(folder, request.url ?? '/');
    if (!found) {
      response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found');
      return;
    }
    response.writeHead(200, {
      'content-type': TYPES[extname(found.file)] ?? 'application/octet-stream',
      'content-length': found.size,
      'cache-control': 'no-cache',
    });
    if (request.method === 'HEAD') response.end();
    else createReadStream(found.file).pipe(response);
  });
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, () => resolve({ server, url: `http://localhost:${server.address().port}` }));
  });
}
