// Runs on whatever Node the machine has, before anything is installed: plain JavaScript, built-in modules only.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, statfsSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const folder = join(root, 'node_modules');
const stamp = join(folder, '.installed');
/** npm writes it when all packages are in place. */
const inventory = join(folder, '.package-lock.json');
const NEEDED_MB = 500;

/** Installs the locked packages, unless these very ones are in place. */
export async function install() {
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint()) return;
  if (!canInstall(process.versions.node)) {
    fail(`Node 20.19, or 22.12 or newer, is needed: this is ${process.versions.node}.`);
  }
  // `npm ci` would delete the program that is running this script, where an earlier install brought it.
  const isFirst = !existsSync(inventory);
  if (isFirst) requireRoom();
  console.log('Installing packages …');
  const npm = startNpm([isFirst ? 'ci' : 'install', '--loglevel=error', '--fetch-retry-maxtimeout=10000']);
  if (isFirst) {
    // Interrupted, it would clear up for a while, under the hands of the next start, which begins anew in any case.
    process.once('SIGINT', () => npm.kill('SIGKILL'));
  }
  const [status, signal] = await once(npm, 'exit');
  if (signal) process.exit(1);
  if (status !== 0) {
    fail(
      'The packages could not be installed: mend what npm names above, most often the connection, then run the command again.',
    );
  }
  // Only now: the lock file may have been brought up to date.
  writeFileSync(stamp, fingerprint());
}

/** On a full disk npm leaves files cut off, and says that all went well. */
function requireRoom() {
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    fail(`The packages can't be installed: ${error.message}.`);
  }
  const { bavail, bsize } = statfsSync(folder);
  if (bavail * bsize < NEEDED_MB * 1e6) {
    fail(`The packages take ${NEEDED_MB} MB, and the disk of ${root} has less left.`);
  }
}

/** npm leaves out, without a word, what doesn't fit the Node that runs it: for older ones the bundler's binary. */
function canInstall(version) {
  const [major, minor] = version.split('.').map(Number);
  return major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19);
}

/** Runs a file with the Node that the packages bring. The two end together, with the same exit code. */
export function runWithOwnNode(file, args = []) {
  const child = spawn(ownNode(), [join(root, file), ...args], { cwd: root, stdio: 'inherit' });
  child.once('error', (error) => fail(`${file} could not be started: ${error.message}`));
  child.once('exit', (code) => process.exit(code ?? 1));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => child.kill());
  // An npm that is told to end ends the shell that it has put in between, and nobody else.
  const shell = process.ppid;
  setInterval(() => process.ppid === shell || child.kill(), 500);
}

function fingerprint() {
  const hash = createHash('sha256').update(`${process.platform} ${process.arch}`);
  for (const file of ['package.json', 'package-lock.json']) hash.update(readFileSync(join(root, file)));
  return hash.digest('hex');
}

function startNpm(args) {
  const { npm_execpath: cli } = process.env;
  if (cli?.endsWith('.js')) return spawn(process.execPath, [cli, ...args], { cwd: root, stdio: 'inherit' });
  return spawn('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
}

function ownNode() {
  const platform = { win32: 'win', linux: 'linux' }[process.platform];
  const name = `node-${platform}-${process.arch}`;
  try {
    const folder = dirname(createRequire(join(root, 'package.json')).resolve(`${name}/package.json`));
    return join(folder, 'bin', platform === 'win' ? 'node.exe' : 'node');
  } catch {
    const major = Number(process.versions.node.split('.')[0]);
    if (major >= 24) return process.execPath;
    return fail(
      `There is no Node 24 for ${process.platform} ${process.arch} among the packages: install Node 24 or newer.`,
    );
  }
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
