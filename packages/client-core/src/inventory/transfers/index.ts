export type { InventoryTransferCancelParams } from './cancel.ts';
export type { InventoryTransferParams } from './create.ts';
export { readTransferShops } from './shops.ts';
export * from './transfer-service.ts';
