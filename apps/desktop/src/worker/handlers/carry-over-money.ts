import { createLogger } from '@marwinto/client-core/diagnostics';
import { carryOverSettlements, type Succession } from '@marwinto/client-core/finance';
import type { CatalogScope } from '@marwinto/shared/bridge';
import type { HandlerDeps } from './family.ts';

const log = createLogger('CarryOver');

/** What a voided bill was paid with later goes on to the one that has just taken its place. */
export async function carryOverMoney(
  { runtime }: Pick<HandlerDeps, 'runtime'>,
  { tenantId, shopId, userId: operatedBy, permissions }: CatalogScope,
  table: Succession['table'],
  from: string | undefined,
  to: string,
): Promise<void> {
  if (!from) return;
  try {
    await carryOverSettlements(runtime, { tenantId, shopId, operatedBy, permissions, table, from, to });
  } catch (error) {
    // The bill is booked, and the money stays to its partner's credit, where anybody may allocate it.
    log.warn('Money of a voided bill could not be carried over', { from, to, error });
  }
}
