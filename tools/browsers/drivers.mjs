/**
 * Firefox and WebKit on fresh profiles, driven by the commands of WebDriver. Each opener answers the browser's version and
 * a function that takes a command by its name, with its arguments, and answers its value.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { inTime, until } from './desk.mjs';

/** Firefox hears the commands itself, over a line of its own. */
async function openFirefox(desk) {
  const profile = join(desk.folder, 'firefox');
  mkdirSync(profile);
  writeFileSync(join(profile, 'user.js'), 'user_pref("marionette.port", 0);\n');
  desk.start('firefox-esr', '--marionette', '--no-remote', '--profile', profile, 'about:blank');
  const place = join(profile, 'MarionetteActivePort');
  const port = await until('Firefox', () => existsSync(place) && Number(readFileSync(place, 'utf8')));

  const waiting = new Map();
  const take = (message) => {
    // The first one is a greeting.
    if (!Array.isArray(message)) return;
    const [, id, fault, answer] = message;
    waiting.get(id)?.(fault, answer);
    waiting.delete(id);
  };
  // A message is its length in bytes, a colon and its text.
  let rest = Buffer.alloc(0);
  const line = connect(port, '127.0.0.1');
  line.on('error', () => {});
  line.on('data', (bytes) => {
    rest = Buffer.concat([rest, bytes]);
    for (;;) {
      const colon = rest.indexOf(':');
      const end = colon + 1 + Number(rest.subarray(0, colon));
      if (colon < 0 || rest.length < end) return;
      take(JSON.parse(rest.subarray(colon + 1, end)));
      rest = rest.subarray(end);
    }
  });
  let last = 0;
  const command = (name, args) =>
    new Promise((done, failed) => {
      const id = ++last;
      waiting.set(id, (fault, answer) =>
        fault ? failed(new Error(fault.message)) : done(answer && 'value' in answer ? answer.value : answer),
      );
      const text = JSON.stringify([0, id, `WebDriver:${name}`, args]);
      line.write(`${Buffer.byteLength(text)}:${text}`);
    });
  const { capabilities } = await command('NewSession', {});
  return { command, version: capabilities.browserVersion };
}

/** Where its driver hears each command. */
const PLACES = {
  Navigate: () => 'url',
  Back: () => 'back',
  ExecuteAsyncScript: () => 'execute/async',
  PerformActions: () => 'actions',
  FindElement: () => 'element',
  ElementSendKeys: ({ id }) => `element/${id}/value`,
};

async function openWebKit(desk) {
  const port = await freePort();
  desk.start('WebKitWebDriver', `--port=${port}`);
  const send = async (path, body) => {
    const answer = await fetch(`http://127.0.0.1:${port}/session${path}`, {
      method: 'POST',
      body: JSON.stringify(body),
    });
    const { value } = await answer.json();
    if (!answer.ok) throw new Error(value.message || value.error);
    return value;
  };
  const session = await until('WebKit', () => send('', { capabilities: {} }).catch(() => null));
  return {
    command: (name, args) => send(`/${session.sessionId}/${PLACES[name](args)}`, args),
    version: session.capabilities.browserVersion,
  };
}

const freePort = () =>
  new Promise((done) => {
    const server = createServer();
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address();
      server.close(() => done(port));
    });
  });

export const OPENERS = { Firefox: openFirefox, WebKit: openWebKit };

/** A page as one person with a mouse sees it. */
export class Window {
  constructor(command) {
    this.command = (name, args) => inTime(name, command(name, args));
  }

  go(url) {
    return this.command('Navigate', { url });
  }

  back() {
    return this.command('Back', {});
  }

  /** Runs a function in the page and answers what it answers, also later. */
  async run(what, ...args) {
    const script = `const done = arguments[1];
      (async () => (${what})(...arguments[0]))().then((value) => done({ value }), (fault) => done({ fault: String(fault) }));`;
    const { value, fault } = await this.command('ExecuteAsyncScript', { script, args: [args] });
    if (fault) throw new Error(fault);
    return value;
  }

  see(selector) {
    return this.waitFor(selector, () => this.run((sought) => !!document.querySelector(sought), selector));
  }

  /** What stands in the way is told: mostly a dialog that says what is wrong. */
  waitFor(what, ask) {
    return until(what, ask).catch(async (fault) => {
      const words = await this.run(() => [...document.querySelectorAll('[role=dialog]')].at(-1)?.textContent);
      throw words ? new Error(`${fault.message}, under “${words.replaceAll(/\s+/g, ' ')}”`) : fault;
    });
  }

  /** Presses what matches, holds the text and can be seen, once a hand has aimed at it. */
  async press(selector, text = '') {
    const place = await this.waitFor(text || selector, () => this.run(aimAt, selector, text));
    const press = [
      { type: 'pointerMove', duration: 0, ...place },
      { type: 'pointerDown', button: 0 },
      { type: 'pause', duration: 40 },
      { type: 'pointerUp', button: 0 },
    ];
    const mouse = { type: 'pointer', id: 'mouse', parameters: { pointerType: 'mouse' }, actions: press };
    await this.command('PerformActions', { actions: [mouse] });
  }

  /** Types into a field; one for files takes the name of a file. */
  async type(selector, text) {
    const element = await this.command('FindElement', { using: 'css selector', value: selector });
    await this.command('ElementSendKeys', { id: Object.values(element)[0], text });
  }
}

/** Where the element lies bare and at rest, null when it is not there or moves. */
async function aimAt(selector, text) {
  const look = () => {
    const found = [...document.querySelectorAll(selector)].findLast(
      (el) => el.textContent.includes(text) && el.getClientRects().length > 0 && !el.matches(':disabled'),
    );
    if (!found) return null;
    found.scrollIntoView({ block: 'nearest' });
    const { left, top, width, height } = found.getBoundingClientRect();
    const [x, y] = [Math.round(left + width / 2), Math.round(top + height / 2)];
    // Not what a dialog covers.
    return found.contains(document.elementFromPoint(x, y)) ? { found, x, y } : null;
  };
  const aimed = look();
  await new Promise(requestAnimationFrame);
  const now = look();
  return now && now.found === aimed?.found && now.x === aimed.x && now.y === aimed.y ? { x: now.x, y: now.y } : null;
}
