export * from './messages.ts';
export * from './settlement.ts';
