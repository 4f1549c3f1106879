import type { Database } from '@marwinto/object-store';
import { buildPartnerArBalanceCentsSql, partnerArBalanceFromCents } from '@marwinto/shared/finance';
import { safeAdd, yuanText } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { Shop, ValidationError } from '../database/index.ts';
import { queryCustomerAssetBalance } from '../reads/index.ts';

interface Partner {
  readonly id: string;
  readonly tenantId: string;
  readonly name: string;
}

interface OpenAmount {
  readonly shopId: string;
  readonly amount: number;
}

/** Throws while something is open with a partner: a deleted one could not pay, or be paid. Names the other shops. */
export function assertNothingOpen(
  database: Database,
  partnerType: PartnerType,
  partner: Partner,
  ownShopId: string | undefined,
): void {
  // The shops are judged one by one: what one owes him doesn't pay what he owes another.
  const open = [
    ...readDebts(database, partnerType, partner),
    ...(partnerType === 'customer' ? readStoredValues(database, partner) : []),
  ].filter(({ amount }) => amount !== 0);
  if (open.length === 0) return;
  const shopIds = [...new Set(open.map(({ shopId }) => shopId))];
  const names = shopIds.map((id) => database.collection(Shop).findRow(id)?.name || '其他门店');
  const place = shopIds.every((id) => id === ownShopId) ? '' : `在${names.join('、')}`;
  const amount = yuanText(safeAdd(...open.map((each) => each.amount)));
  throw new ValidationError(`${partner.name}${place}还有未结清的往来 ${amount}，结清后才能删除`);
}

function readDebts({ storage }: Database, partnerType: PartnerType, { tenantId, id }: Partner): OpenAmount[] {
  const balances = storage.all<{ shopId: string; cents: number }>(
    `select shop_id as shopId, ${buildPartnerArBalanceCentsSql('amount')} as cents from partner_ar_flows
    where tenant_id = ? and partner_type = ? and partner_id = ? and +is_deleted = 0 group by shop_id`,
    [tenantId, partnerType, id],
  );
  return balances.map(({ shopId, cents }) => ({
    shopId,
    amount: Math.abs(partnerArBalanceFromCents(cents, partnerType)),
  }));
}

function readStoredValues(database: Database, { tenantId, id }: Partner): OpenAmount[] {
  const shops = database.storage.all<{ shopId: string }>(
    'select distinct shop_id as shopId from customer_asset_flows where tenant_id = ? and customer_id = ?',
    [tenantId, id],
  );
  return shops.map(({ shopId }) => ({
    shopId,
    amount: queryCustomerAssetBalance(database, tenantId, shopId, id, 'stored_value'),
  }));
}
