import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { findBrowser } from './find-browser.ts';
import { Connection } from './protocol.ts';

export interface BrowserSettings {
  readonly headless?: boolean | undefined;
  /** The language of the browser's own dialogs, such as "zh-CN". */
  readonly language?: string | undefined;
}

export interface Browser {
  readonly connection: Connection;
  /** Settles with its exit code when the browser's process has ended; without one when it was killed. */
  readonly ended: Promise<number | null>;
  /** Why it says it couldn't start, as far as it says so. */
  complaint(): string;
  kill(): void;
}

const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-extensions',
  '--hide-crash-restore-bubble',
  // The browser keeps no passwords for us, so it needn't ask for the keyring.
  '--password-store=basic',
  // A page counts as hidden when its own file dialog covers it, and the dialog would close at once.
  '--disable-backgrounding-occluded-windows',
  // While the debugging protocol listens, the first `Error` of a script needs the place of every statement. Otherwise the
  // script is parsed a second time for them, which takes longer than to run it.
  '--js-flags=--no-enable-lazy-source-positions',
];

/** Starts the browser with nothing but a pipe between the two processes: when either ends, so does the other. */
export function launchBrowser(
  { headless = false, language }: BrowserSettings,
  folder: string,
  options: readonly string[],
): Browser {
  const program = findBrowser();
  if (program === undefined) {
    throw new Error('没有找到可用的浏览器，请安装 Chromium、Chrome 或 Edge');
  }
  const profile = reachableFolder(program, folder);
  prepareProfile(profile);
  const child = spawn(
    program,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${profile}`,
      ...QUIET,
      ...(headless ? ['--headless=new'] : []),
      // Root has no sandbox to offer, and without `--test-type` the window would open with a warning about it.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...(language === undefined ? [] : [`--lang=${language}`]),
      ...options,
    ],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...process.env, ...(language !== undefined && { LANGUAGE: language.replace('-', '_') }) },
    },
  );
  const [, , , output, input] = child.stdio;
  return {
    connection: new Connection(output as Writable, input as Readable),
    ended: untilEnded(child),
    complaint: keepComplaint(child),
    kill: () => child.kill('SIGKILL'),
  };
}

/** Ubuntu's Chromium is a snap: the hidden folders of the user are closed to it, but it has one of its own. */
function reachableFolder(program: string, folder: string): string {
  const isSnap = program.includes('chromium') && existsSync('/snap/bin/chromium');
  return isSnap ? folder.replace(`${homedir()}/.`, `${homedir()}/snap/chromium/common/`) : folder;
}

/** Turns off the browser's offers that an application doesn't need: translations, stored passwords, addresses. */
function prepareProfile(profile: string): void {
  const preferences = join(profile, 'Default', 'Preferences');
  if (existsSync(preferences)) return;
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 });
  writeFileSync(
    preferences,
    JSON.stringify({
      autofill: { credit_card_enabled: false, profile_enabled: false },
      browser: { enable_spellchecking: false },
      credentials_enable_service: false,
      printing: {
        print_preview_sticky_settings: {
          appState: JSON.stringify({ version: 2, isHeaderFooterEnabled: false }),
        },
      },
      translate: { enabled: false },
    }),
  );
}

function untilEnded(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve) => {
    child.once('exit', resolve);
    child.once('error', () => resolve(null));
  });
}

function keepComplaint(child: ChildProcess): () => string {
  let text = '';
  child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
    text = (text + chunk).slice(-2000);
  });
  child.once('error', (error) => {
    text += error.message;
  });
  return () => text.trim();
}
