/*
 * Opens a real application window on a small page, so that callers can drive the page and inspect
 * the host. `sampleSettings` chooses the data directory; `openSample` opens the host, writes the
 * page's files there, loads them and resolves only after the page's script has sent `ready`. The
 * page's session is caught while the host opens. Whoever gets a window calls `end`, which also
 * deletes the data directory.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Connection, type Session } from '../browser/protocol.ts';
import type { DesktopHost, HostSettings } from '../host.ts';
import { openHost } from '../open-host.ts';

/**
 * Keys are paths below the data directory. `secret.js` lies beside the folder `page`, which the
 * settings name as the page's, and not in it.
 */
const FILES: Readonly<Record<string, string>> = {
  'page/index.html': `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>样品</title>
<link rel="stylesheet" href="/page.css">
<script>globalThis.inlineScriptRan = true</script>
<textarea>一 二</textarea><p>正文</p><a href="https://example.com/">链接</a><dialog></dialog>
<script src="/page.js"></script></html>`,
  'page/page.css':
    'body { margin: 0 } textarea { position: fixed; inset: 0 auto auto 0; width: 200px; height: 100px }',
  'page/page.js': 'desktop.send("ready", document.title);',
  'secret.js': 'globalThis.secretScriptRan = true',
};

export interface SampleWindow {
  readonly host: DesktopHost;
  /** The page as the protocol sees it, to do what a user's hand would do. */
  readonly page: Session;
  readonly settings: HostSettings;
  end(): Promise<void>;
}

/**
 * The default is evaluated at each call, so every call without a directory creates a new one.
 */
export function sampleSettings(dataDirectory = mkdtempSync(join(tmpdir(), 'window-'))): HostSettings {
  return {
    dataDirectory,
    headless: true,
    language: 'zh-CN',
    title: '样品 <1>',
    place: { x: 20, y: 10, width: 700, height: 500, maximized: false },
    background: { light: '#ffffff', dark: '#000000' },
    page: {
      folder: join(dataDirectory, 'page'),
      document: 'index.html',
      contentPolicy: "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data: https:",
    },
  };
}

/** Opens a small page in a window that nobody sees. */
export async function openSample(settings = sampleSettings()): Promise<SampleWindow> {
  const { host, page } = await openWithSession(settings);
  mkdirSync(join(settings.dataDirectory, 'page'), { recursive: true });
  for (const [name, text] of Object.entries(FILES)) {
    writeFileSync(join(settings.dataDirectory, name), text);
  }
  // Registered before loading, because the page sends `ready` as soon as its script runs.
  const ready = new Promise((resolve) => host.handle('ready', resolve));
  await host.load();
  await ready;
  return {
    host,
    page,
    settings,
    async end() {
      await host.close();
      // Comes after closing, since a running browser may still use these files; the retries allow
      // for some that are released late.
      rmSync(settings.dataDirectory, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/**
 * Records sessions by replacing `attach` for all connections while the host opens, so calls must
 * not overlap. The first session attached is taken for the page's.
 */
async function openWithSession(settings: HostSettings) {
  const { attach } = Connection.prototype;
  const sessions: Session[] = [];
  // A plain function, not an arrow, so that `this` is the connection in use.
  Connection.prototype.attach = async function (targetId) {
    const session = await attach.call(this, targetId);
    sessions.push(session);
    return session;
  };
  try {
    const host = await openHost(settings);
    const [page] = sessions;
    if (!page) throw new Error('The window has no page');
    return { host, page };
  } finally {
    Connection.prototype.attach = attach;
  }
}
