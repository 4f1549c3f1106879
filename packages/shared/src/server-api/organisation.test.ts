/*
 * Checks the organisation schemas from both sides: what clients send about roles, staff and shops,
 * and what the server answers about staff, invitations and the permission tree. Many cases compare
 * the complete list of messages, so an extra complaint fails a test just as a missing one does.
 */
import { expect, it } from 'vitest';
import type { z } from 'zod';
import { PERMISSION_TREE_INDEX } from '../access/permissions.ts';
import {
  addStaffResultSchema,
  addStaffSchema,
  createShopSchema,
  invitationDtoSchema,
  listStaffQuerySchema,
  parseListMyInvitationsResponse,
  permissionTreeDtoSchema,
  roleInputSchema,
  systemStaffDtoSchema,
  updateStaffSchema,
  updateStaffShopRolesSchema,
} from './organisation.ts';
import { ID } from './testing/samples.ts';

/**
 * An accepted value gives an empty list, so one helper serves both outcomes.
 */
const messagesOf = (schema: z.ZodType, value: unknown) =>
  schema.safeParse(value).error?.issues.map(({ message }) => message) ?? [];

// '*' breaks two rules and must report both, in this order. Unknown names share one message.
// 'constructor' is among them because a plain `in` lookup on an object would find it through the
// prototype.
it.each([
  [[], ['至少需要选择 1 个权限']],
  [['*'], ['不允许为角色配置 * 权限', '存在非法权限: *']],
  [['sales.view', 'a', 'constructor'], ['存在非法权限: a, constructor']],
  [
    ['goods.purchase.void'],
    ['采购相关权限必须同时授予 sensitive.price.purchase，避免出现可操作采购但看不到采购价的角色配置'],
  ],
  [['goods.purchase.void', 'sensitive.price.purchase'], []],
])('holds the permissions %j of a role against the rules', (permissions, messages) => {
  expect(messagesOf(roleInputSchema, { name: '店员', permissions })).toEqual(messages);
});

it('names each permission of a role once', () => {
  // The repeated 'sales.view' is dropped and the first occurrence keeps its place.
  const permissions = ['sales.view', 'sales.create', 'sales.view'];
  expect(roleInputSchema.parse({ name: '店员', permissions }).permissions).toEqual([
    'sales.view',
    'sales.create',
  ]);
});

it('takes the empty fields of a staff query for absent ones', () => {
  const query = { limit: '', offset: '10', shopId: ' ', status: '', search: '  ' };
  // `Number('')` is 0, so an empty limit has to be removed before conversion, or it would be
  // refused as below 1. No default limit is filled in either.
  expect(listStaffQuerySchema.parse(query)).toEqual({ offset: 10 });
  expect(listStaffQuerySchema.parse({})).toEqual({});
});

// Each query has one fault and must give one message; 'ten' shares its message with 2.5. The last
// row accepts any text, as only the refusal matters there.
it.each([
  [{ limit: '0' }, '分页条数至少为 1'],
  [{ limit: '201' }, '分页条数最多为 200'],
  [{ limit: '2.5' }, '分页条数必须为整数'],
  [{ limit: 'ten' }, '分页条数必须为整数'],
  [{ offset: -1 }, '分页偏移不能为负数'],
  [{ shopId: '1' }, '无效的门店ID'],
  [{ search: 'x'.repeat(101) }, '搜索关键词最多100个字符'],
  [{ status: 'inactive' }, expect.any(String)],
])('refuses the staff query %j', (query, message) => {
  expect(messagesOf(listStaffQuerySchema, query)).toEqual([message]);
});

it('assigns staff to shops', () => {
  const entry = { shopId: ID, roleId: ID };
  const staff = { phone: '13800000000', name: ' 小岚 ', shopRoles: [{ ...entry, isDefault: true }] };
  expect(addStaffSchema.parse(staff).name).toBe('小岚');
  // `isDefault` is required when staff are added, but may be missing when their shop roles are
  // updated.
  expect(addStaffSchema.safeParse({ ...staff, shopRoles: [entry] }).success).toBe(false);
  expect(updateStaffShopRolesSchema.safeParse({ shopRoles: [entry] }).success).toBe(true);
  expect(messagesOf(updateStaffShopRolesSchema, { shopRoles: [] })).toEqual([
    '至少保留一个门店角色；移除员工请使用删除员工',
  ]);
  expect(messagesOf(updateStaffShopRolesSchema, { shopRoles: [{ ...entry, shopId: '1' }] })).toEqual([
    'shopId 必须是有效的 UUID',
  ]);
  expect(messagesOf(updateStaffSchema, { name: ' ' })).toEqual(['请输入姓名']);
  expect(messagesOf(updateStaffSchema, { name: 'x'.repeat(51) })).toEqual(['姓名最多50个字符']);
  // Pins the limit at 200 characters; a name of one space is accepted here, unlike a staff name.
  expect(
    [' ', 'x'.repeat(200), 'x'.repeat(201)].map((name) => createShopSchema.safeParse({ name }).success),
  ).toEqual([true, true, false]);
});

it('reads staff of any status, and what else the server tells of a new member', () => {
  const role = { id: ID, name: '店员' };
  const staff = {
    id: ID,
    name: '小岚',
    status: 'left',
    shops: [{ id: ID, name: '一号店', role, isDefault: true }],
  };
  // The role in the sample has no permissions, which must read as an empty list.
  expect(systemStaffDtoSchema.parse(staff).shops[0]?.role.permissions).toEqual([]);
  const created = {
    kind: 'created',
    isExistingUser: false,
    user: { id: ID, more: 1 },
    userShops: [{ id: ID, tenantId: ID, userId: ID, shopId: ID, roleId: ID, more: 2 }],
    more: 3,
  };
  // The unknown `more` has to survive at all three levels: in the result, in the user and in the
  // shop entry. A plain `z.object` would strip it.
  expect(addStaffResultSchema.parse(created)).toEqual(created);
  expect(addStaffResultSchema.safeParse({ ...created, kind: 'other' }).success).toBe(false);
});

it('gives invitations in their envelope, each with a shop', () => {
  const shopRoles = [{ shopId: ID, shopName: '一号店', roleId: ID, roleName: '店员', isDefault: true }];
  const invitation = {
    id: ID,
    tenantId: ID,
    tenantName: '岚家',
    inviterName: '岚',
    inviteePhone: '',
    shopRoles,
    createdAt: '',
  };
  const answer = { success: true, data: { invitations: [invitation] } };
  // This parser returns the whole envelope, not just its data.
  expect(parseListMyInvitationsResponse(answer)).toEqual(answer);
  expect(invitationDtoSchema.safeParse({ ...invitation, shopRoles: [] }).success).toBe(false);
});

it('reads the whole permission tree, and refuses one too deep to walk', () => {
  expect(permissionTreeDtoSchema.parse(PERMISSION_TREE_INDEX)).toEqual(PERMISSION_TREE_INDEX);
  const depth = 50_000;
  // Each repeat adds two nested objects, a node and its children, so the value is about 100,000
  // objects deep.
  const deep: unknown = JSON.parse(`${'{"a":{"label":"x","children":'.repeat(depth)}{}${'}}'.repeat(depth)}`);
  // The refusal has to be an ordinary issue: a stack overflow inside `safeParse` would throw and
  // fail the test.
  expect(messagesOf(permissionTreeDtoSchema, deep)).toEqual(['权限树层级过深']);
});
