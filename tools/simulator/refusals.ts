import type { FaultPlan } from '@marwinto/local-server';
import type { Random } from '../shop/random.ts';
import type { LineFault, LineFaultPlan } from './line.ts';

/** The range of places at which a row is refused, more than a push has of most tables. */
const MOST_ROWS = 12;

/** Tables with the odd way in which an old server refuses their rows: by a detail alone only where all rows are new. */
const REFUSED_TABLES = {
  stock_movements: 'error-detail',
  receipts: 'error-detail',
  partner_ar_flows: 'error-detail',
  settlement_allocations: 'error-detail',
  sales_orders: 'orphan',
  sales_order_details: 'conflict',
  customers: 'delete',
  suppliers: 'delete',
  products: 'conflict',
  product_skus: 'conflict',
  product_suppliers: 'conflict',
  product_sku_suppliers: 'conflict',
  colors: 'conflict',
  inventory_checks: 'orphan',
  inventory_check_details: 'conflict',
  inventory_transfers: 'conflict',
  purchase_orders: 'orphan',
  purchase_order_details: 'conflict',
  purchase_returns: 'conflict',
  sales_exchanges: 'orphan',
  payments: 'error-detail',
  expenses: 'error-detail',
} as const;

/** The faults of a bad line, and besides a share of refusals. */
export function faultsOf(random: Random, faults: FaultPlan | 0, refusals: number): LineFaultPlan {
  return (request) => {
    if (request.path.endsWith('/pull') && random.chance(refusals / 3)) {
      return { kind: 'forget-cursor', of: random.pick(['page', 'catalogue']) };
    }
    if (request.path.endsWith('/push') && random.chance(refusals)) return refusal(random);
    // The server has booked the trade, and its form is sent again.
    if (request.path.includes('/commands/retail.') && random.chance(refusals)) return { kind: 'lose-answer' };
    return faults ? faults(request) : undefined;
  };
}

/** Refuses the first pushes, and no others after them. */
export function refuseAtFirst(random: Random, times: number): LineFaultPlan {
  let left = times;
  return ({ path }) => (path.endsWith('/push') && left-- > 0 ? refusal(random) : undefined);
}

function refusal(random: Random): LineFault {
  if (random.chance(0.2)) return { kind: 'forget-bill' };
  const [table, odd] = random.pick(Object.entries(REFUSED_TABLES));
  const as = random.chance(0.3) ? odd : 'conflict';
  return { kind: 'refuse-row', table, place: random.between(0, MOST_ROWS), code: 'PERMISSION_DENIED', as };
}
