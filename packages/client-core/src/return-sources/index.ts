export * from './linked-exchanges.ts';
export * from './retail-source.ts';
export * from './return-points.ts';
