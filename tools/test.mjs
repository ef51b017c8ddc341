/**
 * `npm test`: everything that proves the app, on a fresh machine too. What does not wait for another runs side by
 * side; the last line counts all of it.
 */
import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { brokenRules } from './rooms.mjs';
import { cache, findChromium, findReaders, installTools, root } from './setup.mjs';

installTools();
const chromium = findChromium();
findReaders();
const started = Date.now();
const bin = (name) => join(root, 'node_modules/.bin', name);
/**
 * Shared by all checks: only `report` adds to it, and the last line and the exit code are read
 * from it.
 */
const total = { passed: 0, failed: 0 };

/**
 * Never rejects: a command that cannot start resolves as not ok with the error as its text, so the
 * other checks go on. A child killed by a signal closes with a null code and is not ok either.
 */
function run(command, args, env = {}) {
  return new Promise((resolve) => {
    let text = '';
    const child = spawn(command, args, { cwd: root, env: { ...process.env, ...env } });
    child.stdout.on('data', (part) => (text += part));
    child.stderr.on('data', (part) => (text += part));
    child.on('error', (error) => resolve({ ok: false, text: String(error) }));
    child.on('close', (code) => resolve({ ok: code === 0, text }));
  });
}

/**
 * Without counts, the whole command counts as one pass or one failure. The seconds run from the
 * start of the script, not of this check, and the output is shown only on failure.
 */
function report(name, ok, text, passed = ok ? 1 : 0, failed = ok ? 0 : 1) {
  total.passed += passed;
  total.failed += failed;
  const seconds = ((Date.now() - started) / 1000).toFixed(0);
  console.log(`${ok ? 'ok    ' : 'FAILED'} ${name} (${passed} passed, ${failed} failed, at ${seconds} s)`);
  if (!ok) console.log(text.trimEnd());
}

async function check(name, command, args) {
  const { ok, text } = await run(command, args);
  report(name, ok, text);
}

/** A vitest run, counted test by test. A run that reports nothing has failed. */
async function tests(name, config, env) {
  const file = join(cache, `${config}.json`);
  // Counts left by an earlier run would otherwise be read as this one's if vitest broke off before
  // writing.
  rmSync(file, { force: true });
  const args = ['run', '--config', config, '--reporter=dot', '--reporter=json', `--outputFile.json=${file}`];
  const { ok, text } = await run(bin('vitest'), args, env);
  const counts = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : null;
  // Three failed tests count as 3. No failed test but a bad exit code counts as 1, and so does a
  // missing file.
  const failed = counts ? counts.numFailedTests + (ok || counts.numFailedTests ? 0 : 1) : 1;
  report(name, ok && failed === 0, text, counts?.numPassedTests ?? 0, failed);
  for (const title of furtherTries(counts)) console.log(`       passed at another try: ${title}`);
}

/**
 * A test that passed yet carries failure messages failed at an earlier try. Null counts give an
 * empty list.
 */
function furtherTries(counts) {
  const all = counts?.testResults.flatMap(({ assertionResults }) => assertionResults) ?? [];
  return all.filter((one) => one.status === 'passed' && one.failureMessages.length).map(({ fullName }) => fullName);
}

/**
 * Each room gets its own type check, named by the middle part: `tsconfig.app.json` would run as
 * `types app`. The base settings are passed over.
 */
const rooms = readdirSync(root).filter((name) => /^tsconfig\.(?!base)\w+\.json$/.test(name));
const broken = brokenRules();
report('import rules', broken.length === 0, broken.join('\n'));

/**
 * Not awaited here, so the build runs beside the checks below.
 */
const built = check('build', process.execPath, ['tools/build.mjs']);
const side = [
  check('lint', bin('biome'), ['check', '--max-diagnostics=60']),
  ...rooms.map((file) => check(`types ${file.split('.')[1]}`, bin('tsc'), ['-p', file])),
  tests('unit tests', 'vitest.config.mjs'),
];
await built;
await Promise.all(side);
// Journeys drive the built app, so they start only once the build is through.
await tests('journeys', 'vitest.journeys.config.mjs', { CHROMIUM: chromium });

console.log(`${total.passed} passed, ${total.failed} failed`);
process.exit(total.failed ? 1 : 0);
