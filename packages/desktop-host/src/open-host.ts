import { join } from 'node:path';
import { launchBrowser } from './browser/launch.ts';
import { WindowGoneError } from './browser/protocol.ts';
import { BrowserWindow } from './browser-window.ts';
import type { DesktopHost, HostSettings } from './host.ts';

/** The application runs already: its window has been brought to the front in place of a second one. */
export class AlreadyOpenError extends Error {
  override readonly name = 'AlreadyOpenError';
}

export async function openHost(settings: HostSettings): Promise<DesktopHost> {
  const browser = launchBrowser(settings, join(settings.dataDirectory, 'browser'), windowOptions(settings));
  try {
    const session = await browser.connection.attachToFirstPage();
    const window = new BrowserWindow(browser, session, settings);
    await window.prepare();
    return window;
  } catch (error) {
    if (!(error instanceof WindowGoneError)) browser.kill();
    const code = await browser.ended;
    if (!(error instanceof WindowGoneError)) throw error;
    // A browser that finds its profile in use hands the start over to the one that runs, and ends well.
    if (code === 0) throw new AlreadyOpenError(`${settings.title} is open already`, { cause: error });
    throw new Error(`浏览器未能启动：${browser.complaint()}`, { cause: error });
  }
}

function windowOptions({ title, place, background }: HostSettings): readonly string[] {
  const text = title.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const emptyPage = `<!doctype html><title>${text}</title><style>html{background:${background.light}}
@media(prefers-color-scheme:dark){html{background:${background.dark}}}</style>`;
  return [
    `--app=data:text/html;charset=utf-8,${encodeURIComponent(emptyPage)}`,
    `--window-size=${place.width},${place.height}`,
    ...(place.x === undefined || place.y === undefined ? [] : [`--window-position=${place.x},${place.y}`]),
  ];
}
