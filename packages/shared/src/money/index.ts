export * from './amount.ts';
export * from './decimal.ts';
export * from './decimal-bounds.ts';
export * from './display.ts';
export * from './portable-line-amount.ts';
export * from './quantity.ts';
export * from './sql-amounts.ts';
