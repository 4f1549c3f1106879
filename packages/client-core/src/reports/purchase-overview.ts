import type { Database } from '@marwinto/object-store';
import type { PurchaseOverview } from '@marwinto/shared/bridge';
import { centsToUnit, quantityFromTicks } from '@marwinto/shared/money';
import { DEFAULT_BASE_UNIT, formatDocumentQuantityTotal } from '@marwinto/shared/units';
import { readDefaultBaseUnit } from '../reads/index.ts';
import { type DocumentScope, type FamilySums, sumDocuments, unitItemsOf } from './document-sums.ts';

/** What was bought less what went back. Documents that don't add up make it fail. */
export function getPurchaseOverview(database: Database, scope: DocumentScope): PurchaseOverview {
  const { order, return: returned } = sumDocuments(database, 'purchases', scope);
  const purchaseQuantity = quantityFromTicks(order.quantityTicks - returned.quantityTicks);
  const isCommonDefault = readDefaultBaseUnit(scope.tenantId) === DEFAULT_BASE_UNIT;
  const weighedQuantityText = formatDocumentQuantityTotal(
    [order, returned].flatMap((sums) => shownUnitsOf(sums, isCommonDefault)),
    purchaseQuantity,
  );
  return {
    purchaseAmount: centsToUnit(order.revenueCents + returned.revenueCents),
    purchaseQuantity,
    returnAmount: centsToUnit(returned.grossCents),
    orderCount: order.documents,
    ...(weighedQuantityText && { weighedQuantityText }),
  };
}

/** Pieces whose unit nobody has named are shown without one. */
function shownUnitsOf(sums: FamilySums, isCommonDefault: boolean) {
  const items = unitItemsOf(sums);
  return isCommonDefault && !sums.hasOwnUnit ? items.map(({ baseUnitName: _, ...item }) => item) : items;
}
