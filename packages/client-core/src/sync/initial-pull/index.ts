export * from './initial-pull.ts';
export * from './legacy-timestamp.ts';
