export * from './client-runtime.ts';
