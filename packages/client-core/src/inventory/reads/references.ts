import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';

export type PartnerKind = 'customer' | 'supplier';

/** The screen that shows a document, and what it is opened with. */
export interface MovementNavigation {
  readonly screen: string;
  readonly params: Readonly<Record<string, string>>;
}

interface ReferenceCategory {
  readonly table: string;
  readonly referenceTypes: readonly string[];
  readonly partner?: { readonly type: PartnerKind; readonly label: string; readonly column: string };
  readonly screen: string;
  /** Some screens find their document by its number, others by the id of its latest version. */
  readonly param: string;
  readonly opensByBillNo?: true;
}

const CUSTOMER = { type: 'customer', label: '客户', column: 'customer_name' } as const;
const SUPPLIER = { type: 'supplier', label: '供应商', column: 'supplier_name' } as const;

/** The documents that move stock. */
export const REFERENCE_CATEGORIES = {
  salesOrder: {
    table: 'sales_orders',
    referenceTypes: ['sale', REFERENCE_TYPES.SALES, REFERENCE_TYPES.SALES_CANCELLATION],
    partner: CUSTOMER,
    screen: 'SalesOrderDetail',
    param: 'orderId',
  },
  salesExchange: {
    table: 'sales_exchanges',
    referenceTypes: [
      REFERENCE_TYPES.SALES_EXCHANGE_IN,
      REFERENCE_TYPES.SALES_EXCHANGE_OUT,
      REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL,
      REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL,
    ],
    partner: CUSTOMER,
    screen: 'SalesExchangeDetail',
    param: 'billNo',
    opensByBillNo: true,
  },
  purchaseOrder: {
    table: 'purchase_orders',
    referenceTypes: [REFERENCE_TYPES.PURCHASE, 'purchase_order', REFERENCE_TYPES.PURCHASE_CANCELLATION],
    partner: SUPPLIER,
    screen: 'PurchaseOrderDetail',
    param: 'orderId',
  },
  purchaseReturn: {
    table: 'purchase_returns',
    referenceTypes: [REFERENCE_TYPES.PURCHASE_RETURN, REFERENCE_TYPES.PURCHASE_RETURN_CANCELLATION],
    partner: SUPPLIER,
    screen: 'PurchaseReturnDetail',
    param: 'billNo',
    opensByBillNo: true,
  },
  inventoryCheck: {
    table: 'inventory_checks',
    referenceTypes: [REFERENCE_TYPES.CHECK, REFERENCE_TYPES.CHECK_CANCELLATION],
    screen: 'InventoryCheckDetail',
    param: 'checkId',
  },
  inventoryTransfer: {
    table: 'inventory_transfers',
    referenceTypes: ['inventory_transfer', 'inventory_transfer_cancellation'],
    screen: 'InventoryTransferDetail',
    param: 'transferId',
  },
} as const satisfies Readonly<Record<string, ReferenceCategory>>;

export type ReferenceCategoryId = keyof typeof REFERENCE_CATEGORIES;

export const REFERENCE_TYPE_TO_CATEGORY: ReadonlyMap<string, ReferenceCategoryId> = new Map(
  Object.entries(REFERENCE_CATEGORIES).flatMap(([id, { referenceTypes }]) =>
    referenceTypes.map((type) => [type, id as ReferenceCategoryId] as const),
  ),
);

export function referenceCategoryOf(id: ReferenceCategoryId): ReferenceCategory {
  return REFERENCE_CATEGORIES[id];
}
