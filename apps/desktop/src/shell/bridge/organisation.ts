import type { OrganisationOperations, OrgRoleInput, ShopRole, StaffInput } from '@marwinto/shared/bridge';
import { z } from 'zod';
import {
  addStaffMemberInSession,
  createOrgRoleInSession,
  createOrgShopInSession,
  deleteOrgRoleInSession,
  deleteStaffMemberInSession,
  readAccountServicesFromSession,
  readOrgAdminDataFromSession,
  respondInvitationInSession,
  updateOrgRoleInSession,
  updateOrgShopInSession,
  updateStaffMemberInSession,
  updateStaffShopRolesInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import { idSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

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
export function organisationOperations(session: DesktopSession): Served<OrganisationOperations> {
  const host = () => session.createOrgAdminHost();
  return {
    readOrgAdmin: { input: nothingSchema, serve: () => readOrgAdminDataFromSession(host()) },
    addStaffMember: {
      input: z.tuple([staffSchema]),
      serve: (input) => addStaffMemberInSession(host(), input),
    },
    updateStaffMember: {
      input: z.tuple([renamedSchema]),
      serve: ({ id, name }) => updateStaffMemberInSession(host(), id, { name }),
    },
    deleteStaffMember: {
      input: z.tuple([idSchema]),
      serve: (id) => deleteStaffMemberInSession(host(), id),
    },
    updateStaffShopRoles: {
      input: z.tuple([z.object({ id: idSchema, shopRoles: shopRolesSchema })]),
      serve: ({ id, shopRoles }) => updateStaffShopRolesInSession(host(), id, shopRoles),
    },
    createOrgRole: {
      input: z.tuple([roleSchema]),
      serve: (input) => createOrgRoleInSession(host(), input),
    },
    updateOrgRole: {
      input: z.tuple([changedRoleSchema]),
      serve: ({ id, ...role }) => updateOrgRoleInSession(host(), id, role),
    },
    deleteOrgRole: {
      input: z.tuple([idSchema]),
      serve: (id) => deleteOrgRoleInSession(host(), id),
    },
    createOrgShop: {
      input: z.tuple([namedSchema]),
      serve: (input) => createOrgShopInSession(host(), input),
    },
    updateOrgShop: {
      input: z.tuple([renamedSchema]),
      serve: ({ id, name }) => updateOrgShopInSession(host(), id, { name }),
    },
    readAccountServices: { input: nothingSchema, serve: () => readAccountServicesFromSession(host()) },
    respondInvitation: {
      input: z.tuple([z.object({ invitationId: idSchema, accept: z.boolean() })]),
      serve: (answer) => respondInvitationInSession(host(), answer),
    },
  };
}
