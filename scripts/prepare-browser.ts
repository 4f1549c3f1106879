import { spawnSync } from 'node:child_process';
import { browserSpeaks, findBrowser } from '@marwinto/desktop-host';

/** Installs what it takes to draw the pages, Chinese text included, or ends with a sentence that says what to do. */
export function prepareBrowser(): void {
  const missing = [!findBrowser() && 'chromium', !hasChineseFont() && 'fonts-noto-cjk'].filter(
    (name) => name !== false,
  );
  if (missing.length > 0 && !installPackages(missing)) {
    console.error(`Please install ${missing.join(' and ')}, then run the command again.`);
    process.exit(1);
  }
  // Debian has taken the languages out of its browser. Everything works without them.
  if (!browserSpeaks('zh-CN') && !installPackages(['chromium-l10n'])) {
    console.error('Dates will show in English until chromium-l10n is installed.');
  }
}

/** Without a network, a start waits for seconds and not for minutes. */
const IMPATIENT = ['-qq', '-o', 'Acquire::Retries=0', '-o', 'Acquire::http::Timeout=10'];

function installPackages(names: readonly string[]): boolean {
  const canInstall = process.platform === 'linux' && process.getuid?.() === 0;
  if (!canInstall || !succeeds('apt-get', ['--version'])) return false;
  console.log(`Installing ${names.join(' and ')} …`);
  succeeds('apt-get', ['update', ...IMPATIENT]);
  return succeeds('apt-get', ['install', '-y', ...IMPATIENT, '--no-install-recommends', ...names]);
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
