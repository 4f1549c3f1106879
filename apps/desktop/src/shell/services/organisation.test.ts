import { ID, shop } from '@marwinto/shared/server-api/testing';
import { describe, expect, it } from 'vitest';
import {
  type Answers,
  answered,
  loginData,
  offline,
  openSession,
  refused,
} from '../session/testing/signed-in.ts';
import {
  customerWechatBindingInSession,
  readAccountServicesFromSession,
  respondInvitationInSession,
} from './account-services.ts';
import {
  addStaffMemberInSession,
  createOrgShopInSession,
  readOrgAdminDataFromSession,
  updateOrgShopInSession,
} from './organisation.ts';

const member = { id: ID, name: '小岚', status: 'active', shops: [] };
const invited = { kind: 'invited', invitationId: ID, inviteePhone: '13800000000' };
const staff = {
  name: '小岚',
  phone: '13800000000',
  shopRoles: [{ shopId: ID, roleId: ID, isDefault: true }],
};
const newShop = { ...shop, id: '5f1b1f0e-6f5c-4f0e-9a53-1c2d3e4f5a6b', name: '三号店' };
const manager = { ...shop, role: { ...shop.role, permissions: ['settings.merchant.edit'] } };
const profile = answered({ user: { ...loginData.user, shops: [manager, newShop] } });

function open(answers: Answers, ...permissions: string[]) {
  const user = { ...loginData.user, shops: [{ ...shop, role: { ...shop.role, permissions } }] };
  const opened = openSession(answers, { stored: { ...loginData, user, catalogVerified: true } });
  const keys = (name: string) => opened.sent(name).map(({ headers }) => headers['Idempotency-Key']);
  return { ...opened, keys, host: opened.session };
}

describe('the organisation', () => {
  it('is read as far as the user may see it', async () => {
    const { host, v2Request, server } = open({ 'org.listStaff': answered([member]) }, 'settings.staff.view');
    expect(await readOrgAdminDataFromSession(host)).toMatchObject({
      online: true,
      staff: [{ name: '小岚' }],
      roles: [],
      permissionTree: {},
      shops: [{ name: '一号店' }],
      permissions: { canViewStaff: true, canViewRoles: false },
    });
    expect(v2Request).toHaveBeenCalledOnce();
    server['org.listStaff'] = refused(502, '');
    expect(await readOrgAdminDataFromSession(host)).toMatchObject({
      online: false,
      staff: [],
      shops: [{ name: '一号店' }],
    });
  });

  it('tells that somebody was invited, whatever becomes of the list', async () => {
    const answers = { 'org.addStaff': answered(invited), 'org.listStaff': refused(500, 'INTERNAL_ERROR') };
    const { host } = open(answers, 'settings.staff.create', 'settings.staff.view');
    expect(await addStaffMemberInSession(host, staff)).toMatchObject({
      result: invited,
      org: { online: false },
    });
  });

  it('opens one shop only, however often its answer is lost', async () => {
    const { host, server, keys } = open({ 'org.createShop': offline }, 'settings.merchant.edit');
    const create = (name = '三号店') => createOrgShopInSession(host, { name });
    await expect(create()).rejects.toThrow('新建门店需要联网');
    server['org.createShop'] = answered(newShop);
    server['auth.getProfile'] = profile;
    expect(await create()).toMatchObject({ account: { shops: [{ name: '一号店' }, { name: '三号店' }] } });
    const [lost, answeredOnce] = keys('org.createShop');
    expect(answeredOnce).toBe(lost);

    // An answer ends the attempt, and so does another name.
    await create();
    server['org.createShop'] = offline;
    await expect(create()).rejects.toThrow();
    await expect(create('四号店')).rejects.toThrow();
    expect(new Set(keys('org.createShop')).size).toBe(4);
  });

  it.each([
    ['a gateway has given up waiting', refused(504, 'TIMEOUT')],
    ['the server is still at it', refused(409, 'IDEMPOTENCY_IN_PROGRESS')],
  ])('opens the same shop again when %s', async (_case, answer) => {
    const { host, keys } = open({ 'org.createShop': answer }, 'settings.merchant.edit');
    for (let attempt = 0; attempt < 2; attempt++) {
      await expect(createOrgShopInSession(host, { name: '三号店' })).rejects.toThrow('服务器说不');
    }
    expect(new Set(keys('org.createShop')).size).toBe(1);
  });

  it.each([
    ['cannot be read', offline],
    ['is refused', refused(401, 'AUTH_EXPIRED')],
  ])('has renamed the shop, although the profile %s', async (_case, failure) => {
    const answers = { 'org.updateShop': answered({ id: ID, name: '总店' }), 'auth.getProfile': failure };
    const { host } = open(answers, 'settings.merchant.edit');
    expect(await updateOrgShopInSession(host, ID, { name: '总店' })).toMatchObject({
      account: { name: '小岚' },
    });
  });

  it('is changed by those who may', async () => {
    const { host, v2Request } = open({});
    await expect(updateOrgShopInSession(host, ID, { name: '总店' })).rejects.toThrow('没有权限修改门店名称');
    expect(v2Request).not.toHaveBeenCalled();
  });
});

describe('invitations', () => {
  const invitation = {
    id: ID,
    tenantId: ID,
    tenantName: '岚家',
    inviterName: '小岚',
    inviteePhone: '13800000000',
    shopRoles: [{ shopId: ID, shopName: '一号店', roleId: ID, roleName: '店员', isDefault: true }],
    createdAt: '2026-01-01',
  };
  const other = { ...invitation, id: newShop.id };
  const answers = {
    'auth.listInvitations': answered({ invitations: [invitation, other] }),
    'auth.acceptInvitation': answered({ accepted: true }),
    'auth.declineInvitation': answered({ declined: true }),
  };

  it('end the session when one is accepted', async () => {
    const { host, session, onRevoked } = open(answers);
    expect(await respondInvitationInSession(host, { invitationId: ID, accept: true })).toEqual([]);
    expect([session.snapshot(), onRevoked.mock.calls.length]).toEqual([null, 1]);
  });

  it('lose the one that was declined', async () => {
    const { host, server, session } = open(answers);
    expect(await readAccountServicesFromSession(host)).toMatchObject({
      status: { permissionsRevision: '6' },
      invitations: [{ id: ID }, { id: other.id }],
      wechat: { available: false },
    });
    server['auth.listInvitations'] = offline;
    expect(await respondInvitationInSession(host, { invitationId: ID, accept: false })).toEqual([other]);
    expect(session.snapshot()).not.toBeNull();
  });
});

it('lets a customer be bound by those who may edit him', async () => {
  const binding = { status: 'none', bindBlocked: false, qrImageUrl: null };
  const { host } = open({ 'wechatMp.getCustomerBindQr': answered(binding) }, 'customer.view');
  expect(await customerWechatBindingInSession(host, { customerId: ID, action: 'read' })).toEqual(binding);
  await expect(customerWechatBindingInSession(host, { customerId: ID, action: 'revoke' })).rejects.toThrow(
    '没有权限管理客户公众号绑定',
  );
});
