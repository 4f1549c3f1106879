export {
  buildCustomerPartnerStatementItems,
  buildReceiptStatement,
  buildSalesExchangeStatement,
  buildSalesOrderStatement,
  type CustomerStatementInput,
  type SalesExchangeVersion,
  type SalesOrderVersion,
  type StatementReceipt,
} from './customer-items.ts';
export type { StatementDocumentVersion } from './document-versions.ts';
export * from './filters.ts';
export { isAdjustmentArFlow, type StatementFlowRow } from './flow-items.ts';
export type * from './item.ts';
export * from './labels.ts';
export * from './partner-names.ts';
export {
  indexSettlementAllocationsBySource,
  type StatementMoneyRow,
  type StatementSettlements,
} from './settlement-links.ts';
export * from './snapshot.ts';
export * from './summary.ts';
export {
  buildSupplierPartnerStatementItems,
  type PurchaseOrderVersion,
  type PurchaseReturnVersion,
  type StatementPayment,
  type SupplierStatementInput,
} from './supplier-items.ts';
