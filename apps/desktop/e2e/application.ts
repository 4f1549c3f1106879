import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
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
  /** The terminal's text, with that of the servers and workers that the application has started. */
  readonly terminal: () => string;
  /** Closes the window and answers the application's exit code. */
  close(): Promise<number | null>;
}

const PAGE_ADDRESS = 'https://page.invalid/index.html';

/** The browser that the application would find, but without a display and with a second way in. */
const BROWSER = `#!/bin/sh
exec '${findBrowser()}' "$@" --headless=new --remote-debugging-port=0
`;

/** A user's data directory, empty and kept until the test removes it. */
export function createHome(): string {
  return mkdtempSync(join(tmpdir(), 'lanpu-'));
}

export function removeHome(home: string): void {
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}

export async function startApplication(
  home: string,
  ...args: readonly string[]
): Promise<RunningApplication> {
  const browserFile = join(home, 'browser');
  writeFileSync(browserFile, BROWSER, { mode: 0o755 });
  const profile = join(home, args.includes('--gallery') ? 'lanpu-gallery' : 'lanpu', 'browser');
  // The file of an earlier start names a port that is closed.
  rmSync(join(profile, 'DevToolsActivePort'), { force: true });
  const child = spawn(process.execPath, [join(import.meta.dirname, '..', 'start.mjs'), ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      CHROME_PATH: browserFile,
      XDG_DATA_HOME: home,
      DISPLAY: 'none',
      // The time zone of the demo business.
      TZ: 'Asia/Shanghai',
      // The login's key stays in this directory.
      DBUS_SESSION_BUS_ADDRESS: 'disabled:',
    },
  });
  let terminal = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      terminal += text;
    });
  }
  // A test that fails half-way must leave no window behind.
  const kill = () => child.kill();
  process.once('exit', kill);
  const exited = once(child, 'exit').then(([code]) => {
    process.off('exit', kill);
    return code as number | null;
  });
  try {
    const browser = await chromium.connectOverCDP(await readAddress(profile, child));
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error('The application has no window');
    await waitForPage(page);
    return {
      page,
      process: child,
      terminal: () => terminal,
      async close() {
        await page.close();
        const code = await exited;
        await browser.close();
        return code;
      },
    };
  } catch (error) {
    child.kill();
    throw new Error(`The application has no window. It says:\n${terminal}`, { cause: error });
  }
}

/** The browser by itself, which draws one empty page and ends. */
export function startBrowser(home: string): void {
  const profile = `--user-data-dir=${join(home, 'alone')}`;
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  spawnSync(findBrowser() ?? '', ['--headless=new', '--dump-dom', profile, ...sandbox, 'data:text/html,'], {
    stdio: 'ignore',
  });
}

/** On a busy machine the browser may drop its first navigation for a second one to the same page. */
async function waitForPage(page: Page): Promise<void> {
  try {
    await page.waitForURL(PAGE_ADDRESS);
  } catch (error) {
    if (!String(error).includes('ERR_ABORTED')) throw error;
    await page.waitForURL(PAGE_ADDRESS);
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

/** The process that owns the local database. */
export function findWorker({ process: { pid } }: RunningApplication): number {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ');
  // The worker that only reads has an argument behind its program.
  const lastOf = (child: string) => readFileSync(`/proc/${child}/cmdline`, 'utf8').split('\0').at(-2) ?? '';
  const worker = children.find((child) => /worker[/.]/.test(lastOf(child)));
  if (!worker) throw new Error('No worker is running');
  return Number(worker);
}
