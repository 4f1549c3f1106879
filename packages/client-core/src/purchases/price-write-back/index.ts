export * from './retail-targets.ts';
export * from './write-back.ts';
