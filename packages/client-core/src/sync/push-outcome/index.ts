export * from './outcome.ts';
export * from './replays.ts';
