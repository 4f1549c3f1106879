export * from './decide.ts';
export * from './intent-facts.ts';
