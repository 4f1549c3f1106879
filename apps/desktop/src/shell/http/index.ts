export * from './connectivity.ts';
export type { SenderIdentity } from './exchange.ts';
export * from './senders.ts';
export { isPageOfGateway, isServerUnreachable } from './unreachable-server.ts';
