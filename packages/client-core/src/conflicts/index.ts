export { type RewireCartMap, setRewireCartHandler } from './products/references/index.ts';
export * from './resolver.ts';
