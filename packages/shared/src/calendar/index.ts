export * from './business-day.ts';
export * from './business-time.ts';
export * from './report-ranges.ts';
