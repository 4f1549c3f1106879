export * from './accumulator.ts';
export * from './local-changes.ts';
export * from './pages.ts';
export * from './refusals.ts';
