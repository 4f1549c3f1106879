import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '@marwinto/desktop-host';

/** Installs what it takes to draw the pages, Chinese text included, or ends with a sentence that says what to do. */
export function prepareBrowser(): void {
  for (let missing = missingPackages(); missing.length > 0; missing = missingPackages()) {
    if (installPackages(missing)) continue;
    console.error(`Please install ${missing.join(' and ')}, then run the command again.`);
    process.exit(1);
  }
}

function missingPackages(): readonly string[] {
  return [
    !findBrowser() && 'chromium',
    !speaksChinese() && 'chromium-l10n',
    !hasChineseFont() && 'fonts-noto-cjk',
  ].filter((name) => name !== false);
}

/** True only when they are there now. */
function installPackages(names: readonly string[]): boolean {
  const canInstall = process.platform === 'linux' && process.getuid?.() === 0;
  if (!canInstall || !succeeds('apt-get', ['--version'])) return false;
  console.log(`Installing ${names.join(' and ')} …`);
  succeeds('apt-get', ['update', '-qq']);
  if (!succeeds('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names])) return false;
  return !missingPackages().some((name) => names.includes(name));
}

/** Debian has taken the languages out of its browser: without Chinese, dates would show as 01/31/2026. */
function speaksChinese(): boolean {
  const languages = '/usr/lib/chromium/locales';
  return !existsSync(languages) || existsSync(`${languages}/zh-CN.pak`);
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
