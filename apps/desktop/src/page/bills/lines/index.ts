export * from './cart-line.ts';
export * from './line-edits.ts';
export * from './line-prices.ts';
export * from './over-stock.ts';
export * from './pack-changes.ts';
export * from './pack-switch.ts';
export * from './picker-product.ts';
export * from './spec-registration.ts';
