/*
 * Connects the administration of staff, roles and shops, the account's services and the answers to
 * invitations to the session. Most operations pass their input on whole. The updates of existing
 * entries take the id out of the record first, because their services expect it as an argument of
 * its own.
 */
import type { ORGANISATION_OPERATIONS } from '@marwinto/shared/bridge';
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
import type { FamilyServices } from './family.ts';

/** The services check the fields, each with its own sentence. */
export function organisationServices(session: DesktopSession) {
  return {
    readOrgAdmin: () => readOrgAdminDataFromSession(session),
    addStaffMember: (input) => addStaffMemberInSession(session, input),
    // Only the name is picked out, so another field in the record would not reach the service.
    updateStaffMember: ({ id, name }) => updateStaffMemberInSession(session, id, { name }),
    deleteStaffMember: (id) => deleteStaffMemberInSession(session, id),
    updateStaffShopRoles: ({ id, shopRoles }) => updateStaffShopRolesInSession(session, id, shopRoles),
    createOrgRole: (input) => createOrgRoleInSession(session, input),
    // Here the rest goes along: { id, name } becomes the id and { name }, and a field added to the
    // input later is forwarded without a change here.
    updateOrgRole: ({ id, ...role }) => updateOrgRoleInSession(session, id, role),
    deleteOrgRole: (id) => deleteOrgRoleInSession(session, id),
    createOrgShop: (input) => createOrgShopInSession(session, input),
    updateOrgShop: ({ id, name }) => updateOrgShopInSession(session, id, { name }),
    readAccountServices: () => readAccountServicesFromSession(session),
    respondInvitation: (answer) => respondInvitationInSession(session, answer),
  } satisfies FamilyServices<typeof ORGANISATION_OPERATIONS>;
}
