export * from './logger.ts';
export * from './session-diagnostics.ts';
