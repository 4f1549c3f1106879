/*
 * Sums up the purchases of a period from totals per document family. A document that doesn't add
 * up doesn't stop the overview: the mismatch is described in the result as a doubt.
 * formatTradedQuantity words a quantity with its units for any set of families.
 */
import type { Database } from '@marwinto/object-store';
import type { PurchaseOverview } from '@marwinto/shared/bridge';
import { centsToUnit, quantityFromTicks } from '@marwinto/shared/money';
import { DEFAULT_BASE_UNIT, formatDocumentQuantityTotal } from '@marwinto/shared/units';
import { readDefaultBaseUnit } from '../reads/index.ts';
import {
  type DocumentScope,
  describeMismatch,
  type FamilySums,
  sumAllDocuments,
  unitItemsOf,
} from './document-sums.ts';

/** The purchases of a period, less the goods that went back. */
export function getPurchaseOverview(database: Database, scope: DocumentScope): PurchaseOverview {
  const { sums, mismatch } = sumAllDocuments(database, 'purchases', scope);
  const { order, return: returned } = sums;
  // Ticks of returns carry no minus sign, so they are subtracted: 10 bought and 3 sent back make
  // 7.
  const purchaseQuantity = quantityFromTicks(order.quantityTicks - returned.quantityTicks);
  const weighedQuantityText = formatTradedQuantity(scope.tenantId, purchaseQuantity, [order, returned]);
  // The revenue of returns is added rather than subtracted, so it has to come with its own sign;
  // returnAmount uses the gross sum instead.
  return {
    purchaseAmount: centsToUnit(order.revenueCents + returned.revenueCents),
    purchaseQuantity,
    returnAmount: centsToUnit(returned.grossCents),
    orderCount: order.documents,
    ...(weighedQuantityText && { weighedQuantityText }),
    ...(mismatch && { doubt: describeMismatch(mismatch) }),
  };
}

/** Undefined when the bare quantity is enough. */
export function formatTradedQuantity(
  tenantId: string,
  quantity: number,
  families: readonly FamilySums[],
): string | undefined {
  const isCommonDefault = readDefaultBaseUnit(tenantId) === DEFAULT_BASE_UNIT;
  return formatDocumentQuantityTotal(
    families.flatMap((sums) => shownUnitsOf(sums, isCommonDefault)),
    quantity,
  );
}

/** Pieces whose unit nobody has named are shown without one. */
function shownUnitsOf(sums: FamilySums, isCommonDefault: boolean) {
  const items = unitItemsOf(sums);
  // The unit is removed only if the tenant's default is the common one and the sums contain no
  // unit of their own.
  return isCommonDefault && !sums.hasOwnUnit ? items.map(({ baseUnitName: _, ...item }) => item) : items;
}
