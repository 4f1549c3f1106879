export * from './amount.ts';
export * from './apportion.ts';
export * from './decimal.ts';
export * from './decimal-bounds.ts';
export * from './decimal-text.ts';
export * from './display.ts';
export * from './quantity.ts';
export * from './sql-amounts.ts';
