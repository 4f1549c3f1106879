export { type RewireCartMap, setRewireCartHandler } from './products/references/index.ts';
export { followCommittedStock, searchStockedProducts } from './products/stocked-again/index.ts';
export * from './resolver.ts';
