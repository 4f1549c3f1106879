export {
  allocateSalesReturnLineAmounts,
  returnUnitPriceFromNetAmount,
  type SalesReturnLineAmounts,
} from './return-prefill.ts';
export * from './return-quote.ts';
export * from './return-refund.ts';
export * from './return-settlement.ts';
