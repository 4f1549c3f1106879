export * from './conflict-key.ts';
