export * from './cash-exchange.ts';
export * from './cash-return.ts';
export * from './cash-return-desk.ts';
export * from './create-input.ts';
export * from './desk/index.ts';
export * from './event-fields.ts';
export type { AcceptedExchange, CancelledExchange } from './online-exchange.ts';
export * from './service.ts';
