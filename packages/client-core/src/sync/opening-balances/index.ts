export * from './pull.ts';
export * from './rejection.ts';
