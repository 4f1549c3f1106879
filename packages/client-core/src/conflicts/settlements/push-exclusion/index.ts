export * from './exclusion.ts';
export * from './replays.ts';
export * from './stranded.ts';
