export * from './engine.ts';
export * from './rebuild-gate.ts';
export * from './triggers.ts';
