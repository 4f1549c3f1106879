export * from './convergence.ts';
export * from './fates.ts';
export * from './rows.ts';
export * from './side-effects.ts';
