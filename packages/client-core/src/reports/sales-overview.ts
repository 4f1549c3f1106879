/*
 * Turns the summed sales documents of a period into the sales overview and the analysis of
 * returns. One call sums orders, goods handed out in exchanges and goods taken back; both halves
 * of the report are built from these same sums, so they can't drift apart. Amounts stay in cents
 * and quantities in ticks until they are put into the result.
 */
import type { Database } from '@marwinto/object-store';
import type { ReturnAnalysis } from '@marwinto/shared/bridge';
import { centsToUnit, quantityFromTicks, safeDivide } from '@marwinto/shared/money';
import { buildSalesOverviewFromCents, type SalesOverview } from '@marwinto/shared/reports';
import {
  DEFAULT_BASE_UNIT,
  formatUnifiedQuantityTotal,
  resolveUnifiedQuantityTotalUnit,
} from '@marwinto/shared/units';
import { readDefaultBaseUnit } from '../reads/index.ts';
import {
  type DocumentScope,
  describeMismatch,
  type FamilySums,
  sumAllDocuments,
  unitItemsOf,
} from './document-sums.ts';

export interface SalesOverviewOfPeriod extends SalesOverview {
  /** Stands in place of the bare quantity where that would hide the unit. */
  readonly weighedQuantityText?: string;
  /** Names a document that doesn't add up. */
  readonly doubt?: string;
}

export interface SalesReport {
  /** The sales less the returned goods. */
  readonly overview: SalesOverviewOfPeriod;
  readonly returns: ReturnAnalysis;
}

export function readSalesReport(database: Database, scope: DocumentScope): SalesReport {
  // A document that doesn't add up doesn't stop this report. Its mismatch is carried along and
  // ends up as the doubt in the overview.
  const { sums, mismatch } = sumAllDocuments(database, 'sales', scope);
  const { order, out, return: returned } = sums;
  const overview = buildSalesOverviewFromCents({
    orderCount: order.documents,
    orderRevenueCents: order.revenueCents,
    exchangeRevenueCents: out.revenueCents,
    orderQuantityTicks: order.quantityTicks,
    outQuantityTicks: out.quantityTicks,
    returnQuantityTicks: returned.quantityTicks,
    orderCogsCents: order.cogsCents,
    outCogsCents: out.cogsCents,
    returnCogsCents: returned.cogsCents,
  });
  // Returned goods are passed too, because their unit also bears on whether a bare total can be
  // understood.
  const weighedQuantityText = formatTotalWithUnit(
    overview.totalQuantity,
    [order, out, returned],
    readDefaultBaseUnit(scope.tenantId),
  );
  // Goods handed out in an exchange count as sold, and returns are not taken off. With 10 from
  // orders, 2 from exchanges and 3 returned, the rate is 3 / 12 = 0.25; with nothing sold it is 0,
  // even if something came back.
  const soldTicks = order.quantityTicks + out.quantityTicks;
  // The optional texts are spread in only when they exist, so otherwise their keys are absent. The
  // net amount is taken from the overview instead of being worked out again.
  return {
    overview: {
      ...overview,
      ...(weighedQuantityText && { weighedQuantityText }),
      ...(mismatch && { doubt: describeMismatch(mismatch) }),
    },
    returns: {
      grossSalesQuantity: quantityFromTicks(soldTicks),
      grossSalesAmount: centsToUnit(order.grossCents + out.grossCents),
      discountAmount: centsToUnit(order.discountCents + out.discountCents),
      netAmount: overview.salesAmount,
      returnQuantity: quantityFromTicks(returned.quantityTicks),
      returnAmount: centsToUnit(returned.grossCents),
      returnRate: soldTicks > 0 ? safeDivide(returned.quantityTicks, soldTicks, 4) : 0,
      returnOrderCount: returned.documentsWithLines,
    },
  };
}

/** Undefined when everything counts in the common unit. */
function formatTotalWithUnit(
  quantity: number,
  families: readonly FamilySums[],
  defaultUnit: string,
): string | undefined {
  const unit = resolveUnifiedQuantityTotalUnit(families.flatMap(unitItemsOf), defaultUnit);
  if (!unit) return undefined;
  // The bare number is enough only if the goods and the tenant's default both use the common unit.
  // A tenant with another default unit gets the text even for counted goods.
  const isCommon =
    unit.kind === 'discrete' && unit.unitName === DEFAULT_BASE_UNIT && defaultUnit === DEFAULT_BASE_UNIT;
  return isCommon ? undefined : formatUnifiedQuantityTotal({ quantity, unit }, { spaced: false });
}
