export * from './expense.ts';
export * from './payment.ts';
export * from './receipt.ts';
