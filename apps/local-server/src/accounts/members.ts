import type { Backend } from '../backend.ts';
import { changeRights } from '../organisation/past-rights.ts';
import { type Account, findAccount } from './access.ts';

export type NewAccount = Pick<Account, 'userId' | 'tenantId' | 'phone' | 'isOwner'> & {
  readonly password?: string | undefined;
};

/** Also for a former member, who comes back with the old password. */
export function openAccount({ database }: Pick<Backend, 'database'>, account: NewAccount): void {
  const { userId, tenantId, phone, isOwner, password } = account;
  database.run(
    `insert into accounts (user_id, tenant_id, phone, password, is_owner) values (?, ?, ?, ?, ?)
     on conflict (user_id) do update set phone = excluded.phone`,
    userId,
    tenantId,
    phone,
    password ?? null,
    Number(isOwner),
  );
}

export function hasColleagues({ rows }: Pick<Backend, 'rows'>, { tenantId, userId }: Account): boolean {
  return rows.selectLive('users', tenantId).some(({ id }) => id !== userId);
}

/** Takes the user out of the business. The number is free for other businesses, and known to this one. */
export function dismissUser(backend: Backend, { tenantId, userId, phone }: Account): void {
  const { rows, database } = backend;
  changeRights(backend, tenantId, () => {
    for (const assignment of rows.selectLive('user_shops', tenantId, { user_id: userId })) {
      rows.change('user_shops', assignment, { isDeleted: true });
    }
    const user = rows.get('users', tenantId, userId);
    if (user) rows.change('users', user, { isDeleted: true });
  });
  // The account stays, so that its tokens can be told why they no longer count.
  const kept = formerPhone(tenantId, phone);
  database.run('update accounts set phone = user_id where phone = ?', kept);
  database.run('update accounts set phone = ? where user_id = ?', kept, userId);
}

/** The user who last left the business with this number: what waits on his computer is in his name. */
export function findFormerMember(backend: Backend, tenantId: string, phone: string): Account | undefined {
  return findAccount(backend, 'phone', formerPhone(tenantId, phone));
}

function formerPhone(tenantId: string, phone: string): string {
  return `${tenantId} ${phone}`;
}

/** Leaves the old business, where nobody else is, for another one. */
export function leaveTenant({ rows }: Backend, { tenantId, userId }: Account): void {
  for (const { id } of rows.select('user_shops', tenantId, { user_id: userId })) {
    rows.remove('user_shops', String(id));
  }
  rows.remove('users', userId);
}

export function joinTenant(
  backend: Backend,
  userId: string,
  { tenantId, isOwner }: Pick<Account, 'tenantId' | 'isOwner'>,
): Account {
  backend.database.run(
    'update accounts set tenant_id = ?, is_owner = ? where user_id = ?',
    tenantId,
    Number(isOwner),
    userId,
  );
  const account = findAccount(backend, 'user_id', userId);
  if (!account) throw new Error(`There is no account ${userId}`);
  return account;
}
