import { delimiter } from 'node:path';
import { expect, it } from 'vitest';
import { findBrowser } from './find-browser.ts';

const PATH = ['/home/user/bin', '/usr/bin'].join(delimiter);
const EDGE = 'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe';

it.each<[string, string, readonly string[], string | undefined]>([
  [
    'the first on PATH',
    'linux',
    ['/usr/bin/chromium', '/home/user/bin/google-chrome'],
    '/home/user/bin/google-chrome',
  ],
  ['a usual place of Linux', 'linux', ['/snap/bin/chromium'], '/snap/bin/chromium'],
  ['a usual place of Windows', 'win32', [EDGE], EDGE],
  ['nothing where none is installed', 'linux', [], undefined],
])('finds %s', (_, platform, installed, found) => {
  const environment = { PATH, 'ProgramFiles(x86)': 'C:\\Program Files (x86)' };
  expect(findBrowser(platform, environment, (file) => installed.includes(file))).toBe(found);
});

it('takes the one that is named over any other', () => {
  expect(findBrowser('linux', { PATH, CHROME_PATH: '/opt/chrome' }, () => true)).toBe('/opt/chrome');
});
