import { spawnSync } from 'node:child_process';

/** Short limits let a start without a network wait for seconds and not for minutes. */
const IMPATIENT = ['-qq', '-o', 'Acquire::Retries=0', '-o', 'Acquire::http::Timeout=10'];

/** Answers whether the system's own packages could be installed: as root, and where there is `apt-get`. */
export function installPackages(names: readonly string[]): boolean {
  const canInstall = process.platform === 'linux' && process.getuid?.() === 0;
  if (!canInstall || !succeeds('apt-get', ['--version'])) return false;
  console.log(`Installing ${names.join(' and ')} …`);
  succeeds('apt-get', ['update', ...IMPATIENT]);
  return succeeds('apt-get', ['install', '-y', ...IMPATIENT, '--no-install-recommends', ...names]);
}

function succeeds(command: string, args: readonly string[]): boolean {
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  return spawnSync(command, args, { env: environment, stdio: 'ignore' }).status === 0;
}
