/*
 * Widens a set of documents until it also holds those tied to them by money. The given keys go
 * into a map, and the walk looks up the neighbours of each key and puts them into the same map, so
 * chains are followed to their end. Neighbours come from the finance rows of a document and, for
 * two kinds of document, from the credit that the document itself gives.
 */
import type { Database } from '@marwinto/object-store';
import type { SettlementDirection } from '@marwinto/shared/tables';
import { queryUnsyncedLinkedOrderBillNosBySource } from '../../../reads/index.ts';
import {
  addOrderAggregateKey,
  aggregateHasUnsyncedWork,
  financeSourceBillNo,
  isOrderTable,
  linkedBillNosFromFinanceRecord,
  type OrderAggregateKey,
  type OrderAggregateKeys,
  type OrderTable,
  orderKeysToMap,
  orderTableFromBillNo,
} from '../aggregate/index.ts';
import { collectUnsyncedOrderAggregate, hasSyncedOrderCreatedRoot } from '../side-effects/index.ts';

type LinkedOrder = Pick<OrderAggregateKey, 'orderTable' | 'billNo'>;

/** Documents whose goods that came back can pay for others. */
const CREDIT_DIRECTION: Partial<Record<OrderTable, SettlementDirection>> = {
  sales_exchanges: 'receipt',
  purchase_returns: 'payment',
};

/** Adds the documents that share receipts, payments or credit with the given ones: none can go without the others. */
export function expandOrderKeysViaLinkedFinance(
  database: Database,
  seedKeys: Iterable<OrderAggregateKey>,
): OrderAggregateKeys {
  const keys = orderKeysToMap(seedKeys);
  // The walk also comes to the keys that it adds.
  for (const key of keys.values()) {
    // A `Map` visits entries that are added during the loop, but setting a key that it already
    // holds adds no new visit, so documents that point at each other don't keep the walk going.
    for (const { orderTable, billNo } of findLinkedOrders(database, key)) {
      addOrderAggregateKey(keys, orderTable, billNo, key.tenantId);
    }
  }
  return keys;
}

function findLinkedOrders(database: Database, key: OrderAggregateKey): LinkedOrder[] {
  const { orderTable, billNo, tenantId } = key;
  // This aggregate leaves out standalone money, so a receipt that was entered by itself doesn't
  // tie documents together here.
  const aggregate = collectUnsyncedOrderAggregate(database, billNo, orderTable, tenantId);
  // A document that stops here, or at the next check, stays in the result but brings no
  // neighbours.
  if (!aggregateHasUnsyncedWork(aggregate)) return [];
  if (hasSyncedOrderCreatedRoot(database, orderTable, billNo, tenantId)) return [];

  const paidFrom = (direction: SettlementDirection, sourceBillNo: string): LinkedOrder[] =>
    sourceBillNo
      ? queryUnsyncedLinkedOrderBillNosBySource({ database, tenantId, direction, sourceBillNo }).flatMap(
          (order) =>
            isOrderTable(order.orderTable)
              ? [{ orderTable: order.orderTable, billNo: order.orderBillNo }]
              : [],
        )
      : [];
  const ofFinance = aggregate.financeRecords.flatMap(({ raw, collection }) => {
    const { name } = collection.table;
    // A number that doesn't tell its table is taken to be of the same table as the document at
    // hand.
    const named = linkedBillNosFromFinanceRecord(raw, name).map((linked) => ({
      orderTable: orderTableFromBillNo(linked) ?? orderTable,
      billNo: linked,
    }));
    const source = financeSourceBillNo(String(raw.bill_no ?? ''), name);
    // Money in a table other than `receipts` is looked up as a payment.
    return [...named, ...paidFrom(name === 'receipts' ? 'receipt' : 'payment', source)];
  });
  // A sales exchange is searched as the source of receipts under its own number, a purchase return
  // as the source of payments. Other tables have no direction and add nothing.
  const creditDirection = CREDIT_DIRECTION[orderTable];
  return [...ofFinance, ...(creditDirection ? paidFrom(creditDirection, billNo) : [])];
}
