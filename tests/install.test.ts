/*
 * Runs `scripts/test.mjs` and its install step as real processes in a small project made for each
 * test. A fake npm takes the place of the real one and appends its command to the file `calls`,
 * which shows whether and how it was asked. Tests change `environment` or the project's files
 * first, then start the script and look at its output, its exit code and `calls`.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

let project: string;
let environment: NodeJS.ProcessEnv;

/** Stands in for npm: notes what it is told, brings the lock file up to date and lists what it has installed. */
const NPM = `
const { appendFileSync, mkdirSync } = require('node:fs');
appendFileSync('calls', process.argv[2] + ' ');
if (process.env.OFFLINE) process.exit(1);
mkdirSync('node_modules', { recursive: true });
if (process.env.SLOW) {
  process.on('SIGINT', () => 0);
  console.log(process.pid);
  setInterval(() => 0, 1000);
} else {
  appendFileSync('package-lock.json', ' ');
  appendFileSync('node_modules/.package-lock.json', ' ');
}
`;

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'install-'));
  // The copies come first, because they also make the folder that `checks.ts` is written to.
  for (const file of ['install.mjs', 'test.mjs']) {
    cpSync(join(import.meta.dirname, '..', 'scripts', file), join(project, 'scripts', file));
  }
  writeFileSync(join(project, 'scripts', 'checks.ts'), `console.log('checked', process.pid);`);
  for (const file of ['package.json', 'package-lock.json']) writeFileSync(join(project, file), '{}');
  writeFileSync(join(project, 'npm.js'), NPM);
  // A fresh copy, so that a test can change variables without touching those of the test process
  // or of the next test.
  environment = { ...process.env, npm_execpath: join(project, 'npm.js') };
});

afterEach(() => rmSync(project, { recursive: true, force: true }));

const run = () =>
  spawnSync(process.execPath, ['scripts/test.mjs'], { cwd: project, env: environment, encoding: 'utf8' });
/** The process id that a script's program prints when it has started. */
async function readPid({ stdout }: Pick<ChildProcess, 'stdout'>): Promise<number> {
  let output = '';
  stdout?.on('data', (text) => {
    output += text;
  });
  // The output may come in pieces, so it is collected and searched again until a line holds
  // nothing but digits. `expect.fail` throws, which makes `waitFor` try once more.
  return await vi.waitFor(() => Number(/^\d+$/m.exec(output)?.[0] ?? expect.fail('not started')), 10_000);
}
const calls = () => readFileSync(join(project, 'calls'), 'utf8');

it('installs before the first run, and then only what has changed', () => {
  expect(run().stdout).toContain('checked');
  expect(run().stdout).toContain('checked');
  // One `ci` for two runs. The fake npm has itself written to the lock file, and that must not
  // count as a change.
  expect(calls()).toBe('ci ');
  appendFileSync(join(project, 'package.json'), ' ');
  run();
  expect(calls()).toBe('ci install ');
});

it('says what to do when nothing can be installed, and tries again the next time', () => {
  environment.OFFLINE = 'yes';
  const { status, stdout, stderr } = run();
  expect(status).toBe(1);
  expect(stdout).not.toContain('checked');
  expect(stderr).toMatch(/^The packages could not be installed: .+ then run the command again\.\n$/);
  delete environment.OFFLINE;
  // The failed attempt must leave nothing behind that passes for a finished install.
  expect(run().status).toBe(0);
});

// The pairs sit around the limits: 20.19 is enough within 20, 22.12 within 22, and 21 is refused
// although it is newer than 20.19.
it.each([
  ['20.18.3', false],
  ['20.19.0', true],
  ['21.7.3', false],
  ['22.11.0', false],
  ['22.12.0', true],
  ['24.0.0', true],
])('installs with Node %s: %s', (node, canInstall) => {
  const versions = `Object.defineProperty(process, 'versions', { value: { node: '${node}' } });`;
  writeFileSync(join(project, 'versions.cjs'), versions);
  // Loads the false version before the script. The path is relative to the project, where the
  // process starts.
  environment.NODE_OPTIONS = '--require=./versions.cjs';
  const { stderr } = run();
  // The file exists only if npm was called, so an old Node has to be refused before that.
  expect(existsSync(join(project, 'calls'))).toBe(canInstall);
  if (!canInstall) expect(stderr).toBe(`Node 20.19, or 22.12 or newer, is needed: this is ${node}.\n`);
});

it.skipIf(process.platform === 'win32')(
  'begins anew after a first install that was interrupted',
  async () => {
    const options = { cwd: project, env: { ...environment, SLOW: 'yes' } };
    const first = spawn(process.execPath, ['scripts/test.mjs'], options);
    const pid = await readPid(first);
    // The signal goes to the script alone, and the fake npm ignores SIGINT, so the script has to
    // see to its end.
    first.kill('SIGINT');
    await once(first, 'exit');
    // An npm that is still running would work on in the folder of the next one.
    expect(() => process.kill(pid, 0)).toThrow('ESRCH');
    expect(run().status).toBe(0);
    // The folder `node_modules` is already there from the first run, yet a full `ci` is due again
    // and not an `install`.
    expect(calls()).toBe('ci ci ');
  },
);

it.skipIf(process.platform === 'win32')('ends what it has started when npm ends its shell', async () => {
  writeFileSync(
    join(project, 'scripts', 'checks.ts'),
    `console.log(process.pid); setInterval(() => 0, 1000);`,
  );
  // A shell may replace itself with its last command. The `exit 0` keeps it as a process of its
  // own, so the kill below hits the shell and not Node.
  const script = `'${process.execPath}' scripts/test.mjs; exit 0`;
  const shell = spawn('sh', ['-c', script], {
    cwd: project,
    env: environment,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const pid = await readPid(shell);
  shell.kill();
  await once(shell, 'exit');
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 10_000);
});
