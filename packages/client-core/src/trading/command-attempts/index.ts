export { buildAttemptKey } from './attempt-record.ts';
export type { CommandAttemptAction, CommandScope, ShopScope } from './commands.ts';
export * from './errors.ts';
export * from './execute.ts';
export { normalizeSaleLines } from './payload.ts';
export * from './settle.ts';
export * from './take-over.ts';
