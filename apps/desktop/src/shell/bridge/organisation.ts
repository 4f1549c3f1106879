import type { ShellServices } from '@marwinto/shared/bridge';
import {
  addStaffMemberInSession,
  createOrgRoleInSession,
  createOrgShopInSession,
  customerWechatBindingInSession,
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
import { type DesktopSession, orgAdminHostOf } from '../session/index.ts';

/** The services check the fields, each with its own sentence. */
export function organisationServices(session: DesktopSession) {
  const host = () => orgAdminHostOf(session);
  return {
    readOrgAdmin: () => readOrgAdminDataFromSession(host()),
    addStaffMember: (input) => addStaffMemberInSession(host(), input),
    updateStaffMember: ({ id, name }) => updateStaffMemberInSession(host(), id, { name }),
    deleteStaffMember: (id) => deleteStaffMemberInSession(host(), id),
    updateStaffShopRoles: ({ id, shopRoles }) => updateStaffShopRolesInSession(host(), id, shopRoles),
    createOrgRole: (input) => createOrgRoleInSession(host(), input),
    updateOrgRole: ({ id, ...role }) => updateOrgRoleInSession(host(), id, role),
    deleteOrgRole: (id) => deleteOrgRoleInSession(host(), id),
    createOrgShop: (input) => createOrgShopInSession(host(), input),
    updateOrgShop: ({ id, name }) => updateOrgShopInSession(host(), id, { name }),
    readAccountServices: () => readAccountServicesFromSession(host()),
    customerWechatBinding: (input) => customerWechatBindingInSession(host(), input),
    respondInvitation: (answer) => respondInvitationInSession(host(), answer),
  } satisfies Partial<ShellServices>;
}
