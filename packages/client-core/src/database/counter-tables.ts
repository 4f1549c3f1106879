import {
  CustomerAssetFlow,
  InventoryProjectionMeta,
  PartnerAccountBalance,
  PartnerAccountProjectionMeta,
  PartnerArFlow,
  PartnerWalletFlow,
  ProductInventoryBalance,
  Receipt,
  SalesOrder,
  SalesOrderDetail,
  SettlementAllocation,
  SkuInventoryBalance,
  StockMovement,
} from './schema/index.ts';

/** The tables that sales write all day: a long document that had to be free of their changes would never be done. */
export const COUNTER_TABLES = [
  SalesOrder,
  SalesOrderDetail,
  StockMovement,
  Receipt,
  PartnerArFlow,
  PartnerWalletFlow,
  CustomerAssetFlow,
  SettlementAllocation,
  SkuInventoryBalance,
  ProductInventoryBalance,
  PartnerAccountBalance,
  InventoryProjectionMeta,
  PartnerAccountProjectionMeta,
];
