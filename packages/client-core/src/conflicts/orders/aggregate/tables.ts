import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';

/** The documents whose versions make a chain, and that are settled as one with everything they wrote. */
export const ORDER_TABLES = [
  'sales_orders',
  'purchase_orders',
  'sales_exchanges',
  'purchase_returns',
  'inventory_checks',
  'inventory_transfers',
] as const;
export type OrderTable = (typeof ORDER_TABLES)[number];
export type FinanceTable = 'receipts' | 'payments';

/** The tables for money that is entered with a document or by itself. */
const MONEY_TABLES = ['receipts', 'payments', 'expenses'] as const;
export type MoneyTable = (typeof MONEY_TABLES)[number];

export const FINANCE_TABLE_MAP: Readonly<Record<OrderTable, FinanceTable | undefined>> = {
  sales_orders: 'receipts',
  purchase_orders: 'payments',
  sales_exchanges: 'receipts',
  purchase_returns: 'payments',
  inventory_checks: undefined,
  inventory_transfers: undefined,
};

/** New stock counts have "CHK" numbers and are found by their movements' type; only renumbered ones begin as here. */
const ORDER_BILL_NO_PREFIX: Readonly<Record<OrderTable, string>> = {
  sales_orders: 'SO',
  purchase_orders: 'PO',
  sales_exchanges: 'EX',
  purchase_returns: 'PR',
  inventory_checks: 'IC',
  inventory_transfers: 'TRF',
};

const REFERENCE_TYPE_TO_ORDER_TABLE: ReadonlyMap<unknown, OrderTable> = new Map<unknown, OrderTable>([
  [REFERENCE_TYPES.PURCHASE, 'purchase_orders'],
  [REFERENCE_TYPES.PURCHASE_CANCELLATION, 'purchase_orders'],
  [REFERENCE_TYPES.PURCHASE_RETURN, 'purchase_returns'],
  [REFERENCE_TYPES.PURCHASE_RETURN_CANCELLATION, 'purchase_returns'],
  [REFERENCE_TYPES.SALES, 'sales_orders'],
  [REFERENCE_TYPES.SALES_CANCELLATION, 'sales_orders'],
  [REFERENCE_TYPES.SALES_EXCHANGE_IN, 'sales_exchanges'],
  [REFERENCE_TYPES.SALES_EXCHANGE_OUT, 'sales_exchanges'],
  [REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL, 'sales_exchanges'],
  [REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL, 'sales_exchanges'],
  [REFERENCE_TYPES.CHECK, 'inventory_checks'],
  [REFERENCE_TYPES.CHECK_CANCELLATION, 'inventory_checks'],
  [REFERENCE_TYPES.TRANSFER, 'inventory_transfers'],
  [REFERENCE_TYPES.TRANSFER_CANCELLATION, 'inventory_transfers'],
]);

export function isOrderTable(table: string): table is OrderTable {
  return ORDER_TABLES.some((orderTable) => orderTable === table);
}

export function isMoneyTable(table: string): table is MoneyTable {
  return MONEY_TABLES.some((moneyTable) => moneyTable === table);
}

export function billNoPrefixForOrderTable(orderTable: OrderTable): string {
  return ORDER_BILL_NO_PREFIX[orderTable];
}

/** The hyphen belongs to the prefix: an expense's "EXP-…" is no exchange. */
export function orderTableFromBillNo(billNo: string): OrderTable | undefined {
  return ORDER_TABLES.find((table) => billNo.startsWith(`${ORDER_BILL_NO_PREFIX[table]}-`));
}

export function orderTableForLinkedBillNo(
  billNo: string,
  referenceType: unknown,
  allowReferenceTypeFallback: boolean,
): OrderTable | undefined {
  const named = orderTableFromBillNo(billNo);
  if (named || !allowReferenceTypeFallback) return named;
  return REFERENCE_TYPE_TO_ORDER_TABLE.get(referenceType);
}
