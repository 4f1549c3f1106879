/*
 * Declares the calls that manage staff, roles, shops and invitations. Each contract joins a name,
 * a permission and two schemas with one of three shared sets of terms: one for queries, one for
 * plain commands and one for commands that must not run twice. Answers are checked only loosely,
 * often as unknown, so callers must narrow the data themselves.
 */
import { z } from 'zod';
import { idParamSchema } from './accounts.ts';
import { defineV2Command, defineV2Query } from './envelopes.ts';
import {
  addStaffSchema,
  createShopSchema,
  listStaffQuerySchema,
  roleInputSchema,
  updateShopSchema,
  updateStaffSchema,
  updateStaffShopRolesSchema,
} from './organisation.ts';

const emptySchema = z.object({});
/** The server may answer without any data when it only reports success. */
const anySchema = z.unknown().optional();
/**
 * The literal leaves no room for `deleted: false`; a deletion that did not happen cannot be
 * reported in this shape.
 */
const deletedSchema = z.object({ deleted: z.literal(true) });

const inShop = { auth: 'user', shopScoped: true } as const;
/**
 * Plain commands ask for no idempotency and no transaction.
 */
const command = { ...inShop, idempotency: 'none', transactional: false } as const;
/**
 * Used for creating a role or a shop, where a repeated request could otherwise leave a second
 * record.
 */
const onceOnlyCommand = { ...inShop, idempotency: 'required', transactional: true } as const;

export const orgListStaffContract = defineV2Query({
  name: 'org.listStaff',
  ...inShop,
  permission: 'settings.staff.view',
  input: listStaffQuerySchema,
  output: z.array(z.unknown()),
});

export const orgGetStaffContract = defineV2Query({
  name: 'org.getStaff',
  ...inShop,
  permission: 'settings.staff.view',
  input: idParamSchema,
  output: anySchema,
});

export const orgAddStaffContract = defineV2Command({
  name: 'org.addStaff',
  ...command,
  permission: 'settings.staff.create',
  input: addStaffSchema,
  output: anySchema,
});

/**
 * The id and the changed fields travel in one flat input. `.shape` brings the fields with their
 * own checks, but not a check set on the object as a whole.
 */
export const orgUpdateStaffContract = defineV2Command({
  name: 'org.updateStaff',
  ...command,
  permission: 'settings.staff.edit',
  input: idParamSchema.extend(updateStaffSchema.shape),
  output: anySchema,
});

export const orgDeleteStaffContract = defineV2Command({
  name: 'org.deleteStaff',
  ...command,
  permission: 'settings.staff.delete',
  input: idParamSchema,
  output: deletedSchema,
});

/**
 * Changing shop roles is a call of its own, but needs the same permission as editing the staff
 * member.
 */
export const orgUpdateStaffShopRolesContract = defineV2Command({
  name: 'org.updateStaffShopRoles',
  ...command,
  permission: 'settings.staff.edit',
  input: idParamSchema.extend(updateStaffShopRolesSchema.shape),
  output: anySchema,
});

export const orgListRolesContract = defineV2Query({
  name: 'org.listRoles',
  ...inShop,
  permission: 'settings.role.view',
  input: emptySchema,
  output: z.array(z.unknown()),
});

export const orgCreateRoleContract = defineV2Command({
  name: 'org.createRole',
  ...onceOnlyCommand,
  permission: 'settings.role.create',
  input: roleInputSchema,
  output: anySchema,
});

export const orgUpdateRoleContract = defineV2Command({
  name: 'org.updateRole',
  ...command,
  permission: 'settings.role.edit',
  input: idParamSchema.extend(roleInputSchema.shape),
  output: anySchema,
});

export const orgDeleteRoleContract = defineV2Command({
  name: 'org.deleteRole',
  ...command,
  permission: 'settings.role.delete',
  input: idParamSchema,
  output: deletedSchema,
});

/**
 * The tree is keyed by text and its nodes are left unchecked; the call takes the same permission
 * as listing roles.
 */
export const orgGetPermissionTreeContract = defineV2Query({
  name: 'org.getPermissionTree',
  ...inShop,
  permission: 'settings.role.view',
  input: emptySchema,
  output: z.record(z.string(), z.unknown()),
});

/**
 * Creating a shop asks for the same edit permission as updating one.
 */
export const orgCreateShopContract = defineV2Command({
  name: 'org.createShop',
  ...onceOnlyCommand,
  permission: 'settings.merchant.edit',
  input: createShopSchema,
  output: anySchema,
});

export const orgUpdateShopContract = defineV2Command({
  name: 'org.updateShop',
  ...command,
  permission: 'settings.merchant.edit',
  input: idParamSchema.extend(updateShopSchema.shape),
  output: anySchema,
});

export const orgListInvitationsContract = defineV2Query({
  name: 'org.listInvitations',
  ...inShop,
  permission: 'settings.staff.view',
  input: emptySchema,
  output: z.object({ invitations: z.array(z.unknown()) }),
});

/**
 * Revoking an invitation needs the permission to add staff, not the one to delete them, whereas
 * listing invitations needs only the right to view staff.
 */
export const orgRevokeInvitationContract = defineV2Command({
  name: 'org.revokeInvitation',
  ...command,
  permission: 'settings.staff.create',
  input: idParamSchema,
  output: z.object({ revoked: z.literal(true) }),
});
