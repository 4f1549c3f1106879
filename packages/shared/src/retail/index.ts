export * from './messages.ts';
export * from './return-quote.ts';
export * from './return-refund.ts';
export * from './settlement.ts';
