/* What runs a till without its window. */

export { connectSession } from '../shell/bridge/index.ts';
export { createHttpSenders } from '../shell/http/index.ts';
export { openLog } from '../shell/log-file.ts';
export { createPrinters } from '../shell/printers/index.ts';
export { findRawPrintProgram } from '../shell/printers/raw-print.ts';
export { printSaleTicket } from '../shell/printers/routing.ts';
export * from '../shell/services/index.ts';
export { createSyncTransport } from '../shell/session/sync-transport.ts';
export { openDesktopCatalogSession } from '../worker/catalog-session.ts';
export type { CatalogSession } from '../worker/catalog-worker.ts';
export type { SyncTransport } from '../worker/messages.ts';
export * from '../worker/storage.ts';
