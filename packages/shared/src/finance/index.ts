export * from './allocation-keys.ts';
export * from './allocation-ledger.ts';
export {
  compareSettlementCandidatesFifo,
  type DocumentAllocations,
  type FifoOrdered,
  isAllocatableManualSettlement,
  planAutoSettlementAllocation,
  planSelectedSettlementAllocation,
  resolveDefaultSettlementAllocationMode,
  type SelectedSettlementAllocationPlan,
  type SettlementAllocationLine,
  type SettlementAllocationMode,
  type SettlementAllocationParams,
  type SettlementAllocationPlan,
  type SettlementCandidate,
  type SettlementOrderTable,
  type SettlementSelection,
  settlementCandidateKey,
} from './allocation-planner.ts';
export * from './checkout-policy.ts';
export * from './credit-planner.ts';
export * from './customer-assets.ts';
export * from './customer-debt.ts';
export * from './debt-lines.ts';
export * from './embedded-receipts.ts';
export * from './embedded-sources.ts';
export * from './exchange-settlement-policy.ts';
export * from './money-flow.ts';
export * from './opening-balance.ts';
export * from './opening-balance-form.ts';
export * from './ordering.ts';
export {
  type BalanceFlow,
  buildPartnerArBalanceCentsSql,
  type CustomerSettlementTotals,
  calculateBalanceFromFlows,
  calculateCustomerSettlementFromArFlows,
  calculatePartnerNetBalanceFromArFlows,
  calculateSupplierBalanceFromTotals,
  calculateSupplierSettlementFromArFlows,
  type PartnerStatementBalances,
  partnerArBalanceFromCents,
  type SupplierSettlementTotals,
  summarizePartnerStatementBalances,
  sumPositivePartnerBalances,
} from './partner-balance.ts';
export * from './partner-flow-sql.ts';
export * from './partner-period.ts';
export * from './payment-allocation.ts';
export {
  buildExpectedSalePointsFlows,
  calculateEarnedPoints,
  calculateMaxRedeemablePoints,
  calculateSalePointsPlan,
  type ExpectedPointsFlow,
  evaluateRetailPointsDocumentInvariant,
  type RedeemablePoints,
  type RetailPointsDocument,
  type RetailPointsVerdict,
  requirePositiveRules,
  type SalePointsPlan,
  type SalePointsPlanInput,
  type SalePointsRedemptionInput,
  validateSalePointsRedemption,
} from './points-earning.ts';
export * from './points-returns.ts';
export * from './receipt-footer.ts';
export * from './receipt-policy.ts';
export * from './reopened-money.ts';
export * from './settlement-facts.ts';
export {
  classifyReceiptKind,
  type DesktopSaleTicketSettlement,
  type DocumentPrintPolicy,
  describeDesktopSaleTicketSettlement,
  describeOrderListPaidLabel,
  describeOriginalSaleSummaryLabels,
  describePartnerBalanceDisplay,
  describeSalesCheckoutLabels,
  describeSalesExchangePaidLabels,
  describeSalesExchangeSettlementRows,
  describeSalesOrderSettlementRows,
  formatReceiptKindLabel,
  type PaidLabels,
  type PartnerBalanceDisplay,
  resolveDocumentPrintPolicy,
  type SettlementRow,
  splitSaleDiscountAmounts,
} from './settlement-presentation.ts';
export * from './settlement-preview.ts';
export * from './signed-balance.ts';
export * from './voided-money.ts';
