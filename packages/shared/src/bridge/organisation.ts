import type { V2BootstrapData } from '../server-api/bootstrap.ts';
import type {
  AddStaffResult,
  Invitation,
  PermissionTreeDto,
  SystemRoleDto,
  SystemStaffDto,
} from '../server-api/organisation.ts';
import type { SessionShop, SessionSnapshot } from './session.ts';

export interface ShopRole {
  readonly shopId: string;
  readonly roleId: string;
  readonly isDefault: boolean;
}

export interface OrgAdminPermissions {
  readonly canViewStaff: boolean;
  readonly canCreateStaff: boolean;
  readonly canEditStaff: boolean;
  readonly canDeleteStaff: boolean;
  readonly canViewRoles: boolean;
  readonly canCreateRole: boolean;
  readonly canEditRole: boolean;
  readonly canDeleteRole: boolean;
  readonly canManageShops: boolean;
}

/** Offline, and without the right to see them, staff, roles and tree are empty. */
export interface OrgAdminData {
  readonly online: boolean;
  readonly staff: readonly SystemStaffDto[];
  readonly roles: readonly SystemRoleDto[];
  readonly permissionTree: PermissionTreeDto;
  readonly shops: readonly SessionShop[];
  readonly permissions: OrgAdminPermissions;
}

export interface StaffInput {
  readonly name: string;
  readonly phone: string;
  readonly shopRoles: readonly ShopRole[];
}

export interface AddedStaff {
  readonly result: AddStaffResult;
  readonly org: OrgAdminData;
}

export interface OrgRoleInput {
  readonly name: string;
  readonly description?: string;
  readonly permissions: readonly string[];
}

export interface ChangedShops {
  readonly account: SessionSnapshot;
  readonly org: OrgAdminData;
}

export interface AccountServices {
  readonly status: V2BootstrapData['session'];
  readonly invitations: readonly Invitation[];
  readonly wechat: V2BootstrapData['capabilities']['wechatMp'];
}

export interface InvitationAnswer {
  readonly invitationId: string;
  readonly accept: boolean;
}

export interface WechatBindingInput {
  readonly customerId: string;
  readonly action: 'read' | 'revoke' | 'reopen';
}

export type { WechatMpBindView as WechatBinding } from '../server-api/share-contracts.ts';
export type { AddStaffResult, Invitation };
