import type { AuthShopDto, AuthUserDto } from '@marwinto/shared/server-api';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { Backend } from '../backend.ts';

export interface Account {
  readonly userId: string;
  readonly tenantId: string;
  readonly phone: string;
  readonly hasPassword: boolean;
  readonly isOwner: boolean;
}

/** The user who sends a request, as stored here. Rights follow from this record, never from what the request says. */
export interface SignedInUser extends Account {
  readonly name: string;
  /** The digest of the token. */
  readonly session: string;
}

export const EVERYTHING: readonly string[] = ['*'];

const ACCOUNT_COLUMNS = 'user_id, tenant_id, phone, password is not null as has_password, is_owner';

export function findAccount(
  { database }: Pick<Backend, 'database'>,
  by: 'user_id' | 'phone',
  value: string,
): Account | undefined {
  const row = database.get(`select ${ACCOUNT_COLUMNS} from accounts where ${by} = ?`, value);
  return (
    row && {
      userId: String(row.user_id),
      tenantId: String(row.tenant_id),
      phone: String(row.phone),
      hasPassword: row.has_password === 1,
      isOwner: row.is_owner === 1,
    }
  );
}

export function findOwner(backend: Pick<Backend, 'database'>, tenantId: string): Account | undefined {
  const row = backend.database.get('select user_id from accounts where tenant_id = ? and is_owner', tenantId);
  return row && findAccount(backend, 'user_id', String(row.user_id));
}

/** The shops in which the user has a role, the default one first. */
export function listShops(
  { rows }: Pick<Backend, 'rows'>,
  { userId, tenantId }: Pick<Account, 'userId' | 'tenantId'>,
): AuthShopDto[] {
  return rows
    .selectLive('user_shops', tenantId, { user_id: userId })
    .flatMap((assignment) => {
      const shop = rows.get('shops', tenantId, assignment.shopId);
      const role = rows.get('roles', tenantId, assignment.roleId);
      if (!shop || shop.isDeleted || shop.status !== 'active' || !role || role.isDeleted) return [];
      return [
        {
          id: String(shop.id),
          name: String(shop.name),
          tenantId,
          isDefault: assignment.isDefault === true,
          role: { id: String(role.id), name: String(role.name), permissions: permissionsOf(role) },
        },
      ];
    })
    .sort((left, right) => Number(right.isDefault) - Number(left.isDefault));
}

export function permissionsOf({ permissions }: SyncRecord): string[] {
  const codes: unknown = JSON.parse(String(permissions || '[]'));
  return Array.isArray(codes) ? codes.filter((code) => typeof code === 'string') : [];
}

/** The user's rights in one of the user's shops. */
export function permissionsIn({ isOwner }: Pick<Account, 'isOwner'>, shop: AuthShopDto): readonly string[] {
  return isOwner ? EVERYTHING : shop.role.permissions;
}

export function describeUser(backend: Backend, account: Account): AuthUserDto {
  const { userId, tenantId, phone, isOwner } = account;
  const shops = listShops(backend, account);
  const name = String(backend.rows.get('users', tenantId, userId)?.name ?? phone);
  return {
    id: userId,
    username: phone,
    name,
    phone,
    isSuperAdmin: isOwner,
    tenantId,
    // A user without a shop gets an id that belongs to no shop.
    shopId: shops[0]?.id ?? NO_SHOP,
    shops,
  };
}

const NO_SHOP = '00000000-0000-4000-8000-000000000000';
