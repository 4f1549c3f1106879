export { connectSession, type PrinterSources, type SessionOptions } from './connect-session.ts';
export { type LocalParts, openLocalParts } from './local-parts.ts';
export type { TicketPrinters } from './printing.ts';
