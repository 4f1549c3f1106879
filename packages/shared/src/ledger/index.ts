export * from './detail-rows.ts';
export type { LedgerEvent } from './event-rows.ts';
export * from './exchange.ts';
export * from './points-adjustment.ts';
export * from './receipt.ts';
export * from './rows.ts';
export * from './sale.ts';
