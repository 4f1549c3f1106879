import { permissionsDominate } from '@marwinto/shared/access';
import { listShops } from '../accounts/access.ts';
import type { Backend } from '../backend.ts';

/** What somebody could do in a shop until he lost some of it. */
export interface PastRights {
  readonly permissions: readonly string[];
  readonly until: number;
}

/** As long as a till repeats what it couldn't upload. */
export const KEPT_MS = 7 * 24 * 60 * 60 * 1000;

/** Remembers the rights that the change takes from somebody: what he did by them may still be on its way. */
export function changeRights<Result>(backend: Backend, tenantId: string, change: () => Result): Result {
  const { database, now } = backend;
  const before = readRights(backend, tenantId);
  const result = change();
  const after = readRights(backend, tenantId);
  for (const [key, { userId, shopId, permissions }] of before) {
    if (permissionsDominate(after.get(key)?.permissions ?? [], permissions)) continue;
    database.run(
      'insert into past_rights (user_id, shop_id, permissions, until) values (?, ?, ?, ?)',
      userId,
      shopId,
      JSON.stringify(permissions),
      now(),
    );
  }
  database.run('delete from past_rights where until < ?', now() - KEPT_MS);
  return result;
}

export function listPastRights(
  { database, now }: Backend,
  userId: string,
  shopId: string,
): readonly PastRights[] {
  const sql = 'select permissions, until from past_rights where user_id = ? and shop_id = ? and until >= ?';
  return database.all(sql, userId, shopId, now() - KEPT_MS).map(({ permissions, until }) => ({
    permissions: JSON.parse(String(permissions)),
    until: Number(until),
  }));
}

function readRights(backend: Backend, tenantId: string) {
  const staff = backend.rows.selectLive('users', tenantId);
  const rights = staff.flatMap(({ id, status }) => {
    if (status !== 'active') return [];
    const userId = String(id);
    return listShops(backend, { userId, tenantId }).map(({ id: shopId, role: { permissions } }) => {
      return [`${userId} ${shopId}`, { userId, shopId, permissions }] as const;
    });
  });
  return new Map(rights);
}
