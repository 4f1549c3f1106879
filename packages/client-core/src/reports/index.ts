export * from './exchange-pieces.ts';
export * from './repurchase.ts';
