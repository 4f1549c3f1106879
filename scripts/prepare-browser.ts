import { spawnSync } from 'node:child_process';

/** The end-to-end tests draw Chinese text in a real browser: brings both where the system's packages can. */
export function prepareBrowser(): void {
  const missing = [!hasBrowser() && 'chromium', !hasChineseFont() && 'fonts-noto-cjk'].filter(
    (name) => name !== false,
  );
  if (missing.length === 0) return;
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || !succeeds('apt-get', ['--version'])) {
    console.error(`Please install ${missing.join(' and ')}, then run the command again.`);
    process.exit(1);
  }
  console.log(`Installing ${missing.join(' and ')} …`);
  const installed =
    succeeds('apt-get', ['update', '-qq']) &&
    succeeds('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing]);
  if (installed) return;
  console.error(
    `${missing.join(' and ')} could not be installed: install by hand, then run the command again.`,
  );
  process.exit(1);
}

function hasBrowser(): boolean {
  if (process.platform === 'win32') return true;
  return ['chromium', 'google-chrome', 'microsoft-edge'].some((name) => succeeds(name, ['--version']));
}

function hasChineseFont(): boolean {
  if (process.platform !== 'linux') return true;
  const { stdout } = spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' });
  return Boolean(stdout?.trim());
}

function succeeds(command: string, args: readonly string[]): boolean {
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  return spawnSync(command, args, { env: environment, stdio: 'ignore' }).status === 0;
}
