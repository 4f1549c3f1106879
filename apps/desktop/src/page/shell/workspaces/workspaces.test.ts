import type { BusinessSettings, CatalogView } from '@marwinto/shared/bridge';
import { loadableReady } from '@marwinto/shared/tenant';
import { describe, expect, it } from 'vitest';
import { connectPage } from '../../desktop.ts';
import { createFakeDesktop } from '../../testing/fake-desktop.ts';
import { applyLoadedShellBusinessSettings, createInitialShellBusinessSettings } from './business-settings.ts';
import { mergeCatalogView } from './catalog-view.ts';
import { resolveGlobalShortcut } from './shortcuts.ts';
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
      'product-create',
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

it('keeps the lists that an answer does not bring, and nothing that it takes back', () => {
  const till = { today: '2026-12-23', pendingSales: 0 } as CatalogView;
  const before = { ...till, adminProducts: [], confirmedRetailMode: true } as CatalogView;
  const sold = { ...till, pendingSales: 1, receipt: { completed: true } } as CatalogView;
  expect(mergeCatalogView(before, sold)).toEqual({ ...till, pendingSales: 1, adminProducts: [] });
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

it('shows the rest of the home when the figures of the day cannot be read', async () => {
  connectPage(
    createFakeDesktop(async (name) => {
      if (name === 'readReports') throw new Error('单据 SO-1 的合计与明细不一致，报表无法统计');
      return { today: '2001-01-02' };
    }),
  );
  await expect(findWorkspace('home').load?.({ query: '' })).rejects.toMatchObject({
    message: '单据 SO-1 的合计与明细不一致，报表无法统计',
    view: { today: '2001-01-02' },
  });
});

it('shows at midnight the figures of the day that it names', async () => {
  connectPage(
    createFakeDesktop(async (name, [filter]) => {
      const day = (filter as { readonly startDay?: string }).startDay;
      return { today: '2001-01-02', ...(name === 'readReports' && { todayDashboard: { day } }) };
    }),
  );
  expect(await findWorkspace('home').load?.({ query: '' })).toMatchObject({
    today: '2001-01-02',
    todayDashboard: { day: '2001-01-02' },
  });
});
