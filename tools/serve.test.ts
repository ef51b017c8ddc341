/*
 * Runs one server on a temporary folder and checks over real connections what it answers, which
 * address it listens on and what it leaves open. The tests share that server and folder: beforeAll
 * fills the folder and sets `server` and `url`, and afterAll takes both away.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
// @ts-expect-error: what the commands begin with is plain JavaScript.
import { serve } from './serve.mjs';

const folder = mkdtempSync(join(tmpdir(), 'served-'));
/**
 * 8 MiB, so that the first bytes arrive well before the whole file has been sent.
 */
const LARGE = 8 << 20;
let server: Server;
let url: string;

beforeAll(async () => {
  mkdirSync(join(folder, 'sub'));
  writeFileSync(join(folder, 'index.html'), 'home');
  writeFileSync(join(folder, 'sub/index.html'), 'below');
  writeFileSync(join(folder, 'large.wav'), new Uint8Array(LARGE));
  // Port 0 lets the system pick a free port, so the address is known only from the answer.
  ({ server, url } = await serve(folder, 0));
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

const get = async (path: string) => {
  const response = await fetch(url + path);
  return [response.status, await response.text()];
};

// `/%00` decodes to a NUL character, and `/%` is no valid escape. The last path writes its slashes
// as %2f because fetch would resolve a plain `../` itself before sending.
test.each([
  ['/', 200, 'home'],
  ['/sub/?a=1', 200, 'below'],
  ['/absent.js', 404, 'Not found'],
  ['/%00', 404, 'Not found'],
  ['/%', 404, 'Not found'],
  ['/..%2f..%2f..%2f..%2f..%2f..%2fetc/passwd', 404, 'Not found'],
])('answers %s', async (path, status, text) => {
  expect(await get(path)).toEqual([status, text]);
});

test('is there for this machine alone', () => {
  expect(['127.0.0.1', '::1']).toContain((server.address() as { address: string }).address);
});

test('goes on when a file cannot be read that stands in its folder', async () => {
  // A socket is found like a file, and refuses to be opened.
  const socket = createServer();
  await new Promise<void>((listening) => socket.listen(join(folder, 'gone.js'), listening));
  expect(await get('/gone.js')).toEqual([404, 'Not found']);
  socket.close();
  // A second request shows that the failed one did not end the server.
  expect(await get('/')).toEqual([200, 'home']);
});

test('a download that breaks off leaves no file open', async () => {
  const { port, address } = server.address() as { port: number; address: string };
  const open = () => readdirSync('/dev/fd').length;
  // The server runs in this process, so its open files are counted here too.
  const before = open();
  for (let n = 0; n < 10; n++) {
    const line = connect(port, address, () => line.write('GET /large.wav HTTP/1.1\r\nhost: localhost\r\n\r\n'));
    await new Promise((begun) => line.once('data', begun));
    line.destroy();
  }
  // Files close some time after the line breaks, hence the waiting. Ten left open would exceed the
  // margin of five.
  await vi.waitFor(() => expect(open()).toBeLessThan(before + 5));
});
