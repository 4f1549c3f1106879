export interface SyncBusinessInvariant {
  readonly id: string;
  /** "L2" compares a row with its own head, "L3" relates the rows of two tables. */
  readonly layer: 'L2' | 'L3';
  readonly tables: readonly string[];
  /** The exported function that decides it. */
  readonly evaluatorSymbol: string;
  readonly mobileRequired: boolean;
  readonly serverRequired: boolean;
  readonly serverStage: 'per_record' | 'deferred_verifier';
  /** The lock under which the server decides it. */
  readonly lockKey?: string;
}

/** The rules between rows that every client and the server alike hold to. */
export const SYNC_BUSINESS_INVARIANTS: readonly SyncBusinessInvariant[] = [
  {
    id: 'INVENTORY_TRANSFER_SHOPS',
    layer: 'L3',
    tables: ['inventory_transfers', 'shops'],
    evaluatorSymbol: 'validateInventoryTransferShops',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'per_record',
  },
  {
    id: 'PRODUCT_PACK_CONVERSION',
    layer: 'L3',
    tables: ['products', 'product_unit_conversions'],
    evaluatorSymbol: 'evaluateProductPackConversionInvariant',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'deferred_verifier',
    lockKey: 'tenant_settings',
  },
  {
    id: 'LINKED_SALES_RETURN',
    layer: 'L3',
    tables: ['sales_orders', 'sales_exchanges'],
    evaluatorSymbol: 'evaluateLinkedSalesReturnInvariant',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'deferred_verifier',
    lockKey: 'sales-return-void',
  },
  {
    id: 'PRODUCT_HEAD_TRANSITION',
    layer: 'L2',
    tables: ['products'],
    evaluatorSymbol: 'evaluateProductHeadTransition',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'per_record',
    lockKey: 'product-head',
  },
  {
    id: 'PRODUCT_SKU_SUPPLIER_PARENTS',
    layer: 'L3',
    tables: ['product_sku_suppliers', 'suppliers'],
    evaluatorSymbol: 'evaluateProductSkuSupplierParentIntegrity',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'per_record',
  },
  {
    id: 'SALES_EXCHANGE_SETTLEMENT',
    layer: 'L3',
    tables: ['sales_exchanges', 'customers'],
    evaluatorSymbol: 'evaluateSalesExchangeSettlementInvariant',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'deferred_verifier',
  },
  {
    id: 'RETAIL_POINTS_CONSISTENCY',
    layer: 'L3',
    tables: ['sales_orders', 'customer_asset_flows'],
    evaluatorSymbol: 'evaluateRetailPointsDocumentInvariant',
    mobileRequired: true,
    serverRequired: true,
    serverStage: 'deferred_verifier',
  },
];
