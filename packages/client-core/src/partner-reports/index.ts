export * from './customer-sales-reports.ts';
export { readDocumentDebt } from './document-debt.ts';
export * from './finance-partners.ts';
export * from './quotes/index.ts';
export * from './service.ts';
