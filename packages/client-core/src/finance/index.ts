export * from './allocation-rows.ts';
export * from './flow-builders/index.ts';
export * from './ledger-writer.ts';
