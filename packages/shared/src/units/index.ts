export * from './base-units.ts';
export * from './measure-dimensions.ts';
export * from './measure-goods.ts';
export * from './measure-units.ts';
export * from './pack.ts';
export * from './quantity-display.ts';
export * from './quantity-measure.ts';
export * from './quantity-totals.ts';
