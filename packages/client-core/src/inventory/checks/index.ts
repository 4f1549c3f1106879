export type { InventoryCheckHeaderInput, InventoryCheckSource } from './create.ts';
export * from './details.ts';
export * from './prepare.ts';
