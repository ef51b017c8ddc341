/**
 * What every command begins with: the tools the lock file names, and a browser for those that need one. Plain
 * JavaScript on Node alone, because nothing else may be there yet.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));
export const cache = join(root, 'node_modules/.cache/pelmatra');

/** Installs what the lock file names, once for each state of the lock file. */
export function installTools() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(cache, 'installed');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing the development tools …');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const done = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (done.status !== 0) {
    console.error('The development tools could not be installed. Check the network and try again.');
    process.exit(1);
  }
  mkdirSync(cache, { recursive: true });
  writeFileSync(mark, lock);
}

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

function onPath(name) {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    const file = join(folder, name);
    try {
      accessSync(file, constants.X_OK);
      return file;
    } catch {
      // Not in this folder.
    }
  }
  return null;
}

/** Debian's own packages, where this account may install them. */
function installPackages(...names) {
  if (process.getuid?.() !== 0 || !existsSync('/etc/debian_version')) return;
  console.log(`Installing ${names.join(' and ')} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  for (const step of [
    ['update', '-qq'],
    ['install', '-y', '-qq', '--no-install-recommends', ...names],
  ]) {
    try {
      execFileSync('apt-get', step, { env, stdio: ['ignore', 'ignore', 'inherit'] });
    } catch {
      return;
    }
  }
}

/** Programs that read what the app exports. Without them that one test is left out, and says so. */
export function findReaders() {
  const missing = () => ['sox', 'midicsv'].filter((name) => !onPath(name));
  if (missing().length) installPackages(...missing());
  for (const name of missing()) console.log(`Without ${name} nobody else reads the exported files.`);
}

/** What `tools/browsers.mjs` runs, by program and by package. */
const OTHERS = {
  'firefox-esr': 'firefox-esr',
  WebKitWebDriver: 'webkit2gtk-driver',
  Xvfb: 'xvfb',
  pulseaudio: 'pulseaudio',
  parec: 'pulseaudio-utils',
};

/** Firefox and WebKit, with a screen and a sound card that are none. */
export function findOtherBrowsers() {
  const missing = () => Object.keys(OTHERS).filter((name) => !onPath(name));
  if (missing().length) installPackages(...missing().map((name) => OTHERS[name]));
  if (missing().length === 0) return;
  console.error(`These are missing: ${missing().join(', ')}. Debian has them as ${Object.values(OTHERS).join(', ')}.`);
  process.exit(1);
}

/** The Chromium that journeys drive: the setting CHROMIUM, else the one on PATH, else Debian's own package. */
export function findChromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  const found = BROWSERS.map(onPath).find(Boolean);
  if (found) return found;
  installPackages('chromium');
  const installed = onPath('chromium');
  if (installed) return installed;
  console.error('These tests need Chromium: install it, or name its program in the setting CHROMIUM.');
  process.exit(1);
}
