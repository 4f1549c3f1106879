export * from './commands.ts';
export { createDesktopPrintContext } from './desktop-context.ts';
export { drawQrCode, encodeForConfig } from './encoders/index.ts';
export { type RenderedTicket, renderOpeningSaleTicket } from './opening-sale-ticket.ts';
export { renderPrintCommandsToText } from './plain-text.ts';
export { renderPreorderTicket } from './preorder-ticket.ts';
export { buildEscP2SmokeCommands, buildEscPosSmokeCommands } from './self-test.ts';
export * from './tickets.ts';
