export type { SalesExchangeCancelParams } from './cancel-local.ts';
export * from './create-input.ts';
export * from './event-fields.ts';
export type { AcceptedExchange, CancelledExchange } from './online-exchange.ts';
export * from './service.ts';
