export { loadPartnerHistoryLookup } from './history.ts';
export * from './product-quotes.ts';
export type { QuotedLine } from './supplier-prices.ts';
export { isWalkInCustomer, loadPartnerQuotes, type PartnerQuoteQuery } from './trade-facts.ts';
