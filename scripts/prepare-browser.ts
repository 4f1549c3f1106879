import { spawnSync } from 'node:child_process';
import { findBrowser } from '@marwinto/desktop-host';

/** Installs what it takes to draw the pages, Chinese text included, or ends with a sentence that says what to do. */
export function prepareBrowser(): void {
  const missing = [!findBrowser() && 'chromium', !hasChineseFont() && 'fonts-noto-cjk'].filter(
    (name) => name !== false,
  );
  if (missing.length === 0) return;
  const names = missing.join(' and ');
  const canInstall = process.platform === 'linux' && process.getuid?.() === 0;
  if (canInstall && succeeds('apt-get', ['--version'])) {
    console.log(`Installing ${names} …`);
    succeeds('apt-get', ['update', '-qq']);
    if (succeeds('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing])) return;
  }
  console.error(`Please install ${names}, then run the command again.`);
  process.exit(1);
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
