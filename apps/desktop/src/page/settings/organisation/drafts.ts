import { permissionsDominate } from '@marwinto/shared/access';
import type { OrgAdminData, ShopRole } from '@marwinto/shared/bridge';
import { changesSince } from '../../state/index.ts';

export type Staff = OrgAdminData['staff'][number];
export type Role = OrgAdminData['roles'][number];

/** The changes to a member of the staff. */
export interface StaffDraft {
  readonly name?: string | undefined;
  /** The role in a shop; null takes the shop away. */
  readonly posts: Readonly<Record<string, string | null>>;
  readonly defaultShopId?: string | undefined;
}

/** The changes to a role, or all of a new one. */
export interface RoleDraft {
  readonly name?: string | undefined;
  readonly description?: string | undefined;
  readonly rights: Readonly<Record<string, boolean>>;
}

/** Among the drafts of roles, the one of a role that isn't there yet. */
export const NEW_ROLE = 'new';
export const EMPTY_ROLE: Role = {
  id: NEW_ROLE,
  tenantId: '',
  name: '',
  permissions: [],
  isSystem: false,
  isDeleted: false,
};

export const NO_STAFF_DRAFT: StaffDraft = { posts: {} };
export const NO_ROLE_DRAFT: RoleDraft = { rights: {} };

/** The role with the fewest rights, which a new post starts with, so that nobody gets more rights by chance. */
export function leastRole(roles: readonly Role[]): Role | undefined {
  return roles.toSorted((left, right) => left.permissions.length - right.permissions.length)[0];
}

/** The shops of a member after the changes, with the role in each. One of them is the shop to begin in. */
export function resolveShopRoles({ shops }: Pick<Staff, 'shops'>, draft: StaffDraft): readonly ShopRole[] {
  const { posts, defaultShopId } = draft;
  const kept = shops.map(({ id, role, isDefault }) => ({ shopId: id, roleId: role.id, isDefault }));
  const added = Object.keys(posts).filter((shopId) => !kept.some((post) => post.shopId === shopId));
  const all = [...kept, ...added.map((shopId) => ({ shopId, roleId: '', isDefault: false }))].flatMap(
    (post) => {
      const roleId = posts[post.shopId];
      return roleId === null ? [] : [{ ...post, roleId: roleId ?? post.roleId }];
    },
  );
  const first =
    all.find(({ shopId }) => shopId === defaultShopId) ?? all.find(({ isDefault }) => isDefault) ?? all[0];
  return all.map((post) => ({ ...post, isDefault: post === first }));
}

/** Whether a change takes something from somebody that he may have used since his till last had a network. */
export function takesRights(
  { shops }: Pick<Staff, 'shops'>,
  next: readonly ShopRole[],
  roles: readonly Role[],
): boolean {
  return shops.some(({ id, role }) => {
    const post = next.find(({ shopId }) => shopId === id);
    const granted = roles.find((each) => each.id === post?.roleId)?.permissions ?? [];
    return !post || (post.roleId !== role.id && !permissionsDominate(granted, role.permissions));
  });
}

export function resolvePermissions(
  { permissions }: Pick<Role, 'permissions'>,
  { rights }: RoleDraft,
): readonly string[] {
  const granted = Object.keys(rights).filter((code) => rights[code] && !permissions.includes(code));
  return [...permissions.filter((code) => rights[code] !== false), ...granted];
}

/** How many things of a role are changed. */
export function countRoleChanges(role: Role, draft: RoleDraft): number {
  const texts = [
    (draft.name ?? role.name) !== role.name,
    (draft.description ?? role.description ?? '') !== (role.description ?? ''),
  ];
  const rights = Object.entries(draft.rights).map(([code, is]) => role.permissions.includes(code) !== is);
  return [...texts, ...rights].filter(Boolean).length;
}

export function isStaffChanged(staff: Staff, draft: StaffDraft): boolean {
  return (draft.name?.trim() ?? staff.name) !== staff.name || isPostChanged(staff, draft);
}

export function isPostChanged(staff: Staff, draft: StaffDraft): boolean {
  const textOf = (posts: readonly ShopRole[]) => JSON.stringify(posts);
  return textOf(resolveShopRoles(staff, draft)) !== textOf(resolveShopRoles(staff, NO_STAFF_DRAFT));
}

/** The changes to a role that were made after the given ones had been sent. */
export function roleChangesSince(sent: RoleDraft, now: RoleDraft = NO_ROLE_DRAFT): RoleDraft {
  return { ...changesSince(sent, now), rights: changesSince(sent.rights, now.rights) };
}

export function staffChangesSince(sent: StaffDraft, now: StaffDraft = NO_STAFF_DRAFT): StaffDraft {
  return { ...changesSince(sent, now), posts: changesSince(sent.posts, now.posts) };
}
