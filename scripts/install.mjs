// Runs on whatever Node the machine has, before anything is installed: plain JavaScript, built-in modules only.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const stamp = join(root, 'node_modules', '.installed');

/** Installs the locked packages, unless these very ones are in place. */
export function install() {
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint()) return;
  console.log('Installing packages …');
  // `npm ci` would delete the program that is running this script, where an earlier install brought it.
  const command = existsSync(join(root, 'node_modules')) ? 'install' : 'ci';
  const { status } = npm([command, '--loglevel=error', '--fetch-retry-maxtimeout=10000']);
  if (status !== 0) {
    fail(
      'The packages could not be installed: mend what npm names above, most often the connection, then run the command again.',
    );
  }
  // Only now: the lock file may have been brought up to date.
  writeFileSync(stamp, fingerprint());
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

function npm(args) {
  const { npm_execpath: cli } = process.env;
  if (cli?.endsWith('.js')) {
    return spawnSync(process.execPath, [cli, ...args], { cwd: root, stdio: 'inherit' });
  }
  return spawnSync('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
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
