import type { BusinessSettings } from '@marwinto/shared/bridge';
import { loadableReady } from '@marwinto/shared/tenant';
import { describe, expect, it } from 'vitest';
import { resolveGlobalShortcut } from '../shell/shortcuts.ts';
import { applyLoadedShellBusinessSettings, createInitialShellBusinessSettings } from './business-settings.ts';
import { canAccessWorkspace, findWorkspace, WORKSPACES, type WorkspaceAccess } from './workspaces.ts';

describe('who may open a workspace', () => {
  const open = (access: WorkspaceAccess) =>
    WORKSPACES.filter((workspace) => canAccessWorkspace(workspace, access)).map(({ id }) => id);

  it('follows the rights', () => {
    expect(open({ permissions: ['customer.recharge'], isSuperAdmin: false })).toEqual([
      'home',
      'documents',
      'finance',
      'settings',
      'inventory',
    ]);
    expect(open({ isSuperAdmin: false })).toHaveLength(WORKSPACES.length - 1);
    expect(open({ permissions: [], isSuperAdmin: true })).toHaveLength(WORKSPACES.length);
    expect(() => findWorkspace('nowhere')).toThrow('unknown workspace nowhere');
  });

  it('gives every digit one workspace', () => {
    const digits = WORKSPACES.flatMap(({ shortcut }) => (shortcut === undefined ? [] : [shortcut]));
    expect(digits.sort()).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
  });
});

it.each([
  ['Ctrl+5', { key: '5', ctrlKey: true }, { kind: 'workspace', shortcut: 5 }],
  ['Ctrl+Shift+1', { key: '1', ctrlKey: true, shiftKey: true }, null],
  ['Ctrl+Alt+1', { key: '1', ctrlKey: true, altKey: true }, null],
  ['Ctrl+?', { key: '?', ctrlKey: true, shiftKey: true }, { kind: 'shortcutsHelp' }],
  ['Cmd+K', { key: 'K', metaKey: true }, { kind: 'search' }],
  ['1', { key: '1' }, null],
  ['composing', { key: '1', ctrlKey: true, keyCode: 229 }, null],
])('reads %s', (_, pressed, shortcut) => {
  const event = {
    ctrlKey: false,
    metaKey: false,
    altKey: false,
    shiftKey: false,
    isComposing: false,
    keyCode: 0,
    ...pressed,
  };
  expect(resolveGlobalShortcut(event)).toEqual(shortcut);
});

it('keeps the settings that are known while the server is away', () => {
  const offline = { online: false, retailSettlement: null } as BusinessSettings;
  const cached = { ...offline, retailSettlement: { enabled: true } } as BusinessSettings;
  const ready = loadableReady({ pointsVisible: false, retailMode: false });
  const first = createInitialShellBusinessSettings();
  expect(applyLoadedShellBusinessSettings(first, offline)).toBe(first);
  expect(applyLoadedShellBusinessSettings(first, cached)).toMatchObject({ value: { retailMode: true } });
  expect(applyLoadedShellBusinessSettings(ready, cached)).toBe(ready);
});
