export * from './entity.ts';
export * from './expansion.ts';
export * from './orders.ts';
