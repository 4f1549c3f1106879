/*
 * Sends goods back to a supplier in two steps. Reading finds the goods, what they cost, and the
 * orders whose debt the return settles; writing turns that into a header, lines, stock movements,
 * a money flow and credit allocations in the caller's transaction. Two values run side by side:
 * stock goes down by the cost of the goods, while the money and the credit follow the amount
 * agreed for the return.
 */
import { type Database, generateId, type Model } from '@marwinto/object-store';
import { buildLineCostWriteFields } from '@marwinto/shared/cost';
import {
  calculatePurchaseTotals,
  DOCUMENT_PARTNER_LINKS,
  preparePurchaseReturnEventData,
} from '@marwinto/shared/documents';
import { getAllocatablePurchaseReturnCredit } from '@marwinto/shared/finance';
import { lineAmountFromItem } from '@marwinto/shared/money';
import { buildPackDetailFieldsForProduct } from '@marwinto/shared/pricing';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { StockWriteCostPolicyService } from '../cost/index.ts';
import {
  type DbTransaction,
  findOptionalById,
  PurchaseOrder,
  type PurchaseReturn,
} from '../database/index.ts';
import {
  assertActivePartner,
  buildDocumentLineSnapshotCore,
  type EventStore,
  prepareStockMovementOp,
} from '../documents/index.ts';
import {
  buildSupplierReturnCreditAllocationOps,
  type MoneyFlowService,
  type ReturnCreditAllocationItem,
  readSupplierReturnCreditAllocations,
} from '../finance/index.ts';
import type { ProductAggregate } from '../products/index.ts';
import type { CartItem, MaterializedItem } from '../sku-materialisation/index.ts';
import type { PurchaseDocumentParams } from './create-order.ts';
import { purchaseReturnDetailEvents, purchaseReturnEvents } from './event-fields.ts';

export interface PurchaseReturnDependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly money: Pick<MoneyFlowService, 'purchaseReturnMoneyFlow'>;
  readonly products: Pick<ProductAggregate, 'ensureSkuEntities'>;
  readonly costPolicy: Pick<
    StockWriteCostPolicyService,
    'getBatchFallbackUnitCosts' | 'applyMaterializedBaselines'
  >;
}

export interface PurchaseReturnParams extends PurchaseDocumentParams {
  readonly items: readonly CartItem[];
  readonly totalAmount: number;
  /** The order that the goods came with: its unpaid amount is settled first. */
  readonly originalOrderId?: string | undefined;
  /** The supplier of that order. */
  readonly sourceSupplierId?: string | undefined;
  readonly reason?: string | undefined;
}

/**
 * Carries the findings from readReturnedGoods to writeReturn. The costs are per piece and keyed by
 * SKU business id, and a SKU may be missing from them.
 */
interface ReturnedGoods {
  readonly items: readonly MaterializedItem[];
  readonly costs: ReadonlyMap<string, number>;
  readonly credited: readonly ReturnCreditAllocationItem[];
}

/** Finds the goods that go back, their cost, and the orders that the return settles. */
export async function readReturnedGoods(
  dependencies: PurchaseReturnDependencies,
  params: PurchaseReturnParams,
  tx: DbTransaction,
): Promise<ReturnedGoods> {
  const { database, products, costPolicy } = dependencies;
  const { tenantId, shopId, billNo, supplierId, supplierName, originalOrderId, totalAmount } = params;
  const link = DOCUMENT_PARTNER_LINKS.purchase_returns;
  assertActivePartner({ database, tenantId, link, partnerId: supplierId, partnerName: supplierName });

  // The transaction is needed even in this reading step, because looking up the goods may have to
  // create SKU entities.
  const context = { tenantId, shopId, scene: 'purchaseReturn', tx } as const;
  const { items } = await products.ensureSkuEntities(params.items, context);
  const skuBusinessIds = items.map(({ skuBusinessId }) => skuBusinessId);
  // Costs are asked for in one call for the whole return, and the baselines of the items are then
  // applied to them before prepareLines uses the result.
  const known = costPolicy.getBatchFallbackUnitCosts({ tenantId, shopId, skuBusinessIds });
  // Without an original order there is no lookup. An id that finds nothing is no error either: the
  // credit is then shared out with no order preferred.
  const source = originalOrderId && findOptionalById(database.collection(PurchaseOrder), originalOrderId);
  // The credit is worked out with the return as not cancelled, since it is only now being made.
  // Its own bill number is excluded from the documents that it may settle.
  return {
    items,
    costs: costPolicy.applyMaterializedBaselines(items, known),
    credited: readSupplierReturnCreditAllocations({
      database,
      tenantId,
      shopId,
      supplierId,
      sourceBillNo: billNo,
      excludeBillNo: billNo,
      creditAmount: getAllocatablePurchaseReturnCredit({ totalAmount, isCancelled: false }),
      preferredOrderBillNo: source ? source.billNo : undefined,
    }),
  };
}

/** Answers the return's header. */
export function writeReturn(
  dependencies: PurchaseReturnDependencies,
  params: PurchaseReturnParams,
  { items, costs, credited }: ReturnedGoods,
  transaction: DbTransaction,
): PurchaseReturn {
  const { database, eventStore, money } = dependencies;
  const { tenantId, shopId, billNo, supplierId, supplierName, operatedBy, totalAmount } = params;
  // There is no discount on a return, hence the 0. The caller's total goes in as the final amount,
  // the same figure that the money flow gets below.
  const totals = calculatePurchaseTotals(items, 0, totalAmount);
  // Comes before the lines, which take their return id, shop, bill number and operator from this
  // header.
  const [header] = purchaseReturnEvents.prepareEvent(eventStore, {
    ...preparePurchaseReturnEventData(params, totals),
    createdBy: operatedBy,
    eventId: generateId(),
  });
  transaction.add(
    header,
    prepareLines(dependencies, header, items, costs, params.reason),
    money.purchaseReturnMoneyFlow({
      tenantId,
      shopId,
      billNo,
      billDate: params.billDate,
      supplierId,
      supplierName,
      totalAmount,
      remark: params.remark,
      operatedBy,
    }),
    buildSupplierReturnCreditAllocationOps({
      database,
      items: credited,
      operatedBy,
      operationId: generateId(),
    }),
  );
  return header;
}

function prepareLines(
  { database, eventStore }: PurchaseReturnDependencies,
  { id: returnId, tenantId, shopId, billNo, operatedBy }: PurchaseReturn,
  items: readonly MaterializedItem[],
  costs: ReadonlyMap<string, number>,
  reason: string | undefined,
): Model[] {
  // The goods leave now, whatever bill date was given; that date goes to the money flow.
  const occurredAt = new Date();
  const movements: Model[] = [];
  // One pass makes both records: the callback answers the line and pushes its stock movement on
  // the side, so the two share the same cost and packing.
  const lines = items.map((item, index) => {
    const { quantity, unitPrice, productBusinessId, measureUnit = null } = item;
    const goods = buildDocumentLineSnapshotCore(item);
    const pack = buildPackDetailFieldsForProduct({ ...item, measureUnit });
    // A SKU with no known cost leaves at 0 and not at its return price. For 3 pieces that cost 8
    // and go back at 10, the stock loses 24 while the line amount is 30.
    const pieceCost = costs.get(goods.skuBusinessId) ?? 0;
    const cost = buildLineCostWriteFields({ baseQty: quantity, pieceCost });
    movements.push(
      prepareStockMovementOp(database, {
        ...pack,
        tenantId,
        shopId,
        skuBusinessId: goods.skuBusinessId,
        sku: goods.sku,
        type: STOCK_MOVEMENT_TYPES.PURCHASE_RETURN,
        quantity,
        totalCost: cost.totalCost,
        referenceType: REFERENCE_TYPES.PURCHASE_RETURN,
        referenceNo: billNo,
        operatedBy,
        occurredAt,
      }),
    );
    // The cost fields are stored with the line because a later cancellation brings the goods back
    // at this value. Quantity and the ids stand after the spreads, so they win over a field of the
    // same name.
    return {
      ...goods,
      ...pack,
      ...cost,
      tenantId,
      shopId,
      billNo,
      returnId,
      productBusinessId,
      lineBusinessId: generateId(),
      sequence: index + 1,
      sortOrder: index + 1,
      eventType: 'created',
      eventId: generateId(),
      quantity,
      unitPrice,
      amount: lineAmountFromItem({ quantity, unitPrice }),
      reason,
    } as const;
  });
  // The movements are finished models already; only the lines still have to go through the event
  // store.
  return [...movements, ...purchaseReturnDetailEvents.prepareEvents(eventStore, lines)];
}
