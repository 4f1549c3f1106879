import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '@marwinto/desktop-host';
import { chromium, type Page } from 'playwright-core';

/** The application as a user starts it, with its window out of sight and within reach of the test. */
export interface RunningApplication {
  readonly page: Page;
  readonly process: ChildProcess;
  /** Closes the window and answers the application's exit code. */
  close(): Promise<number | null>;
}

/** The browser that the application would find, but without a display and with a second way in. */
const BROWSER = `#!/bin/sh
exec '${findBrowser()}' "$@" --headless=new --remote-debugging-port=0
`;

export async function startApplication(...args: readonly string[]): Promise<RunningApplication> {
  const home = mkdtempSync(join(tmpdir(), 'lanpu-'));
  const browserFile = join(home, 'browser');
  writeFileSync(browserFile, BROWSER, { mode: 0o755 });
  const child = spawn(process.execPath, [join(import.meta.dirname, '..', 'start.ts'), ...args], {
    stdio: 'inherit',
    env: {
      ...process.env,
      CHROME_PATH: browserFile,
      XDG_DATA_HOME: home,
      DISPLAY: 'none',
    },
  });
  // A test that fails half-way must leave no window behind.
  process.once('exit', () => child.kill());
  const exited = once(child, 'exit').then(([code]) => code as number | null);
  const profile = join(home, args.includes('--gallery') ? 'lanpu-gallery' : 'lanpu', 'browser');
  try {
    const browser = await chromium.connectOverCDP(await readAddress(profile, child));
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error('The application has no window');
    await page.waitForURL('https://page.invalid/index.html');
    return {
      page,
      process: child,
      async close() {
        await page.close();
        const code = await exited;
        await browser.close();
        rmSync(home, { recursive: true, force: true, maxRetries: 5 });
        return code;
      },
    };
  } catch (error) {
    child.kill();
    throw error;
  }
}

/** The browser writes down where it listens: the port, then the path. */
async function readAddress(profile: string, application: ChildProcess): Promise<string> {
  while (application.exitCode === null) {
    const text = await readFile(join(profile, 'DevToolsActivePort'), 'utf8').catch(() => '');
    const [port, path] = text.split('\n');
    if (path) return `ws://127.0.0.1:${port}${path}`;
    await sleep(10);
  }
  throw new Error(`The application has ended with ${application.exitCode}`);
}
