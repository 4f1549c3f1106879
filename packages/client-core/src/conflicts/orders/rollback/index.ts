export * from './entity.ts';
export * from './orders.ts';
