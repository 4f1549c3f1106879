import type { Database } from '@marwinto/object-store';
import {
  buildPartnerArBalanceCentsSql,
  calculateAssetBalance,
  partnerArBalanceFromCents,
} from '@marwinto/shared/finance';
import { formatCurrencyFixed, safeAdd } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { ValidationError } from '../database/index.ts';
import { loadScopedCustomerAssetFlows } from '../reads/index.ts';

interface Partner {
  readonly id: string;
  readonly tenantId: string;
  readonly name: string;
}

/** From a partner who is gone nobody could collect, and nobody would pay him. */
export function assertNothingOpen(database: Database, partnerType: PartnerType, partner: Partner): void {
  const open = safeAdd(
    ...readDebts(database, partnerType, partner),
    partnerType === 'customer' ? readStoredValue(database, partner) : 0,
  );
  if (open === 0) return;
  const amount = formatCurrencyFixed(open, { grouping: true });
  throw new ValidationError(`${partner.name}还有未结清的往来 ${amount}，结清后才能删除`);
}

/** One for each shop: what one shop owes him doesn't pay what he owes another. */
function readDebts({ storage }: Database, partnerType: PartnerType, { tenantId, id }: Partner): number[] {
  const balances = storage.all<{ cents: number }>(
    `select ${buildPartnerArBalanceCentsSql('amount')} as cents from partner_ar_flows
    where tenant_id = ? and partner_type = ? and partner_id = ? and +is_deleted = 0 group by shop_id`,
    [tenantId, partnerType, id],
  );
  return balances.map(({ cents }) => Math.abs(partnerArBalanceFromCents(cents, partnerType)));
}

function readStoredValue(database: Database, { tenantId, id }: Partner): number {
  return calculateAssetBalance(
    loadScopedCustomerAssetFlows(database, tenantId, id, undefined, 'stored_value'),
    'stored_value',
  );
}
