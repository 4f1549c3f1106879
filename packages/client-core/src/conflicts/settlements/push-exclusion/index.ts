export * from './exclusion.ts';
export * from './replays.ts';
