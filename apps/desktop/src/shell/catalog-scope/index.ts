export * from './catalog-runs.ts';
