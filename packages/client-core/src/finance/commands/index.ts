export type { FinanceRuntime, FinanceScope } from './access.ts';
export * from './execute.ts';
export * from './expenses.ts';
export * from './payments.ts';
export * from './receipts.ts';
