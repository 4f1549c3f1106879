export * from './business-day.ts';
export * from './business-time.ts';
export * from './date-fields.ts';
export * from './report-ranges.ts';
export * from './sql-ranges.ts';
