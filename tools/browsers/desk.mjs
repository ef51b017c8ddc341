/** A desk without a screen or a loudspeaker: both are there for the programs on it, and what they play can be heard. */
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Whoever gives no answer for so long has frozen, in ms. */
const PATIENCE = 40_000;
const RATE = 48_000;

export const pause = (ms) => new Promise((done) => setTimeout(done, ms));

/** Asks again and again until the answer is one. */
export async function until(what, ask) {
  for (const end = Date.now() + PATIENCE; Date.now() < end; await pause(150)) {
    const answer = await ask();
    if (answer) return answer;
  }
  throw new Error(`waited in vain for ${what}`);
}

export function inTime(what, answer) {
  let timer;
  const late = new Promise((_, failed) => {
    timer = setTimeout(() => failed(new Error(`no answer to ${what}`)), PATIENCE);
  });
  return Promise.race([answer, late]).finally(() => clearTimeout(timer));
}

export class Desk {
  folder = mkdtempSync(join(tmpdir(), 'pelmatra-'));
  programs = [];
  env = {
    ...process.env,
    HOME: this.folder,
    XDG_RUNTIME_DIR: this.folder,
    PULSE_SERVER: `unix:${join(this.folder, 'sound')}`,
  };

  constructor() {
    // The programs do not hear of a Ctrl+C by themselves.
    for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => this.close().then(() => process.exit(1)));
  }

  async open() {
    const screen = this.start('Xvfb', '-displayfd', '1', '-screen', '0', '1280x900x24', '-nolisten', 'tcp');
    const number = await inTime('Xvfb', new Promise((done) => screen.stdout.once('data', done)));
    this.env.DISPLAY = `:${String(number).trim()}`;
    const socket = join(this.folder, 'sound');
    const modules = ['null-sink sink_name=ears', `native-protocol-unix auth-anonymous=1 socket=${socket}`];
    const loads = modules.map((module) => `--load=module-${module}`);
    this.start('pulseaudio', '-n', '--daemonize=no', '--exit-idle-time=-1', ...loads);
    await until('pulseaudio', () => existsSync(socket));
  }

  start(program, ...args) {
    const child = spawn(program, args, { env: this.env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
    // One that could not start is missed by whoever waits for it.
    child.on('error', () => {});
    this.programs.push(child);
    return child;
  }

  /** The loudest sample of a second, 1 for full scale. */
  async listen() {
    const ears = this.start('parec', '--device=ears.monitor', '--format=s16le', `--rate=${RATE}`, '--channels=1');
    const heard = [];
    ears.stdout.on('data', (bytes) => heard.push(bytes));
    await until('the sound card', () => heard.reduce((sum, { length }) => sum + length, 0) > 2 * RATE);
    end(ears);
    const bytes = Buffer.concat(heard);
    let peak = 0;
    for (let at = 0; at + 1 < bytes.length; at += 2) peak = Math.max(peak, Math.abs(bytes.readInt16LE(at)));
    return peak / 32768;
  }

  async close() {
    for (const program of this.programs.reverse()) end(program);
    await pause(500);
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 300 });
  }
}

/** With all that it started. */
function end({ pid }) {
  try {
    if (pid) process.kill(-pid, 'SIGKILL');
  } catch {
    // It has ended by itself.
  }
}
