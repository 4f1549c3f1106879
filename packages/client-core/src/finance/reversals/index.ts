export * from './deposits.ts';
export * from './expenses.ts';
export * from './payments.ts';
export * from './receipts.ts';
