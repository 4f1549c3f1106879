export * from './desk.ts';
export * from './items.ts';
export * from './sales.ts';
