export * from './attempt-record.ts';
export * from './commands.ts';
export * from './errors.ts';
export * from './execute.ts';
export * from './settle.ts';
