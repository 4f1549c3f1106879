export * from './catalogue.ts';
export * from './orders.ts';
export * from './paging.ts';
