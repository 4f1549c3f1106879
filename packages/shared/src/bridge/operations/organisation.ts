import { z } from 'zod';
import type { Invitation } from '../../server-api/organisation.ts';
import type {
  AccountServices,
  AddedStaff,
  ChangedShops,
  InvitationAnswer,
  OrgAdminData,
  OrgRoleInput,
  ShopRole,
  StaffInput,
} from '../organisation.ts';
import { idSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell } from './row.ts';

const shopRolesSchema = z.array(
  recordOf<ShopRole>({ shopId: idSchema, roleId: idSchema, isDefault: z.boolean() }),
);
const staffSchema = recordOf<StaffInput>({ name: textSchema, phone: textSchema, shopRoles: shopRolesSchema });

const roleFields = {
  name: textSchema,
  description: textSchema.optional(),
  permissions: z.array(textSchema),
};
const roleSchema = recordOf<OrgRoleInput>(roleFields);
const changedRoleSchema = recordOf<OrgRoleInput & { readonly id: string }>({ id: idSchema, ...roleFields });

const namedSchema = z.object({ name: textSchema });
const renamedSchema = z.object({ id: idSchema, name: textSchema });

/** The services check the fields, each with its own sentence. */

export const ORGANISATION_OPERATIONS = {
  readOrgAdmin: byShell<() => OrgAdminData>(nothingSchema),
  addStaffMember: byShell<(input: StaffInput) => AddedStaff>(z.tuple([staffSchema])),
  updateStaffMember: byShell<(input: { readonly id: string; readonly name: string }) => OrgAdminData>(
    z.tuple([renamedSchema]),
  ),
  deleteStaffMember: byShell<(id: string) => OrgAdminData>(z.tuple([idSchema])),
  updateStaffShopRoles: byShell<
    (input: { readonly id: string; readonly shopRoles: readonly ShopRole[] }) => OrgAdminData
  >(z.tuple([z.object({ id: idSchema, shopRoles: shopRolesSchema })])),
  createOrgRole: byShell<(input: OrgRoleInput) => OrgAdminData>(z.tuple([roleSchema])),
  updateOrgRole: byShell<(input: OrgRoleInput & { readonly id: string }) => OrgAdminData>(
    z.tuple([changedRoleSchema]),
  ),
  deleteOrgRole: byShell<(id: string) => OrgAdminData>(z.tuple([idSchema])),
  createOrgShop: byShell<(input: { readonly name: string }) => ChangedShops>(z.tuple([namedSchema])),
  updateOrgShop: byShell<(input: { readonly id: string; readonly name: string }) => ChangedShops>(
    z.tuple([renamedSchema]),
  ),
  readAccountServices: byShell<() => AccountServices>(nothingSchema),
  /** Accepting ends the session. */
  respondInvitation: byShell<(answer: InvitationAnswer) => readonly Invitation[]>(
    z.tuple([z.object({ invitationId: idSchema, accept: z.boolean() })]),
  ),
};
