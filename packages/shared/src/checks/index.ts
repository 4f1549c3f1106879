export * from './business-checks.ts';
export * from './exchange-checks.ts';
export * from './submit-lines.ts';
