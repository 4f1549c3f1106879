export * from './quotes/index.ts';
export * from './reader.ts';
