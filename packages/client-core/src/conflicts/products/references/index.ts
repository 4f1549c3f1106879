export * from './cart.ts';
export * from './opening-stock.ts';
export * from './registry.ts';
export * from './rewire.ts';
