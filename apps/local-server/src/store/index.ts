export { type Parameter, ServerDatabase, type SqlRow } from './database.ts';
export { type Match, RowStore, type StoredRow } from './rows.ts';
export { completeRecord } from './tables.ts';
