import { join } from 'node:path';
import { createDesktopPrintContext, type PrintCommand } from '@marwinto/client-core/printing';
import type { PrinterPreferences, TicketPrintContext } from '@marwinto/shared/bridge';
import type { PrinterSources, TicketPrinters } from '../bridge/index.ts';
import { readDevicePreferences, resolveDesktopPrinterDeviceKind } from '../device-preferences/index.ts';
import { openLog } from '../log-file.ts';
import { openCashDrawer } from './cash-drawer.ts';
import { readSystemPrinterCatalog } from './catalog.ts';
import { findRawPrintProgram, listWindowsPrinters } from './raw-print.ts';
import type { PrintedTicket } from './routing.ts';

/** Loaded apart, because drawing and encoding tickets takes much code, and no window should wait for it. */
export const loadTickets = () => import('./tickets.ts');

/** The printers of this computer. */
export function createPrinters({
  window,
  directory,
  getTicketPrintContext,
  getOperatorName,
}: PrinterSources): TicketPrinters {
  const log = openLog(join(directory, 'print-log.jsonl'));
  const rawPrintProgram = findRawPrintProgram();
  const printTicket = async (ticket: PrintedTicket, printer: PrinterPreferences): Promise<void> => {
    const { printSaleTicket } = await loadTickets();
    await printSaleTicket({ window, rawPrintProgram, log }, ticket, printer);
  };
  const buildDesktopPrintContext = (): TicketPrintContext => {
    const { printer } = readDevicePreferences(directory);
    return createDesktopPrintContext({
      base: getTicketPrintContext(),
      paperWidthMm: printer.paperWidthMm,
      deviceKind: resolveDesktopPrinterDeviceKind(printer),
      operatorName: getOperatorName(),
    });
  };
  return {
    readSystemPrinterCatalog: () =>
      readSystemPrinterCatalog({
        listSystemPrinters: () => window.printers(),
        listWindowsPrinters: () => listWindowsPrinters(rawPrintProgram, log),
      }),
    buildDesktopPrintContext,
    printTicket: ({ commands, ...ticket }, printer) =>
      printTicket({ ...ticket, commands: commands as readonly PrintCommand[] }, printer),
    buildTestPage: async (printer) => (await loadTickets()).buildTestPage(printer),
    async printPreorder(preorder) {
      const { renderPreorderTicket } = await loadTickets();
      await printTicket(
        renderPreorderTicket(preorder, buildDesktopPrintContext()),
        readDevicePreferences(directory).printer,
      );
    },
    openDrawer: () => {
      const { printer } = readDevicePreferences(directory);
      // A shop without a drawer that opens by itself has sold all the same.
      openCashDrawer(rawPrintProgram, printer, log).catch(() => undefined);
    },
  };
}
