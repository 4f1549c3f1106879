export * from './kept-events.ts';
export * from './logger.ts';
export * from './session-diagnostics.ts';
