export { type Parameter, ServerDatabase, type SqlRow } from './database.ts';
export { type Match, RowStore, type StoredRow } from './rows.ts';
export { completeRecord, readSentRow, type SentRow } from './tables.ts';
