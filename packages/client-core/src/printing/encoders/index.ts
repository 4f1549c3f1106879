export * from './select.ts';
export { allocateTableColumnWidths } from './table-columns.ts';
