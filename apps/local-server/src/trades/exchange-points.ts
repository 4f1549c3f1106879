/*
 * Plans how many points an exchange refunds, claws back and earns, and checks booked exchanges
 * against the same plan. `planExchangePoints` works from values handed to it, while
 * `evaluateExchangePoints` gathers those values from stored rows and compares the plan with the
 * points that the customer's flows show. The check returns undefined when it has no objection and
 * a text otherwise; it writes nothing.
 */
import {
  calculateExchangePointsPlan,
  type ExchangePointsPlan,
  summarizeSaleOrderPointsFromFlows,
  summarizeSalesExchangePointsFromFlows,
} from '@marwinto/shared/finance';
import { addQuantities } from '@marwinto/shared/money';
import { resolveTenantRetailPolicySnapshot, type TenantRetailPolicySnapshot } from '@marwinto/shared/retail';
import { quoteRetailReturn, quoteRetailReturnPoints, type RetailReturnItem } from '@marwinto/shared/returns';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { loadSettings } from '../settings/handlers.ts';
import { readAssetFlows } from './assets.ts';
import { byTheRules, findObjection } from './rules.ts';
import { type Books, findReturnedSale, readSoldGoods, type SoldGoods } from './sold-goods.ts';

interface ExchangedPoints {
  /** The sale that the goods come from, as it was before this exchange. */
  readonly sold: SoldGoods | undefined;
  readonly returnedLines: readonly RetailReturnItem[];
  readonly walkIn: boolean;
  readonly outTotalAmount: number;
  readonly discountAmount: number;
}

const NO_POINTS = { pointsRefunded: 0, pointsClawedBack: 0 };

/** Plans how an exchange changes the customer's points. */
export function planExchangePoints(
  { pointsRules: rules, pointsEnabled }: TenantRetailPolicySnapshot,
  { sold, returnedLines, walkIn, outTotalAmount, discountAmount }: ExchangedPoints,
): ExchangePointsPlan {
  // Without a sale to return to, the return part is zero on both counts, and the plan rests on the
  // amounts of the exchange itself.
  return calculateExchangePointsPlan({
    rules,
    hasOriginalOrder: sold !== undefined,
    walkIn,
    effectivePointsEnabled: pointsEnabled,
    outTotalAmount,
    exchangeDiscountAmount: discountAmount,
    returnPointsPlan: sold
      ? quoteRetailReturnPoints(sold.source, returnedQuantities(sold, returnedLines))
      : NO_POINTS,
  });
}

/**
 * Adds up the returned pieces by the id of the original sale line, which is the form the points
 * quote takes.
 */
function returnedQuantities(
  { source }: SoldGoods,
  lines: readonly RetailReturnItem[],
): ReadonlyMap<string, number> {
  const quantities = new Map<string, number>();
  for (const { original, quantity } of byTheRules(() => quoteRetailReturn(source, lines))) {
    // The quote may name the same original line more than once. Quantities of 2 and 1 for one line
    // must give 3, where a plain `set` would leave 1.
    quantities.set(original.id, addQuantities(quantities.get(original.id) ?? 0, quantity));
  }
  return quantities;
}

/** Finds a fault in the points of a booked exchange. Without points on it or on its sale there is nothing to check. */
export function evaluateExchangePoints(books: Books, exchange: SyncRecord): string | undefined {
  const { backend, tenantId, shopId } = books;
  const billNo = String(exchange.billNo);
  const customerId = String(exchange.customerId);
  const flows = readAssetFlows(backend, { tenantId, shopId, customerId });
  const moved = summarizeSalesExchangePointsFromFlows(flows, billNo);
  const sale = findReturnedSale(books, exchange);
  const ofSale = sale ? summarizeSaleOrderPointsFromFlows(flows, String(sale.billNo)) : {};
  // The sale's points are looked at too: if it earned 50 and the exchange moved none, the check
  // must go on, since a missing clawback would otherwise pass. Without a sale, the empty object
  // adds no values and the exchange's own points decide.
  if ([moved, ofSale].flatMap(Object.values).every((points) => points === 0)) return undefined;

  // The policy is loaded at the time of the check, so a booking is measured against the settings
  // as they stand then, not as they were when it was made.
  return findObjection(() => {
    const plan: ExchangePointsPlan = planExchangePoints(
      resolveTenantRetailPolicySnapshot(loadSettings(backend, tenantId)),
      {
        sold: sale && readSoldGoods(books, sale, customerId, billNo),
        returnedLines: backend.rows.selectLive('sales_exchange_return_details', tenantId, {
          bill_no: billNo,
          is_latest: 1,
        }),
        walkIn: isDefaultCustomerByRecord(backend.rows.get('customers', tenantId, customerId)),
        outTotalAmount: Number(exchange.outTotalAmount),
        discountAmount: Number(exchange.discountAmount),
      },
    );
    // The three figures must each match exactly. A plan that claws back 10 where the flows show 8
    // is an objection, even if refund and earnings agree.
    const isAsPlanned =
      plan.pointsRefunded === moved.pointsRefunded &&
      plan.pointsClawedBack === moved.pointsClawedBack &&
      plan.pointsEarned === moved.pointsEarned;
    return isAsPlanned ? undefined : '退换货积分与当前规则不一致';
  });
}
