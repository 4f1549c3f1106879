export * from './command-diagnostics.ts';
export * from './failure-log.ts';
