export * from './commands.ts';
export * from './list.ts';
export * from './shortage.ts';
