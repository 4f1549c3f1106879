import type { Database } from '@marwinto/object-store';
import { sqlRoundHalfUpCents } from '@marwinto/shared/money';
import {
  DELETED_SUPPLIER_PREFIX,
  formatPartnerDisplayName,
  SUPPLIER_DELETION,
} from '@marwinto/shared/statements';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { queryCustomerAssetBalancesByCustomerIds } from './customer-assets.ts';
import {
  fetchPartnerAccountProjectionReadiness,
  type PartnerAccountScope,
  queryPartnerAccountBalance,
} from './partner-accounts.ts';

/*
 * A partner can't be deleted while something is open with him, but it may come back: a receipt of his is voided, or
 * another till had sold to him before it heard of the deletion. Until that is settled he can be found.
 */

/** The name of a supplier. A deleted one has lost it, but his bills and the log of his deletion still have it. */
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

/** The names of suppliers, deleted ones included. */
export function readSupplierNames(
  { storage }: Database,
  supplierIds: readonly string[],
): readonly AccountHolder[] {
  return storage.all(
    `select s.id, ${SUPPLIER_NAME} as name from suppliers s where s.id in (select value from json_each(?))`,
    [JSON.stringify(supplierIds)],
  );
}

type Partner = Pick<PartnerAccountScope, 'tenantId' | 'partnerType'> & { readonly partnerId: string };

/** The customer or supplier, even if he was deleted. */
export function findPartner(
  { storage }: Database,
  { tenantId, partnerType, partnerId }: Partner,
): (AccountHolder & { readonly isDeleted: 0 | 1 }) | null {
  const { table, name } = PARTNERS[partnerType];
  return storage.first(
    `select s.id, ${name} as name, s.is_deleted as isDeleted from ${table} s where s.id = ? and +s.tenant_id = ?`,
    [partnerId.trim(), tenantId],
  );
}

/** The customer or supplier, unless he was deleted and nothing is open. */
export function findAccountHolder(
  database: Database,
  account: PartnerAccountScope & Partner,
): AccountHolder | undefined {
  const partner = findPartner(database, account);
  if (!partner) return undefined;
  const isGone = partner.isDeleted === 1 && queryPartnerAccountBalance(database, account) === 0;
  return isGone ? undefined : partner;
}

export interface ReopenedAccount extends AccountHolder {
  readonly balance: number;
  /** The stored value, which only customers have. */
  readonly storedValue: number;
}

/** The deleted partners who owe the shop, are owed or have stored value again. Their names say that they were deleted. */
export function readReopenedAccounts(
  database: Database,
  { tenantId, shopId, partnerType }: PartnerAccountScope & { readonly shopId: string },
): readonly ReopenedAccount[] {
  if (!fetchPartnerAccountProjectionReadiness(database, tenantId).useProjectionTable) return [];
  const { table, name } = PARTNERS[partnerType];
  const storedValues =
    partnerType === 'customer'
      ? readReturnedStoredValues(database, tenantId, shopId)
      : new Map<string, number>();
  const accounts = database.storage.all<Omit<ReopenedAccount, 'storedValue'>>(
    `select s.id, ${name} as name, sum(open.balance) as balance from (
      select partner_id as id, balance from partner_account_balances
      where tenant_id = ? and shop_id = ? and partner_type = ? and balance <> 0
      union all select value, 0 from json_each(?)
    ) open cross join ${table} s on s.id = open.id and +s.is_deleted = 1
    group by s.id order by balance desc`,
    [tenantId, shopId, partnerType, JSON.stringify([...storedValues.keys()])],
  );
  return accounts.map(({ id, name, balance }) => ({
    id,
    balance,
    name: formatPartnerDisplayName(name, true),
    storedValue: storedValues.get(id) ?? 0,
  }));
}

/** The stored value that deleted customers have in the shop. */
function readReturnedStoredValues(
  database: Database,
  tenantId: string,
  shopId: string,
): ReadonlyMap<string, number> {
  // Few customers are deleted, which the planner can't know.
  const customers = database.storage.all<{ readonly id: string }>(
    `select c.id from customers c where c.tenant_id = ? and unlikely(c.is_deleted = 1) and 0 <> (
      select sum(${sqlRoundHalfUpCents('f.delta')}) from customer_asset_flows f
      where f.tenant_id = c.tenant_id and f.shop_id = ? and f.customer_id = c.id
        and f.asset_type = 'stored_value' and f.is_deleted = 0
    )`,
    [tenantId, shopId],
  );
  const ids = customers.map(({ id }) => id);
  const balances = queryCustomerAssetBalancesByCustomerIds(database, tenantId, shopId, ids, 'stored_value');
  return new Map(Array.from(balances, ([id, assets]) => [id, assets.stored_value]));
}
