export * from './delete.ts';
export * from './reads.ts';
export { hydrateAdminProductsByBusinessIds } from './records.ts';
export { type ProductAdminRuntime, requireSuccess, saveProductAdmin } from './save.ts';
export { lookUpTag } from './scanned-goods.ts';
