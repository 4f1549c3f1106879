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
export {
  buildSnapshots,
  mergeCancelledLinkedBillNos,
  type StatementDocumentSnapshot,
  type StatementDocumentVersion,
} from './document-versions.ts';
export * from './filters.ts';
export {
  buildArAdjustmentStatement,
  buildWalletStatement,
  isAdjustmentArFlow,
  resolveFlowEventDate,
  type StatementFlowRow,
} from './flow-items.ts';
export type * from './item.ts';
export { buildSearchText, getDominantAmount } from './item.ts';
export * from './labels.ts';
export * from './partner-names.ts';
export {
  indexSettlementAllocationsBySource,
  isEmbeddedPayment,
  isEmbeddedReceipt,
  type StatementMoneyRow,
  type StatementSettlements,
} from './settlement-links.ts';
export * from './snapshot.ts';
export * from './summary.ts';
export {
  buildPaymentStatement,
  buildPurchaseOrderStatement,
  buildPurchaseReturnStatement,
  buildSupplierPartnerStatementItems,
  type PurchaseOrderVersion,
  type PurchaseReturnVersion,
  type StatementPayment,
  type SupplierStatementInput,
} from './supplier-items.ts';
