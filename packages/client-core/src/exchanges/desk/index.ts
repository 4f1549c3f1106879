export * from './commands.ts';
export * from './list.ts';
