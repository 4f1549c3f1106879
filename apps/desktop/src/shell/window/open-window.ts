import { mkdirSync } from 'node:fs';
import { release } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import {
  AlreadyOpenError,
  type ClosingQuestion,
  type DesktopHost,
  keepCrashReports,
  openExternal,
  openHost,
  startChild,
  type WindowStyle,
} from '@marwinto/desktop-host';
import { buildContextMenuTemplate } from './context-menu.ts';
import { type InitialBounds, resolveInitialBounds } from './initial-bounds.ts';
import { isSafeExternalUrl, isWindows11 } from './platform.ts';
import { resolveThemeColors } from './theme-colors.ts';
import { readWindowState, writeWindowState } from './window-state.ts';

const TITLE = '岚铺';
const TITLE_BAR_HEIGHT = 52;
const SAVE_DELAY_MS = 250;

/** Pictures of this machine's own business server come without encryption; the window knows which one it is. */
export const CONTENT_POLICY =
  "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data: https: http://127.0.0.1:* http://localhost:*";

const UNSAVED_DRAFTS: ClosingQuestion = {
  title: '当前有未提交的单据',
  message: '单据清单中还有未提交的商品，确定要关闭岚铺吗？',
  stay: '继续编辑',
  leave: '仍然退出',
};

export interface Application {
  /** The user's folder of the application. */
  readonly dataDirectory: string;
  /** The page's document; its other files lie in the same folder. */
  readonly pageFile: string;
  /** The program that tries a migration on a scratch database. */
  readonly probeFile: string;
  /** Serves the page's requests from before its first line runs. */
  connectSession(window: DesktopHost, pageFile: string): void | Promise<void>;
  readonly headless?: boolean | undefined;
  readonly args?: readonly string[];
}

/** Runs the application in its window, or the migration probe without one, and answers with the exit code. */
export async function openWindow(application: Application): Promise<number> {
  const probeDirectory = join(application.dataDirectory, 'compatibility-probe');
  // Only the owner may read the folder, because the books of the shop lie here.
  mkdirSync(probeDirectory, { recursive: true, mode: 0o700 });
  const version = probeVersion(application.args ?? process.argv.slice(2));
  if (version !== undefined) return await runProbe(application.probeFile, version, probeDirectory);

  keepCrashReports(join(application.dataDirectory, 'crash-reports'));
  try {
    const window = await openMainWindow(application);
    await window.closed;
  } catch (error) {
    if (!(error instanceof AlreadyOpenError)) throw error;
  }
  return 0;
}

function probeVersion(args: readonly string[]): string | undefined {
  const options = { 'probe-version': { type: 'string' } } as const;
  const version = parseArgs({ args: [...args], options, strict: false }).values['probe-version'];
  return version === undefined ? undefined : String(version);
}

function runProbe(program: string, version: string, directory: string): Promise<number> {
  return new Promise((resolve) => {
    startChild(program, [version, 'report'], directory).onExit((code) => resolve(code === 0 ? 0 : 1));
  });
}

async function openMainWindow(application: Application): Promise<DesktopHost> {
  const { dataDirectory, pageFile, headless } = application;
  const stateFile = join(dataDirectory, 'window-state.json');
  const saved = readWindowState(stateFile);
  const bounds = resolveInitialBounds(saved, []);
  const window = await openHost({
    dataDirectory,
    headless,
    language: 'zh-CN',
    title: TITLE,
    place: bounds,
    background: {
      light: resolveThemeColors(false).backgroundColor,
      dark: resolveThemeColors(true).backgroundColor,
    },
    page: {
      folder: dirname(pageFile),
      document: basename(pageFile),
      contentPolicy: CONTENT_POLICY,
    },
  });
  bringIntoView(window, bounds, resolveInitialBounds(saved, window.displays));
  window.restyle(windowStyle(window.isDark));

  saveBounds(window, stateFile);
  window.on('theme-changed', (isDark) => window.restyle(windowStyle(isDark)));
  window.on('context-menu', (request) => {
    const entries = buildContextMenuTemplate(request);
    if (entries.length > 0) window.popUpMenu(entries);
  });
  window.handle('desktop-dirty-drafts', (hasDrafts) =>
    window.guardClosing(hasDrafts ? UNSAVED_DRAFTS : null),
  );
  window.handle('open-external-url', openLink);

  await application.connectSession(window, pageFile);
  await window.load();
  return window;
}

/** Moves the window onto a display. The displays are known only once it is open, and its last one may be gone. */
function bringIntoView(window: DesktopHost, opened: InitialBounds, wanted: InitialBounds): void {
  const area = window.displays[0]?.workArea;
  if (!area || opened.x === undefined || wanted.x !== undefined) return;
  window.setPlace({
    ...wanted,
    x: Math.max(area.x, Math.round(area.x + (area.width - wanted.width) / 2)),
    y: Math.max(area.y, Math.round(area.y + (area.height - wanted.height) / 2)),
  });
}

function windowStyle(isDark: boolean): WindowStyle {
  const { backgroundColor, overlayColor, symbolColor } = resolveThemeColors(isDark);
  return {
    background: backgroundColor,
    ...(process.platform === 'win32' && {
      controls: { background: overlayColor, symbols: symbolColor, height: TITLE_BAR_HEIGHT },
    }),
    ...(isWindows11(process.platform, release()) && { backdrop: 'mica' }),
  };
}

function saveBounds(window: DesktopHost, stateFile: string): void {
  let timer: NodeJS.Timeout | undefined;
  const save = (): void => {
    clearTimeout(timer);
    writeWindowState(stateFile, window.place);
  };
  window.on('placed', () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_DELAY_MS);
  });
  window.on('closing', save);
}

async function openLink(url: unknown): Promise<boolean> {
  if (!isSafeExternalUrl(url)) return false;
  try {
    await openExternal(url.trim());
    return true;
  } catch {
    return false;
  }
}
