export type { SalesOrderPrintItem, SalesOrderPrintOptions } from './options.ts';
export { SalesOrderFormatter } from './sales-order-formatter.ts';
