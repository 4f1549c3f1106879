export * from './ladder.ts';
export * from './outcome.ts';
export * from './row-owner.ts';
export * from './scoped-server-wins.ts';
export * from './state.ts';
