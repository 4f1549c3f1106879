export * from './auto-resolver.ts';
