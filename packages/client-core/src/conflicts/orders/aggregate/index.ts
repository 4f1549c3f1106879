export * from './aggregate.ts';
export * from './bindings.ts';
export * from './keys.ts';
export * from './tables.ts';
