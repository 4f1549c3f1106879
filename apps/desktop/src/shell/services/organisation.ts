import type { RoleBody } from '@marwinto/client-core/server';
import type {
  AddedStaff,
  ChangedShops,
  OrgAdminData,
  OrgAdminPermissions,
  OrgRoleInput,
  ShopRole,
  StaffInput,
} from '@marwinto/shared/bridge';
import { isServerUnreachable } from '../http/index.ts';
import {
  inSameSession,
  isGranted,
  readAfterCommand,
  runSessionGuardedRequest,
  SessionChangedError,
} from './guarded-requests.ts';
import type { OrgAdminHost } from './hosts.ts';
import { type PermissionContext, resolvePermissionContext, shopsOfTenant } from './permission-context.ts';

/** Staff, roles and shops, as far as the user may see them. The shops are known without the server, too. */
export async function readOrgAdminDataFromSession(host: OrgAdminHost): Promise<OrgAdminData> {
  const generation = host.guard.getGeneration();
  const context = resolvePermissionContext(host.loginData);
  const known = offlineOrgAdminData(context);
  const { canViewStaff, canViewRoles } = known.permissions;
  const { orgApi } = host.clients;
  try {
    const [staff, roles, permissionTree] = await inSameSession(host, generation, () =>
      Promise.all([
        canViewStaff ? orgApi.listStaff() : [],
        canViewRoles ? orgApi.listRoles() : [],
        canViewRoles ? orgApi.getPermissionTree() : {},
      ]),
    );
    const data = { ...known, online: true, staff, roles, permissionTree };
    host.caches.lastOrgAdminByShop.set(context.data.user.shopId, data);
    return data;
  } catch (error) {
    if (!isServerUnreachable(error)) throw error;
    return known;
  }
}

export async function addStaffMemberInSession(host: OrgAdminHost, body: StaffInput): Promise<AddedStaff> {
  const result = await runSessionGuardedRequest(
    host,
    'settings.staff.create',
    '没有权限添加员工',
    '添加员工需要联网',
    () =>
      host.submissionKeys.submit('org.addStaff', body, (key) =>
        host.clients.orgApi.addStaff({ ...body, shopRoles: [...body.shopRoles] }, undefined, key),
      ),
  );
  return { result, org: await readAfterChange(host) };
}

export async function updateStaffMemberInSession(
  host: OrgAdminHost,
  id: string,
  body: { readonly name?: string; readonly status?: 'active' | 'disabled' },
): Promise<OrgAdminData> {
  await runSessionGuardedRequest(
    host,
    'settings.staff.edit',
    '没有权限修改员工信息',
    '修改员工信息需要联网',
    () => host.clients.orgApi.updateStaff(id, body),
  );
  return await readAfterChange(host);
}

export async function deleteStaffMemberInSession(host: OrgAdminHost, id: string): Promise<OrgAdminData> {
  await runSessionGuardedRequest(host, 'settings.staff.delete', '没有权限删除员工', '删除员工需要联网', () =>
    host.clients.orgApi.deleteStaff(id),
  );
  return await readAfterChange(host);
}

export async function updateStaffShopRolesInSession(
  host: OrgAdminHost,
  id: string,
  shopRoles: readonly ShopRole[],
): Promise<OrgAdminData> {
  await runSessionGuardedRequest(
    host,
    'settings.staff.edit',
    '没有权限分配员工门店角色',
    '分配门店角色需要联网',
    () => host.clients.orgApi.updateStaffShopRoles(id, shopRoles),
  );
  return await readAfterChange(host);
}

export async function createOrgRoleInSession(host: OrgAdminHost, body: OrgRoleInput): Promise<OrgAdminData> {
  await runSessionGuardedRequest(host, 'settings.role.create', '没有权限创建角色', '创建角色需要联网', () =>
    host.submissionKeys.submit('org.createRole', body, (key) =>
      host.clients.orgApi.createRole(toRoleBody(body), undefined, key),
    ),
  );
  return await readAfterChange(host);
}

export async function updateOrgRoleInSession(
  host: OrgAdminHost,
  id: string,
  body: OrgRoleInput,
): Promise<OrgAdminData> {
  await runSessionGuardedRequest(host, 'settings.role.edit', '没有权限编辑角色', '修改角色需要联网', () =>
    host.clients.orgApi.updateRole(id, toRoleBody(body)),
  );
  return await readAfterChange(host);
}

export async function deleteOrgRoleInSession(host: OrgAdminHost, id: string): Promise<OrgAdminData> {
  await runSessionGuardedRequest(host, 'settings.role.delete', '没有权限删除角色', '删除角色需要联网', () =>
    host.clients.orgApi.deleteRole(id),
  );
  return await readAfterChange(host);
}

export async function createOrgShopInSession(
  host: OrgAdminHost,
  body: { readonly name: string; readonly isDefault?: boolean },
): Promise<ChangedShops> {
  await runSessionGuardedRequest(host, 'settings.merchant.edit', '没有权限新建门店', '新建门店需要联网', () =>
    host.submissionKeys.submit('org.createShop', body, (key) =>
      host.clients.orgApi.createShop(body, undefined, key),
    ),
  );
  return await readChangedShops(host);
}

export async function updateOrgShopInSession(
  host: OrgAdminHost,
  id: string,
  body: { readonly name: string },
): Promise<ChangedShops> {
  await runSessionGuardedRequest(
    host,
    'settings.merchant.edit',
    '没有权限修改门店名称',
    '修改门店名称需要联网',
    () => host.clients.orgApi.updateShop(id, body),
  );
  return await readChangedShops(host);
}

/** The last known data. Taken before anything is read, because a refused login empties the caches. */
function knownOrgAdminData({ caches, loginData }: OrgAdminHost): OrgAdminData {
  const context = resolvePermissionContext(loginData);
  return caches.lastOrgAdminByShop.get(context.data.user.shopId) ?? offlineOrgAdminData(context);
}

async function readAfterChange(host: OrgAdminHost, known = knownOrgAdminData(host)): Promise<OrgAdminData> {
  return await readAfterCommand(known, async () => {
    const data = await readOrgAdminDataFromSession(host);
    return data.online ? data : known;
  });
}

async function readChangedShops(host: OrgAdminHost): Promise<ChangedShops> {
  const known = knownOrgAdminData(host);
  const account = await readAfterCommand(host.snapshot(), () =>
    inSameSession(host, host.guard.getGeneration(), () => host.refreshProfileShops()),
  );
  if (!account) throw new SessionChangedError();
  return { account, org: await readAfterChange(host, known) };
}

function offlineOrgAdminData(context: PermissionContext): OrgAdminData {
  const shops = shopsOfTenant(context.data.user);
  return {
    online: false,
    staff: [],
    roles: [],
    permissionTree: {},
    shops: shops.map(({ id, name, isDefault }) => ({ id, name, isDefault })),
    permissions: orgAdminPermissions(context),
  };
}

function orgAdminPermissions(context: PermissionContext): OrgAdminPermissions {
  return {
    canViewStaff: isGranted(context, 'settings.staff.view'),
    canCreateStaff: isGranted(context, 'settings.staff.create'),
    canEditStaff: isGranted(context, 'settings.staff.edit'),
    canDeleteStaff: isGranted(context, 'settings.staff.delete'),
    canViewRoles: isGranted(context, 'settings.role.view'),
    canCreateRole: isGranted(context, 'settings.role.create'),
    canEditRole: isGranted(context, 'settings.role.edit'),
    canDeleteRole: isGranted(context, 'settings.role.delete'),
    canManageShops: isGranted(context, 'settings.merchant.edit'),
  };
}

function toRoleBody({ permissions, ...body }: OrgRoleInput): RoleBody {
  return { ...body, permissions: [...permissions] };
}
