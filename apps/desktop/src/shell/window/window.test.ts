import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { buildContextMenuTemplate } from './context-menu.ts';
import { resolveInitialBounds } from './initial-bounds.ts';
import { isSafeExternalUrl, isWindows11 } from './platform.ts';
import { readWindowState, writeWindowState } from './window-state.ts';

const directory = mkdtempSync(join(tmpdir(), 'window-shell-'));
afterAll(() => rmSync(directory, { recursive: true, force: true }));

describe('resolveInitialBounds', () => {
  const display = { workArea: { x: 0, y: 0, width: 1920, height: 1040 } };
  const normal = { width: 1280, height: 800, maximized: false };

  it.each([
    ['nothing saved', null, [display], normal],
    ['a list', [], [display], normal],
    ['sizes too small', { width: 800, height: 650.4 }, [display], { ...normal, width: 1024, height: 700 }],
    ['sizes that are no numbers', { width: '1500', height: null }, [display], normal],
    [
      'a maximised window',
      { x: 10.4, y: 20.6, width: 1500, height: 900, maximized: true },
      [display],
      { x: 10, y: 21, width: 1500, height: 900, maximized: true },
    ],
    ['half a position', { ...normal, x: 10 }, [display], normal],
    ['just enough to see', { ...normal, x: 1800, y: 960 }, [display], { ...normal, x: 1800, y: 960 }],
    ['too little to the side', { ...normal, x: 1801, y: 960 }, [display], normal],
    ['too little below', { ...normal, x: 1800, y: 961 }, [display], normal],
    ['no displays known', { ...normal, x: 9000, y: 0 }, [], { ...normal, x: 9000, y: 0 }],
    ['displays of no size', { ...normal, x: 0, y: 0 }, [{}], normal],
    [
      'a display without a work area',
      { ...normal, x: 0, y: 0 },
      [{ bounds: display.workArea }],
      { ...normal, x: 0, y: 0 },
    ],
  ])('opens for %s', (_, saved, displays, expected) => {
    expect(resolveInitialBounds(saved, displays)).toEqual(expected);
  });

  it('never falls below the smallest size that was asked for', () => {
    const defaults = { width: 300, height: 200, minWidth: 400, minHeight: 300 };
    expect(resolveInitialBounds(null, [], defaults)).toEqual({ width: 400, height: 300, maximized: false });
  });
});

describe('the state file', () => {
  it('comes back as it was written, in a folder that need not exist', () => {
    const file = join(directory, 'new', 'folder', 'window-state.json');
    writeWindowState(file, { x: 1, maximized: true });
    expect(readWindowState(file)).toEqual({ x: 1, maximized: true });
  });

  it.each(['null', '[1]', '7', '{"x":', ''])('counts as none when it holds %j', (text) => {
    const file = join(directory, 'damaged.json');
    writeFileSync(file, text);
    expect(readWindowState(file)).toBeNull();
  });

  it('is no reason to fail when it cannot be written', () => {
    const file = join(directory, 'damaged.json', 'window-state.json');
    writeFileSync(join(directory, 'damaged.json'), '');
    writeWindowState(file, {});
    expect(existsSync(file)).toBe(false);
    expect(readFileSync(join(directory, 'damaged.json'), 'utf8')).toBe('');
  });
});

describe('buildContextMenuTemplate', () => {
  const labels = (...args: Parameters<typeof buildContextMenuTemplate>) =>
    buildContextMenuTemplate(...args).map((entry) =>
      'label' in entry ? `${entry.label}${entry.enabled ? '' : '×'}` : '-',
    );

  it('offers to edit a field, without what the page rules out', () => {
    expect(
      labels({ isEditable: true, editFlags: { canUndo: false, canCopy: true, canPaste: false } }),
    ).toEqual(['撤销×', '重做', '-', '剪切', '复制', '粘贴×', '-', '全选']);
  });

  it('offers to copy a selection, and nothing for blanks', () => {
    expect(labels({ isEditable: false, selectionText: ' 单号 ' })).toEqual(['复制']);
    expect(labels({ isEditable: false, selectionText: ' \n' })).toEqual([]);
    expect(labels()).toEqual([]);
  });
});

it.each([
  ['win32', '10.0.22000', true],
  ['win32', '10.0.21999', false],
  ['win32', '10.0', false],
  ['linux', '10.0.22000', false],
])('isWindows11: %s %s is %s', (platform, release, expected) => {
  expect(isWindows11(platform, release)).toBe(expected);
});

it.each([
  [' https://example.com/a ', true],
  ['HTTPS://example.com', true],
  ['http://example.com', false],
  ['javascript:alert(1)', false],
  ['/relative', false],
  ['  ', false],
  [new URL('https://example.com'), false],
])('isSafeExternalUrl: %s is %s', (url, expected) => {
  expect(isSafeExternalUrl(url)).toBe(expected);
});
