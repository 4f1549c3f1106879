export * from './incremental-pull.ts';
