import type {
  DocumentTicket,
  PreorderDetail,
  PrinterCatalog,
  PrinterPreferences,
  PrintOperations,
  TicketPrintContext,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import { readDevicePreferences } from '../device-preferences/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { docKindSchema, renderTicket } from './documents.ts';
import { billNoSchema } from './inputs.ts';
import type { Served } from './operation.ts';

/** What the shell's printers do for the bridge. */
export interface TicketPrinters {
  readonly readSystemPrinterCatalog: () => Promise<PrinterCatalog>;
  /** What a ticket takes from the settings at hand, from this computer's printer and from the user. */
  readonly buildDesktopPrintContext: () => TicketPrintContext;
  readonly printTicket: (
    ticket: Pick<DocumentTicket, 'title' | 'commands' | 'ticket'>,
    printer: PrinterPreferences,
  ) => Promise<void>;
  readonly buildTestPage: (
    printer: PrinterPreferences,
  ) => Pick<DocumentTicket, 'title' | 'commands' | 'ticket'>;
  readonly printPreorder: (preorder: PreorderDetail) => Promise<void>;
  /** For money that comes in or goes out. Nothing waits for it. */
  readonly openDrawer: () => void;
}

/** The printer's own check follows when it is saved; a test page prints what is on the screen. */
const printerSchema = z.custom<PrinterPreferences>(
  (printer) => typeof printer === 'object' && printer !== null,
);

export function printOperations(
  catalog: CatalogClient,
  printers: TicketPrinters,
  directory: string,
): Served<PrintOperations> {
  return {
    printDocumentTicket: {
      input: z.tuple([docKindSchema, billNoSchema]),
      async serve(docKind, billNo) {
        const ticket = await renderTicket(catalog, printers.buildDesktopPrintContext, docKind, billNo);
        await printers.printTicket(ticket, readDevicePreferences(directory).printer);
        return { title: ticket.title };
      },
    },
    printTestPage: {
      input: z.tuple([z.object({ printer: printerSchema })]),
      async serve({ printer }) {
        const page = printers.buildTestPage(printer);
        await printers.printTicket(page, printer);
        return { title: page.title };
      },
    },
  };
}
