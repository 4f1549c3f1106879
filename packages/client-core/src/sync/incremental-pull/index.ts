export * from './incremental-pull.ts';
export * from './lost-rows.ts';
