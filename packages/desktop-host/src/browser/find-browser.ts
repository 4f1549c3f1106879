import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

type Environment = Readonly<Record<string, string | undefined>>;

const NAMES: Readonly<Record<string, readonly string[]>> = {
  linux: [
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge-stable',
    'microsoft-edge',
  ],
  win32: ['chrome.exe', 'msedge.exe', 'chromium.exe'],
};

const LINUX_FOLDERS = [
  '/usr/bin',
  '/usr/local/bin',
  '/snap/bin',
  '/opt/google/chrome',
  '/opt/microsoft/msedge',
];

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
];

/**
 * The browser that CHROME_PATH names, or an installed Chromium, Chrome or Edge: the first on PATH, else at the
 * places where they install themselves.
 */
export function findBrowser(
  platform: string = process.platform,
  environment: Environment = process.env,
  isProgram: (file: string) => boolean = canExecute,
): string | undefined {
  if (environment.CHROME_PATH) return environment.CHROME_PATH;
  const folders = (environment.PATH ?? environment.Path ?? '').split(delimiter).filter(Boolean);
  const named = (folder: string) => (NAMES[platform] ?? []).map((name) => join(folder, name));
  return [...folders.flatMap(named), ...usualPlaces(platform, environment, named)].find(isProgram);
}

/** Whether its own texts and its dates can be in a language. Only Debian's browser comes with fewer than all. */
export function browserSpeaks(language: string): boolean {
  const languages = '/usr/lib/chromium/locales';
  return !existsSync(languages) || existsSync(join(languages, `${language}.pak`));
}

function usualPlaces(
  platform: string,
  environment: Environment,
  named: (folder: string) => readonly string[],
): readonly string[] {
  if (platform !== 'win32') return LINUX_FOLDERS.flatMap(named);
  return [environment.ProgramFiles, environment['ProgramFiles(x86)'], environment.LOCALAPPDATA]
    .filter((folder) => folder !== undefined)
    .flatMap((folder) => WINDOWS_PROGRAMS.map((program) => `${folder}\\${program}`));
}

function canExecute(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
