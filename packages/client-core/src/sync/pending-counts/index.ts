export * from './pending-counts.ts';
