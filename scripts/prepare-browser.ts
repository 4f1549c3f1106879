import { spawnSync } from 'node:child_process';
import { browserSpeaks, findBrowser } from '@marwinto/desktop-host';
import { installPackages } from './system-packages.ts';

/** Installs what it takes to draw the pages, Chinese text included, or ends with a sentence that says what to do. */
export function prepareBrowser(): void {
  const browser = process.platform === 'linux' ? 'chromium' : 'Edge, Chrome or Chromium';
  const missing = [!findBrowser() && browser, !hasChineseFont() && 'fonts-noto-cjk'].filter(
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

function hasChineseFont(): boolean {
  if (process.platform !== 'linux') return true;
  const { stdout } = spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' });
  return Boolean(stdout?.trim());
}
