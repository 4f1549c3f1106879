export * from './aggregate/index.ts';
export * from './renumber/index.ts';
export * from './rollback/index.ts';
export * from './side-effects/index.ts';
