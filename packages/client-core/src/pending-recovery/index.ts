export * from './acknowledge.ts';
export * from './pending-trades.ts';
export * from './recover.ts';
