import type { Database } from '@marwinto/object-store';
import {
  DELETED_SUPPLIER_PREFIX,
  formatPartnerDisplayName,
  SUPPLIER_DELETION,
} from '@marwinto/shared/statements';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  fetchPartnerAccountProjectionReadiness,
  type PartnerAccountScope,
  queryPartnerAccountBalance,
} from './partner-accounts.ts';

/*
 * Nobody can be deleted while something is open between him and the shop, but it may come back: a receipt of his is
 * voided, or another till had sold to him before it heard of the deletion. Until that is settled he can be found.
 */

/** A supplier who was deleted has lost his name, but his bills still have it, and so does the entry of his deletion. */
export const SUPPLIER_NAME = `case when s.name glob '${DELETED_SUPPLIER_PREFIX}*' then coalesce((
  select o.supplier_name from purchase_orders o where o.supplier_id = s.id and +o.tenant_id = s.tenant_id
  order by o.bill_date desc limit 1
), (
  select substr(json_extract(l.changes, '$._remark'), ${SUPPLIER_DELETION.length + 1}) from operation_logs l
  where l.resource_id = s.id and l.action = 'delete_supplier' limit 1
), '未知供应商') else s.name end`;

const PARTNERS: Readonly<Record<PartnerType, { readonly table: string; readonly name: string }>> = {
  customer: { table: 'customers', name: 's.name' },
  supplier: { table: 'suppliers', name: SUPPLIER_NAME },
};

export interface AccountHolder {
  readonly id: string;
  readonly name: string;
}

/** Of suppliers who were deleted as well. */
export function readSupplierNames(
  { storage }: Database,
  supplierIds: readonly string[],
): readonly AccountHolder[] {
  return storage.all(
    `select s.id, ${SUPPLIER_NAME} as name from suppliers s where s.id in (select value from json_each(?))`,
    [JSON.stringify(supplierIds)],
  );
}

/** The customer or supplier, unless he was deleted and nothing is open. */
export function findAccountHolder(
  database: Database,
  account: PartnerAccountScope & { readonly partnerId: string },
): AccountHolder | undefined {
  const { tenantId, partnerType, partnerId } = account;
  const { table, name } = PARTNERS[partnerType];
  const partner = database.storage.first<AccountHolder & { readonly isDeleted: 0 | 1 }>(
    `select s.id, ${name} as name, s.is_deleted as isDeleted from ${table} s where s.id = ? and +s.tenant_id = ?`,
    [partnerId.trim(), tenantId],
  );
  if (!partner) return undefined;
  const isGone = partner.isDeleted === 1 && queryPartnerAccountBalance(database, account) === 0;
  return isGone ? undefined : partner;
}

export interface ReopenedAccount extends AccountHolder {
  readonly balance: number;
}

/** Who was deleted, and owes the shop or is owed again. The names say that they were. */
export function readReopenedAccounts(
  database: Database,
  { tenantId, shopId, partnerType }: PartnerAccountScope & { readonly shopId: string },
): readonly ReopenedAccount[] {
  if (!fetchPartnerAccountProjectionReadiness(database, tenantId).useProjectionTable) return [];
  const { table, name } = PARTNERS[partnerType];
  const accounts = database.storage.all<ReopenedAccount>(
    `select s.id, ${name} as name, b.balance from partner_account_balances b
    cross join ${table} s on s.id = b.partner_id and +s.is_deleted = 1
    where b.tenant_id = ? and b.shop_id = ? and b.partner_type = ? and b.balance <> 0 order by b.balance desc`,
    [tenantId, shopId, partnerType],
  );
  return accounts.map((account) => ({ ...account, name: formatPartnerDisplayName(account.name, true) }));
}
