export * from './check-desk/index.ts';
export * from './checks/index.ts';
export * from './event-fields.ts';
export * from './inventory-service.ts';
export { mapInSlices } from './long-lists.ts';
export * from './reads/index.ts';
export * from './stock-overview.ts';
export * from './transfer-desk/index.ts';
export * from './transfers/index.ts';
