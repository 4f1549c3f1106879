import type {
  DocumentTicket,
  PRINT_OPERATIONS,
  PreorderDetail,
  PrinterCatalog,
  PrinterPreferences,
  TicketPrintContext,
} from '@marwinto/shared/bridge';
import { readDevicePreferences } from '../device-preferences/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { ticketRenderer } from './documents.ts';
import type { FamilyServices } from './family.ts';

/** The shell's printers, as the bridge uses them. */
export interface TicketPrinters {
  readonly readSystemPrinterCatalog: () => Promise<PrinterCatalog>;
  /** The part of a ticket that comes from the settings at hand, from this computer's printer and from the user. */
  readonly buildDesktopPrintContext: () => TicketPrintContext;
  readonly printTicket: (
    ticket: Pick<DocumentTicket, 'title' | 'commands' | 'ticket'>,
    printer: PrinterPreferences,
  ) => Promise<void>;
  readonly buildTestPage: (
    printer: PrinterPreferences,
  ) => Promise<Pick<DocumentTicket, 'title' | 'commands' | 'ticket'>>;
  readonly printPreorder: (preorder: PreorderDetail) => Promise<void>;
  /** Opens the cash drawer when money comes in or goes out. Nothing waits for it. */
  readonly openDrawer: () => void;
}

export function printServices(catalog: CatalogClient, printers: TicketPrinters, directory: string) {
  const renderTicket = ticketRenderer(catalog, printers.buildDesktopPrintContext);
  return {
    async printDocumentTicket(docKind, billNo) {
      const ticket = await renderTicket(docKind, billNo);
      await printers.printTicket(ticket, readDevicePreferences(directory).printer);
      return { title: ticket.title };
    },
    async printTestPage({ printer }) {
      const page = await printers.buildTestPage(printer);
      await printers.printTicket(page, printer);
      return { title: page.title };
    },
  } satisfies FamilyServices<typeof PRINT_OPERATIONS>;
}
