import type { OrgAdminData } from '@marwinto/shared/bridge';
import {
  countRoleChanges,
  EMPTY_ROLE,
  isStaffChanged,
  NEW_ROLE,
  type RoleDraft,
  type StaffDraft,
} from './drafts.ts';

export interface NewStaff {
  readonly name: string;
  readonly phone: string;
  /** Undefined until they are chosen. */
  readonly shopId?: string;
  readonly roleId?: string;
}

export interface OrganisationState {
  /** Staff, roles and shops, as the server told them last. */
  readonly record: OrgAdminData | undefined;
  readonly newStaff: NewStaff;
  /** The member in hand. */
  readonly staffId: string | undefined;
  readonly staffDrafts: Readonly<Record<string, StaffDraft>>;
  readonly newShop: string;
  /** The shop that gets another name, and that name. */
  readonly shop: { readonly id: string; readonly name: string } | undefined;
  /** The role that is shown; the first one unless another is chosen. */
  readonly roleId: string | undefined;
  readonly roleDrafts: Readonly<Record<string, RoleDraft>>;
}

/** Whether something is changed that nobody has saved. */
export function holdsChanges(state: OrganisationState): boolean {
  const { newStaff, staffDrafts, newShop, roleDrafts } = state;
  return (
    isShopRenamed(state) ||
    [newStaff.name, newStaff.phone, newShop].some(Boolean) ||
    Object.keys(roleDrafts).some((id) => isRoleDraftChanged(state, id)) ||
    Object.keys(staffDrafts).some((id) => isStaffDraftChanged(state, id))
  );
}

/** Whether another name is typed for a shop. */
export function isShopRenamed({ record, shop }: Pick<OrganisationState, 'record' | 'shop'>): boolean {
  return shop !== undefined && record?.shops.find(({ id }) => id === shop.id)?.name !== shop.name;
}

type Drafts = Pick<OrganisationState, 'record' | 'roleDrafts' | 'staffDrafts'>;

export function isRoleDraftChanged({ record, roleDrafts }: Drafts, id: string): boolean {
  const draft = roleDrafts[id];
  if (!draft) return false;
  const role = id === NEW_ROLE ? EMPTY_ROLE : record?.roles.find((each) => each.id === id);
  return role ? countRoleChanges(role, draft) > 0 : isUntold(record);
}

export function isStaffDraftChanged({ record, staffDrafts }: Drafts, id: string): boolean {
  const draft = staffDrafts[id];
  if (!draft) return false;
  const staff = record?.staff.find((each) => each.id === id);
  return staff ? isStaffChanged(staff, draft) : isUntold(record);
}

/** The server hasn't said yet what there is: any draft may change something. */
function isUntold(record: OrgAdminData | undefined): boolean {
  return !record?.online;
}
