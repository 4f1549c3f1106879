export * from './command-diagnostics.ts';
