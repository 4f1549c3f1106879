export * from './sync-schedule.ts';
