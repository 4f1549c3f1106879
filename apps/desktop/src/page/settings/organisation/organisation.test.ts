/*
 * Drives the staff, role and shop pages in a browser, and checks both what the user sees and which
 * calls were made with which arguments. A scene can replace single operations: a list of records
 * imitates changes made elsewhere between two reads, and promises held open imitate a slow server.
 * The last two tests need no page and call the functions directly.
 */
import type { OrgAdminData } from '@marwinto/shared/bridge';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openScenes } from '../../testing/open-scenes.ts';
import { RECORD } from '../testing/organisation.ts';
import { scan } from '../testing/scan.ts';
import { resolveShopRoles, type Staff } from './drafts.ts';
import { flattenPermissionTree } from './permission-groups.ts';

const screens = openScenes(import.meta.dirname, '../settings.scenes.tsx');
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * The cast hides a missing result, so the name has to be in RECORD.
 */
const staffOf = (name: string) => RECORD.staff.find((staff) => staff.name === name) as Staff;

/** Answers each question with the next record, and goes on with the last. */
function telling(...records: readonly OrgAdminData[]): () => Promise<OrgAdminData> {
  let question = 0;
  // The index stops at the last record: with four records, the fourth question and those after it
  // get the fourth. Without records the index is -1 and RECORD answers.
  return async () => records[Math.min(question++, records.length - 1)] ?? RECORD;
}

it('gives a new member the role with the fewest rights, and one shop to begin in', async () => {
  const page = await screens.show('员工');
  await page.getByLabel('新员工姓名').focus();
  // Each line break is an Enter: the first leads from the name to the phone, the second past the
  // phone, and neither may add the member yet.
  await page.keyboard.type('陈雨欣\n15858211307\n', { delay: 60 });
  // Shop and role come after it.
  expect(await screens.calls('addStaffMember')).toEqual([]);
  await page.keyboard.press('Enter');
  await page.getByText('员工已添加').waitFor();
  await page.getByRole('list', { name: '员工列表' }).getByText('陈雨欣').waitFor();
  // Nobody picked these: the shop and the role are what the form starts with, and a single shop is
  // also the one to begin in.
  const shopRoles = [{ shopId: '四季青一店', roleId: '仓管', isDefault: true }];
  expect(await screens.calls('addStaffMember')).toEqual([
    [{ name: '陈雨欣', phone: '15858211307', shopRoles }],
  ]);
  expect(await page.getByLabel('新员工姓名').inputValue()).toBe('');
});

it('gives back no shop that somebody else has taken away meanwhile, and asks before it takes one', async () => {
  const clerk = staffOf('何佳怡');
  // The later record leaves her only the first shop, as if somebody had taken the rest away while
  // the page was open.
  const moved = { ...clerk, shops: clerk.shops.slice(0, 1) };
  const now = { ...RECORD, staff: RECORD.staff.map((staff) => (staff === clerk ? moved : staff)) };
  // Read when the page is opened, when the workspace is, when the row is, and before the save.
  const page = await screens.show('员工', { readOrgAdmin: telling(RECORD, RECORD, RECORD, now) });
  await page.getByText('何佳怡').click();
  await page
    .getByRole('list', { name: '何佳怡的门店与角色' })
    .getByLabel('四季青仓库', { exact: true })
    .check();
  await press(page, '何佳怡 · 有修改未保存 保存员工');
  await page.getByText('门店与角色已更新').waitFor();
  // The ticked shop is added to what the later record holds. Sending the shops as they were first
  // read would give back those that were taken away.
  const shopRoles = [
    { shopId: '四季青一店', roleId: '收银员', isDefault: true },
    { shopId: '四季青仓库', roleId: '仓管', isDefault: false },
  ];
  expect(await screens.calls('updateStaffShopRoles')).toEqual([[{ id: '何佳怡', shopRoles }]]);

  await page.getByText('吴小娟').click();
  await page
    .getByRole('list', { name: '吴小娟的门店与角色' })
    .getByLabel('意法二店', { exact: true })
    .uncheck();
  await press(page, '吴小娟 · 有修改未保存 保存员工');
  await page.getByText(/此前离线开的销售单，7 天内联网仍会入账/).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).click();
  // Still the one call from the first member: cancelling the question sent nothing.
  expect(await screens.calls('updateStaffShopRoles')).toHaveLength(1);
});

it('lets nobody lock herself out', async () => {
  const page = await screens.show('员工');
  await page.getByText('林晓燕').click();
  // The counts below don't wait, so the open row has to be there first; otherwise zero could just
  // mean that it hadn't appeared yet.
  await page.getByRole('textbox', { name: '姓名' }).waitFor();
  expect(await page.getByRole('button', { name: '删除员工' }).count()).toBe(0);
  expect(await page.getByRole('checkbox').count()).toBe(0);
});

it('changes of a role what was ticked, and nothing that somebody else has changed', async () => {
  // In the later record the role has only these two permissions left, as if somebody else had cut
  // it down.
  const roles = RECORD.roles.map((role) =>
    role.name === '收银员' ? { ...role, permissions: ['sales.view', 'sales.create'] } : role,
  );
  const page = await screens.show('角色', {
    readOrgAdmin: telling(RECORD, RECORD, RECORD, { ...RECORD, roles }),
  });
  await page.getByRole('tab', { name: '收银员' }).click();
  await page.getByLabel('采购开单').check();
  // Ticking one right brings along another. With the one that is unticked next, this makes the 3
  // changes that are counted.
  expect(await page.getByLabel('查看采购价').isChecked()).toBe(true);
  await page.getByLabel('日常支出').uncheck();
  await page.getByText('3 项修改未保存').waitFor();
  await page.getByRole('button', { name: '保存角色权限' }).click();
  await press(page, '继续保存');
  await page.getByText('角色权限已更新').waitFor();
  const [[sent]] = (await screens.calls('updateOrgRole')) as [[{ readonly permissions: readonly string[] }]];
  // The two permissions of the later record plus the two that were ticked. Sorted, because their
  // order carries no meaning.
  expect(sent.permissions.toSorted()).toEqual([
    'goods.purchase.create',
    'sales.create',
    'sales.view',
    'sensitive.price.purchase',
  ]);

  // This role can be looked at, but its boxes are locked and there is nothing to save.
  await page.getByRole('tab', { name: '老板' }).click();
  expect(await page.getByLabel('采购开单').isEnabled()).toBe(false);
  expect(await page.getByRole('button', { name: '保存角色权限' }).count()).toBe(0);
});

it('says that the role in hand was deleted elsewhere, and shows another one', async () => {
  const roles = RECORD.roles.filter(({ name }) => name !== '收银员');
  const page = await screens.show('角色', {
    readOrgAdmin: telling(RECORD, RECORD, RECORD, { ...RECORD, roles }),
  });
  await page.getByRole('tab', { name: '收银员' }).click();
  // Leaves an unsaved change on the role, so that its loss has to be told and not just the tab
  // removed.
  await page.getByLabel('采购开单').check();
  await page.getByRole('tab', { name: '仓管' }).click();
  await page.getByText('角色「收银员」刚在别处删除了，没有保存的修改已作废').waitFor();
  expect(await page.getByRole('tab', { name: '收银员' }).count()).toBe(0);
});

it('gives up no name that is typed for a shop when another one is to be renamed', async () => {
  const page = await screens.show('门店');
  const [first, second] = await page.getByRole('button', { name: '改名' }).all();
  // As long as nothing is typed, the renaming can move freely between the shops; only a typed name
  // locks the other button.
  await first?.click();
  await second?.click();
  await first?.click();
  await page.getByLabel('门店名称').fill('总店');
  await expect.poll(() => second?.isDisabled()).toBe(true);
});

it('opens no shop for a blank name or for goods that were scanned', async () => {
  const page = await screens.show('门店');
  const name = page.getByLabel('新门店名称');
  await name.fill('  ');
  await name.press('Enter');
  // Emptied first, so that the check below concerns the scanned code and not the blanks.
  await name.fill('');
  await scan(page, '6901234567892');
  expect(await screens.calls('createOrgShop')).toEqual([]);
  await name.pressSequentially('下沙奥莱店', { delay: 80 });
  // An Enter too many opens no shop, since none can be deleted.
  for (const _ of ['to the corner', 'there']) await page.keyboard.press('Enter');
  await page.getByText('新建门店「下沙奥莱店」？').waitFor();
  // With the question open, one more Enter must not create the shop either.
  await page.keyboard.press('Enter');
  expect(await screens.calls('createOrgShop')).toEqual([]);
  await name.press('Enter');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '确认新建' }).click();
  await page.getByText('新门店已创建').waitFor();
  await page.getByRole('heading', { name: '下沙奥莱店' }).waitFor();
});

// Each row gives the scene, the operation it calls, the fields to fill and the keys that lead from
// the last field to that call. The shop needs more keys because it asks before it creates.
it.each([
  ['门店', 'createOrgShop', { 新门店名称: '一店' }, ['Enter', 'Enter', 'Tab', 'Enter']],
  ['员工', 'addStaffMember', { 新员工姓名: '张敏', 手机号: '13800000001' }, ['Enter', 'Enter']],
])(
  'takes the next name while the last one is added, which stays when it is refused: %s',
  async (scene, operation, fields, keys) => {
    // Neither promise is ever fulfilled: each stays open until the test rejects it, which leaves
    // time to type in between.
    const answers = [Promise.withResolvers<never>(), Promise.withResolvers<never>()];
    const [first, second] = answers;
    const page = await screens.show(scene, { [operation]: () => answers.shift()?.promise });
    const [name = ''] = Object.keys(fields);
    const values = () => Promise.all(Object.keys(fields).map((label) => page.getByLabel(label).inputValue()));
    const submit = async () => {
      for (const [label, text] of Object.entries(fields)) await page.getByLabel(label).fill(text);
      for (const key of keys) await page.keyboard.press(key);
    };
    await submit();
    await page.keyboard.type('二');
    first?.reject(new Error('名称重复'));
    await page.getByText('名称重复').waitFor();
    // The refusal of the first name must not overwrite what was typed since.
    expect(await page.getByLabel(name).inputValue()).toBe('二');
    await submit();
    await expect.poll(() => screens.calls(operation)).toHaveLength(2);
    second?.reject(new Error('服务器忙'));
    await page.getByText('服务器忙').waitFor();
    // Nothing was typed after the second call, so the refused values stand in the fields to be
    // corrected.
    await expect.poll(values).toEqual(Object.values(fields));
  },
);

it('keeps one shop to begin in', () => {
  const owner = staffOf('林晓燕');
  // Lists every shop that is marked as default, so a result with one entry also proves that there
  // is no second.
  const defaults = (draft: Parameters<typeof resolveShopRoles>[1]) =>
    resolveShopRoles(owner, draft).flatMap(({ shopId, isDefault }) => (isDefault ? [shopId] : []));
  expect(defaults({ posts: {} })).toEqual(['四季青一店']);
  expect(defaults({ posts: { 四季青一店: null } })).toEqual(['意法二店']);
  expect(defaults({ posts: {}, defaultShopId: '四季青仓库' })).toEqual(['四季青仓库']);
  // The wanted shop is itself taken away, so the wish falls and the default of the record stands.
  expect(defaults({ posts: { 四季青仓库: null }, defaultShopId: '四季青仓库' })).toEqual(['四季青一店']);
});

it('names a group of permissions by the way to it', () => {
  // The outer group has no permissions of its own and yields no entry; it only adds to the key and
  // label of the inner one.
  const tree = {
    goods: { label: '货品', children: { stock: { label: '盘点', permissions: { view: '查看' } } } },
  };
  expect(flattenPermissionTree(tree)).toEqual([
    { groupKey: 'goods.stock', label: '货品 / 盘点', entries: [{ code: 'view', label: '查看' }] },
  ]);
});
